/*
 * Checks what the parser keeps of a message and which error it gives for a bad one. The tests
 * share a few valid records, and the rejected cases alter them, several to just beyond a limit.
 */
import { expect, test } from 'vitest'
import { parseChatSend } from './parse-chat-send.ts'

const workspace = { projectId: '0b7c6a52-8a9e-4f0a-9d5e-0A1B2C3D4E5F', agentId: 'agent_a1' }
const message = { ownerId: 'ada', channelId: 'c', text: 'Hello', muid: '12345678' }
const picture = { type: 'image_url', image_url: { url: 'https://files.example/a.png' } }
const file = { type: 'private_file', private_file: { name: 'a.pdf' } }
/** Returns a record whose JSON has this number of bytes. */
const stateOf = (bytes: number) => ({ a: 'x'.repeat(bytes - 8) })

test('a message keeps what belongs to it', () => {
  const inputParts = [picture, file]
  // The JSON of the state has 8 bytes besides the text, so 65,528 letters make exactly the 65,536
  // bytes that are allowed.
  const whole = { ...workspace, clientContext: 'Inbox', sessionState: stateOf(65_536), inputParts }
  expect(parseChatSend({ ...message, workspace: whole, more: 1 })).toEqual({ ...message, workspace: whole })
  expect(parseChatSend({ ...message, workspace: { ...workspace, clientContext: null } })).toEqual({
    ...message,
    workspace: { ...workspace, sessionState: {} },
  })
})

// The cases with a bad workspace lack the other fields of a message. They still get the
// workspace's error, because the workspace is parsed first.
test.each([
  ['Invalid Dezarud message', [message]],
  ['Invalid Dezarud message', { ...message, muid: 1 }],
  ['Invalid Dezarud message', { ...message, text: 'x'.repeat(24_001) }],
  ['Invalid Vedovud conversation id', { workspace: { ...workspace, projectId: '../x' } }],
  ['Invalid Vedovud agent', { workspace: { ...workspace, agentId: 'agent_a-1' } }],
  ['Invalid Vedovud client context', { workspace: { ...workspace, clientContext: 'x'.repeat(16_385) } }],
  ['Vedovud message context exceeds 64 KiB', { workspace: { ...workspace, sessionState: stateOf(65_537) } }],
  ['Invalid Vedovud attachments', { workspace: { ...workspace, inputParts: Array(33).fill(picture) } }],
  ['Invalid Vedovud attachment', { workspace: { ...workspace, inputParts: [{ ...picture, type: 'text' }] } }],
  [
    'Invalid Vedovud attachment',
    { workspace: { ...workspace, inputParts: [{ ...file, private_file: [] }] } },
  ],
])('%s', (reason, given) => {
  // An Error object compares the whole message. A plain string would match a part, and 'Invalid
  // Vedovud attachment' is a part of 'Invalid Vedovud attachments'.
  expect(() => parseChatSend(given)).toThrow(new Error(reason))
})
