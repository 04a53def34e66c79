/*
 * Answers one turn of the conversation with a scripted stream of two events: first the project id,
 * then the assistant's message, which repeats the input and counts the messages sent along.
 */
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { assistantRoute } from '../../assistant/assistant-route.ts'
import { eventStream } from '../../assistant/event-stream-answer.ts'
import { scriptedText } from '../../assistant/scripted-text.ts'

const Turn = z.object({
  type: z.literal('email_agent'),
  user_s_input: z.string(),
  messages: z.array(z.unknown()),
  project_id: z.string().optional(),
})

/** It says what it was asked, and changes no mail. */
export default [
  assistantRoute('POST /api/agent/ask_proxy', request => {
    // A project id from the client is returned unchanged; only a missing one is replaced by a new
    // random UUID.
    const { user_s_input: input, messages, project_id = randomUUID() } = request.readBody(Turn)
    const content = scriptedText(`You have asked "${input}", after ${messages.length} earlier messages.`)
    return eventStream([{ project_id }, { message: { role: 'assistant', content } }])
  }),
]
