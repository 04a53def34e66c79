/*
 * Sorts messages into the categories that the client sends along. Each message gets one result, in
 * the order of the request and with its id; a missing sender is passed on as an empty text.
 */
import { z } from 'zod'
import { assistantRoute } from '../../ai/assistant-route.ts'
import { chooseCategory } from '../../ai/tidy.ts'
import { json } from '../../answers.ts'

const ClassifyRequest = z.object({
  emails: z.array(z.object({ id: z.string(), subject: z.string(), from: z.string().nullable() })),
  categories: z.array(z.object({ id: z.string(), name: z.string() })),
})

export default [
  assistantRoute('POST /api/inbox-brain/tidy/classify', request => {
    const { emails, categories } = request.readBody(ClassifyRequest)
    const results = emails.map(({ id, subject, from }) => ({
      email_id: id,
      ...chooseCategory({ subject, from: from ?? '' }, categories),
    }))
    return json({ status: 'ok', results })
  }),
]
