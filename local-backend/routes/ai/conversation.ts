/*
 * Streams the mail agent's answer to a prompt. The first event carries the project id, the
 * client's own or a fresh UUID, and then playMailAgent's events follow; of the messages sent
 * along, only their number is used.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { assistantRoute } from '../../ai/assistant-route.ts'
import { eventStream } from '../../ai/event-stream-answer.ts'
import { playMailAgent } from '../../ai/mail-agent.ts'

const Turn = z.object({
  type: z.literal('email_agent'),
  user_s_input: z.string(),
  messages: z.array(z.unknown()),
  project_id: z.string().optional(),
})

export default [
  assistantRoute('POST /api/agent/ask_proxy', (request, store) => {
    const { user_s_input: input, messages, project_id = randomUUID() } = request.readBody(Turn)
    return eventStream(
      (function* () {
        yield { project_id }
        yield* playMailAgent(store, input, messages.length)
      })(),
    )
  }),
]
