/*
 * Runs the conversation service against a local backend and checks both directions: the events
 * that come out and the request bodies that go in. Windows and listeners write to one shared list,
 * so its order shows who heard an event first. Since ask returns before the answer arrives, each
 * test waits for a certain state of that list before it compares.
 */
import { expect, test } from 'vitest'
import { sessions } from '#local-backend/sessions.ts'
import { startBackend } from '#tests/support/local-backend.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { AIConversationService } from './conversation.ts'

const ROUTE = 'POST /api/agent/ask_proxy'

/**
 * Every test gets its own backend, session and list, so planned faults and recorded requests do
 * not carry over.
 */
const openService = async () => {
  const { store, origins, faults, requests } = await startBackend({ messagesPerMailbox: 10 })
  const sessionId = store.of(sessions).open()
  const heard: [listener: string, event: unknown][] = []
  const service = new AIConversationService(event => void heard.push(['windows', event]), {
    auth: { getSessionId: () => sessionId },
    environment: { getURL: path => origins.default + path },
  })
  return { service, heard, faults, requests }
}

test("the agent's answer is passed on, to the windows first, even if a listener fails", async () => {
  const { service, heard, faults } = await openService()
  const payload = { tool_calls: [{ id: 'c' }] }
  // The middle frame is not JSON and must produce no event. The last one has no blank line after
  // it and must still be delivered.
  const body = `data: ${JSON.stringify(payload)}\n\ndata: no JSON\n\ndata: {"last":true}`
  // Pieces of three bytes cut through the JSON and the field names, so frames have to be put
  // together again.
  faults.plan(ROUTE, { answer: { status: 200, body }, pieceBytes: 3 })
  service.addEventListener(() => {
    throw new Error('busy')
  })
  // This listener removes itself during its first event, so it appears once in the list, although
  // it was added after one that throws.
  const remove = service.addEventListener(event => {
    heard.push(['listener', event])
    remove()
  })
  service.ask({ reqId: 'r', userInput: 'Archive it' })
  // Two payloads and the end reach the windows, and one payload reaches the listener: 3 + 1 = 4.
  await waitFor('the end', () => heard.length === 4)
  const event = { reqId: 'r', type: 'event', payload }
  expect(heard).toEqual([
    ['windows', event],
    ['listener', event],
    ['windows', { reqId: 'r', type: 'event', payload: { last: true } }],
    ['windows', { reqId: 'r', type: 'done' }],
  ])
})

test('a conversation is continued, in the time zone that the caller names', async () => {
  const { service, heard, requests } = await openService()
  service.ask({ reqId: 'new', userInput: 'Hello' })
  // The second turn starts without waiting for the first, so the bodies are compared below without
  // regard to their order.
  service.ask({
    reqId: 'again',
    userInput: 'And now?',
    messages: [{ role: 'user' }],
    projectId: 'p',
    chatSessionId: 's',
    sessionState: { user_timezone: 'Asia/Tokyo', view: 'inbox' },
  })
  await waitFor('both to end', () => heard.filter(([, event]) => Object(event).type === 'done').length === 2)
  expect(JSON.stringify(heard)).toContain('Scripted sample, no model')
  const bodies = requests.to(ROUTE).map(request => request.json())
  // The default zone depends on the machine, so any text that is not empty will do.
  const session_state = { user_timezone: expect.stringMatching(/./) }
  expect(bodies).toHaveLength(2)
  expect(bodies).toContainEqual({ type: 'email_agent', user_s_input: 'Hello', messages: [], session_state })
  expect(bodies).toContainEqual({
    type: 'email_agent',
    user_s_input: 'And now?',
    messages: [{ role: 'user' }],
    project_id: 'p',
    chat_session_id: 's',
    session_state: { user_timezone: 'Asia/Tokyo', view: 'inbox' },
  })
})
