/*
 * Checks how server events and stored history are folded into one list of messages. The tests use
 * a real conversation state and the real index of delivered files, and replace only the inject
 * queue with a stub. Events go in through tell, history through seedFromHistory and
 * prependHistory, and both end up in state.messages, which the tests compare by content and often
 * by identity. Where drafts matter, the text of a written file has to be known before its delivery
 * can show it.
 */
import { expect, test } from 'vitest'
import type { WireRecord } from '#shared/read-fields.ts'
import type { AgentMessageEventType } from '#shared/types/agent-event.ts'
import { createDeliveredFiles } from './delivered-files.ts'
import { createMessageFolding } from './fold-messages.ts'
import { createConversation } from './state.ts'

const DRAFT = '<subject>Railing</subject>'

/**
 * Builds a fresh folding for each test. The stub reads the inject object at every call, so a test
 * can change isInFlight midway and the next event sees it.
 */
const openFolding = () => {
  const conversation = createConversation()
  const inject = { ids: new Set<string>(), isInFlight: false }
  const folding = createMessageFolding({
    conversation,
    deliveredFiles: createDeliveredFiles(conversation),
    injectQueue: { claimEcho: id => inject.ids.has(id), hasInFlight: () => inject.isInFlight },
  })
  const { state } = conversation
  const tell = (messageType: AgentMessageEventType, payload: WireRecord, replay?: boolean): void =>
    folding.applyMessage({ reqId: '', kind: 'message', messageType, payload, replay })
  return {
    ...folding,
    state,
    inject,
    tell,
    // A function, because the list is replaced and not changed in place. A test that took the
    // array once would keep looking at the old one.
    messages: () => state.messages,
    /** Shows a bubble in the same way as a sent message does. */
    showBubble(id: string): void {
      // The server's records in these tests carry no such attachment, so finding it later proves
      // that the bubble was kept and not rebuilt from the echo.
      const emailAttachment = {
        subject: 'S',
        from: '',
        messageId: 'm',
        threadId: '',
        platform: '',
        accountEmail: '',
      }
      const message = { prompt: id, images: [], files: [], extras: {} }
      state.messages = [...state.messages, { id, role: 'user', content: id, toolCalls: [], emailAttachment }]
      // The bubble and its open send share one id. When the server's echo is matched, the bubble
      // takes the server's id and this entry disappears.
      state.openSends = [...state.openSends, { id, message, isHandedOver: true }]
    },
  }
}

/** The agent's messages, calls and results in the order of the server. */
const RECORDS: readonly WireRecord[] = [
  {
    id: 'u',
    role: 'user',
    content: [{ type: 'text', text: 'Write to Ann' }],
    session_state: { commandName: 'Write' },
  },
  {
    id: 'a1',
    role: 'assistant',
    content: 'I write.',
    tool_calls: [callOf('w', 'write', { filePath: 'out/ann.vedovud', content: DRAFT })],
  },
  { id: 't1', role: 'tool', tool_call_id: 'w', content: 'Written' },
  {
    id: 'a2',
    role: 'assistant',
    content: '',
    tool_calls: [
      callOf('d', 'mcp_1234abcd_deliver_files', {
        files: [{ source: 'out/ann.vedovud', description: ' For Ann ' }, { source: 'plan.pdf' }],
      }),
    ],
  },
  {
    id: 't2',
    role: 'tool',
    tool_call_id: 'd',
    content: JSON.stringify({
      results: [
        { dest_path: '/out/ann.vedovud', project_id: 'p' },
        { dest_path: 'plan.pdf', open_url: 'https://x.example/plan' },
        7,
      ],
    }),
  },
]

/**
 * A function declaration, because RECORDS above calls it while the module loads, when a const
 * would not be initialised yet. The arguments are JSON text, which is the form that the index of
 * deliveries parses.
 */
function callOf(id: string, name: string, parameters: object) {
  return { id, function: { name, arguments: JSON.stringify(parameters) } }
}

test('streamed and stored data lead to the same messages, drafts and receipts', () => {
  const live = openFolding()
  for (const record of RECORDS) {
    const message_id = record.id
    live.tell('message_start', { message_id, role: record.role, tool_call_id: record.tool_call_id })
    // Text content is streamed one character at a time. The user's content is a list of parts, so
    // it is skipped here and arrives only with the final result.
    if (typeof record.content === 'string')
      for (const delta of record.content)
        live.tell('message_field_delta', { message_id, field_name: 'content', delta })
    for (const call of (record.tool_calls ?? []) as unknown[])
      live.tell('message_tool_call', { message_id, tool_call: call })
    live.tell('message_result', { message_id, message: record })
  }
  const stored = openFolding()
  stored.seedFromHistory(RECORDS)
  expect(live.messages()).toEqual(stored.messages())
  // The empty object stands for the result of the write call, which carries nothing special. On
  // the delivery, " For Ann " is trimmed, and "/out/ann.vedovud" still finds the description of
  // "out/ann.vedovud", since leading slashes are ignored. The plan has no draft because its text
  // was never written, and the 7 among the results is dropped.
  expect(live.messages()).toMatchObject([
    { content: 'Write to Ann', displayText: 'Write' },
    { content: 'I write.' },
    {},
    { drafts: [{ filePath: 'out/ann.vedovud', content: DRAFT, description: 'For Ann' }] },
    {
      files: [
        { name: 'ann.vedovud', path: 'out/ann.vedovud', kind: 'vedovud', description: 'For Ann' },
        { name: 'plan.pdf', openUrl: 'https://x.example/plan' },
      ],
    },
  ])

  // The server repeats these events when the conversation is opened, and after a lost connection.
  const before = stored.messages()
  stored.tell('message_field', { message_id: 'a1', field_name: 'content', field_value: 'I' }, true)
  // Repeating the delivery must not add the draft a second time: a path that the message already
  // has is ignored.
  live.tell('message_result', { message_id: 'a2', message: RECORDS[3] }, true)
  expect([stored.messages() === before, live.messages()]).toEqual([true, before])
})

test('older messages complete the deliveries of newer ones, and drafts keep their latest text', () => {
  const { tell, messages, seedFromHistory, prependHistory } = openFolding()
  const write = (id: string, filePath: string, content: string): WireRecord => ({
    id,
    role: 'assistant',
    tool_calls: [callOf(id, 'write', { filePath, content })],
  })
  const deliver = (id: string, source: string): WireRecord => ({
    id,
    role: 'assistant',
    tool_calls: [callOf(id, 'deliver_files', { files: [{ source }] })],
  })
  // The delivery of "bo.vedovud" comes before its text is known, so at this point it cannot have a
  // draft.
  seedFromHistory([write('later', 'ann.vedovud', 'Newest'), deliver('first', 'bo.vedovud')])
  // The older page supplies the missing text for Bo, but it also holds an older text for Ann. That
  // one must not replace "Newest", although it is read later.
  prependHistory([write('early', 'ann.vedovud', 'Oldest'), write('only', 'bo.vedovud', 'For Bo')])
  tell('message_result', { message: deliver('again', 'ann.vedovud') })
  expect(messages().slice(-2)).toMatchObject([
    { drafts: [{ content: 'For Bo' }] },
    { drafts: [{ content: 'Newest' }] },
  ])
})

test('files with the same name in different folders keep their own descriptions', () => {
  const { messages, seedFromHistory } = openFolding()
  // The first two sources share a file name, so the folder decides. For the result "a/plan.md" the
  // ending is "/a/plan.md", which fits only the source in folder a. "/b/plan.md" loses its leading
  // slash and gets it back, and "bill.md" fits "draft/bill.md" by its name alone.
  const sources = {
    '/workspace/a/plan.md': 'Of May',
    '/workspace/b/plan.md': 'Of June',
    'draft/bill.md': 'Paid',
  }
  const files = Object.entries(sources).map(([source, description]) => ({ source, description }))
  const results = ['a/plan.md', '/b/plan.md', 'bill.md'].map(path => ({ dest_path: path, project_id: 'p' }))
  seedFromHistory([
    { id: 'a', role: 'assistant', tool_calls: [callOf('d', 'deliver_files', { files })] },
    { id: 't', role: 'tool', tool_call_id: 'd', content: JSON.stringify({ results }) },
  ])
  expect(
    messages()
      .at(-1)
      ?.files?.map(({ description }) => description),
  ).toEqual(Object.values(sources))
})

test("when the server repeats a message, its bubble gets the server's id and keeps its content", () => {
  const { tell, messages, inject, showBubble, state } = openFolding()
  showBubble('one')
  showBubble('two')
  tell('message_start', { message_id: 's1', role: 'user' })
  tell('message_result', { message: { id: 's1', role: 'user', content: 'one' } })
  // From here on a user message may belong to the inject queue. One that starts without a client
  // id is therefore not taken for the waiting bubble "two".
  inject.isInFlight = true
  tell('message_start', { message_id: 'other', role: 'user' })
  tell('message_start', { message_id: 's2', role: 'user', client_message_id: 'two' })
  // The bubble "two" becomes "s2" in its own place, ahead of "other", which was appended before
  // the echo arrived.
  expect(messages().map(({ id }) => id)).toEqual(['s1', 's2', 'other'])
  expect(messages()[0]).toMatchObject({ content: 'one', emailAttachment: { subject: 'S' } })
  expect(state.openSends).toEqual([])

  // Its text identifies the bubble instead.
  showBubble('three')
  // The injection is still in flight, so this start does not settle which bubble is meant. The
  // result below brings the text "three", and the list must then hold one entry for it, not two.
  tell('message_start', { message_id: 's3', role: 'user' })
  tell('message_result', { message_id: 's3', message: { id: 's3', role: 'user', content: 'three' } })
  expect(messages().map(({ id }) => id)).toEqual(['s1', 's2', 'other', 's3'])
  expect(state.openSends).toEqual([])
})

test('a message from another device does not affect one that is still waiting', () => {
  const { tell, messages, showBubble, state } = openFolding()
  showBubble('own')
  // The client id belongs to none of the bubbles here, so the message gets an entry of its own and
  // the open send stays.
  tell('message_start', { message_id: 's1', role: 'user', client_message_id: 'elsewhere' })
  tell('message_result', { message: { id: 's1', role: 'user', content: 'other' } })
  expect(messages().map(({ content }) => content)).toEqual(['own', 'other'])
  expect(state.openSends.map(({ id }) => id)).toEqual(['own'])
})

test('new text changes only its own message, and a finished call stays the same object', () => {
  const { tell, messages, seedFromHistory } = openFolding()
  seedFromHistory(RECORDS)
  const before = messages()
  const call = callOf('c', 'bash', { command: 'ls' })
  tell('message_tool_call', { message_id: 'new', tool_call: call })
  // The same call arrives twice on purpose, and the message must still list it once.
  tell('message_tool_call', { message_id: 'new', tool_call: call })
  const calls = messages().at(-1)?.toolCalls
  tell('message_field_delta', { message_id: 'new', field_name: 'content', delta: 'Hi' })
  // The final record has empty content, yet the streamed "Hi" has to survive. Its call equals the
  // known one, so the list of calls must stay the same object, as the last check demands.
  tell('message_result', { message: { id: 'new', role: 'assistant', content: '', tool_calls: [call] } })
  expect(before.every((message, index) => message === messages()[index])).toBe(true)
  expect(messages().at(-1)).toEqual({
    id: 'new',
    role: 'assistant',
    content: 'Hi',
    toolCalls: [{ id: 'c', name: 'bash', args: '{"command":"ls"}' }],
  })
  expect(messages().at(-1)?.toolCalls).toBe(calls)
})

test('text that is repeated after a lost connection appears only once', () => {
  const { tell, messages } = openFolding()
  const say = (cursor: string, delta: string, replay?: true) =>
    tell('message_field_delta', { message_id: 'a', field_name: 'content', delta, cursor }, replay)
  say('8', 'ha ')
  say('9', 'ha ')
  // Integer-like keys are listed in ascending order, so the replay runs 8, 9, 10. The first two
  // are already known and add nothing, while 10 is new. As plain text "10" would sort before "9",
  // which is why cursors of different length are compared by length.
  for (const [cursor, word] of Object.entries({ 8: 'ha ', 9: 'ha ', 10: 'ha ' })) say(cursor, word, true)
  say('11', 'ha')
  expect(messages()).toMatchObject([{ content: 'ha ha ha ha' }])

  // A repeated whole field starts the text again from cursor 7, although 11 has been seen. The
  // pieces 8 and 9 then count as new and follow it, giving "Oh, ha ha".
  tell('message_field', { message_id: 'a', field_name: 'content', field_value: 'Oh, ', cursor: '7' }, true)
  say('8', 'ha ', true)
  say('9', 'ha', true)
  expect(messages()).toMatchObject([{ content: 'Oh, ha ha' }])
})

test('events without ids, with wrong types or with invalid arguments are harmless', () => {
  const { tell, messages, seedFromHistory } = openFolding()
  const wrong = [undefined, null, 7, {}, [null], '{"results":']
  // Each value is put into every field in turn. The last one is JSON that breaks off, so parsing
  // has to cope with it as well.
  for (const value of wrong) {
    const fields = {
      message_id: value,
      role: value,
      content: value,
      tool_calls: value,
      message: value,
      tool_call: value,
    }
    for (const type of ['message_start', 'message_field', 'message_tool_call', 'message_result'] as const)
      tell(type, fields)
    // Here only the id is valid. The message is sent once per wrong value and still has to end up
    // as a single entry.
    tell('message_result', { message: { ...fields, id: 'kept', session_state: value, tool_call_id: value } })
    seedFromHistory([{ ...fields, id: value }])
  }
  // This call has its name and arguments at the top level, not under "function", and the arguments
  // break off in the middle.
  const broken = { id: 'b', name: 'deliver_files', arguments: '{"files":' }
  tell('message_tool_call', { message_id: 'kept', tool_call: broken })
  expect(messages().filter(({ id }) => id === 'kept')).toHaveLength(1)
})

test('a finished message without a role keeps the role that it began with', () => {
  const { tell, messages } = openFolding()
  tell('message_start', { message_id: 'u', role: 'user' })
  // The result names no role, so "user" can only come from the start event.
  tell('message_result', { message: { id: 'u', content: 'hello' } })
  expect(messages()).toMatchObject([{ id: 'u', role: 'user', content: 'hello' }])
})
