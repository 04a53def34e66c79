/*
 * Translates the text nodes of a message and streams the results, using the user's chosen model or
 * else a script. Both ways go through runTranslation and share the request's signal.
 */
import { z } from 'zod'
import { textModel } from '../../ai/chosen-model.ts'
import { eventStream } from '../../ai/event-stream-answer.ts'
import { runTranslation, translateByModel, translateByScript } from '../../ai/translation.ts'
import { refusal } from '../../answers.ts'
import { userRoute } from '../../router.ts'

const Job = z.object({
  nodes: z.array(z.object({ node_id: z.string(), text: z.string() })).min(1),
  target_language: z.string().min(1),
  email_context: z.string().optional(),
})

export default [
  userRoute(
    'POST /api/translate/batch',
    (request, store) => {
      const { chosen } = store.of(textModel)
      // The script serves only the sample store. With real mail and no model the request is
      // refused here, before its body is read.
      if (!chosen && !store.sample)
        return refusal(403, 'no_model', 'A local backend translates your own mail only with a model of yours')
      const job = request.readBody(Job)
      const { signal } = request
      // A model needs the job and the signal bound in beforehand; the script is passed as it is.
      const translate = chosen ? translateByModel(chosen, job, signal) : translateByScript
      return eventStream(runTranslation(job, translate, signal))
    },
    { maxBodyBytes: 10 * 2 ** 20 },
  ),
]
