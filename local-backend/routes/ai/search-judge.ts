/*
 * Judges a search for the client: each question's name picks either the intent of the query or the
 * relevance of one message. The answers go back under the same names.
 */
import { z } from 'zod'
import { assistantRoute } from '../../ai/assistant-route.ts'
import { judgeIntent, judgeRelevance } from '../../ai/search-judge.ts'
import { json } from '../../answers.ts'

const JudgeRequest = z.object({
  state: z.object({
    query: z.string(),
    emails: z.array(z.object({ subject: z.string(), from: z.string(), preview: z.string() })),
  }),
  questions: z.record(z.string(), z.unknown()),
})

/**
 * Answers questions about a search. They are "intent", and one for each message, whose name ends with the
 * message's position.
 */
export default [
  assistantRoute('POST /api/inbox-brain/zara', request => {
    const { state, questions } = request.readBody(JudgeRequest)
    const { query, emails } = state
    const answerTo = (name: string) => {
      if (name === 'intent') return judgeIntent(query, emails)
      // The part after the last underscore is a position from 0: "email_3" picks emails[3]. A name
      // without a number, or a position past the end, finds no message and its answer is
      // undefined.
      const email = emails[Number(name.split('_').at(-1))]
      return email && judgeRelevance(query, email)
    }
    const answers = Object.fromEntries(Object.keys(questions).map(name => [name, answerTo(name)]))
    return json({ model: 'scripted', answers, usage: { input_tokens: 0 } })
  }),
]
