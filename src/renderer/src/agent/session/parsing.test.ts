/*
 * Pins down how loosely formed data becomes the session's own types: the state sent along with a
 * message, message parts, tool calls, calendar lines and the reason a turn ended. The first test
 * writes with `wireSessionState` and reads back with the parsers, so both directions have to
 * agree. Input of an unexpected form must lead to null or a default, not to an error.
 */
import { expect, test } from 'vitest'
import {
  commandNameOf,
  isInjected,
  parseCalendarAttachment,
  parseDezarudMentionRef,
  parseEmailAttachment,
  parseSkillRef,
  plainExtras,
  toEmailAttachmentSessionState,
  wireSessionState,
} from './session-state.ts'
import { toolCallFrom } from './tool-calls.ts'
import { turnResultFromReason } from './turn-result.ts'
import type { SendExtras } from './types.ts'
import { parseUserParts } from './user-parts.ts'

/**
 * The empty `platform` comes back as `gmail`, whereas an id beginning with `imap:` gives `imap` in
 * a later test. The spaces around the subject are kept.
 */
const EMAIL = {
  subject: ' Railing ',
  from: 'Ann',
  messageId: '18c2f0a1b2c3d4e5',
  threadId: 't1',
  platform: '',
  accountEmail: 'me@x.example',
}

test('the data that accompanies a message can be read back', () => {
  const extras: SendExtras = {
    displayText: 'Sum up',
    skill: { slug: 'sum-up', displayName: 'Sum up' },
    dezarudMention: { agentId: 'a1', displayName: 'Zara', pixel: ['01', '10'], channelName: 'sales' },
    sessionState: { ...toEmailAttachmentSessionState(EMAIL), extension_prompt: 'Be brief.' },
    clientContext: 'The inbox is open.',
  }
  const state = wireSessionState(extras)
  expect(state).toMatchObject({
    user_timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
    extension_prompt: 'Be brief.\n\nThe inbox is open.',
    hidden_extension_prompt: true,
  })
  expect(commandNameOf(state)).toBe('Sum up')
  expect(parseSkillRef(state)).toEqual(extras.skill)
  expect(parseDezarudMentionRef(state)).toEqual(extras.dezarudMention)
  expect(parseEmailAttachment(state)).toEqual({ ...EMAIL, platform: 'gmail' })
  expect([isInjected(state), isInjected({ injected: true })]).toEqual([false, true])

  // A context of null adds nothing, neither a prompt nor the flag that hides it.
  const bare = wireSessionState({ clientContext: null })
  expect(Object.keys(bare)).toEqual(['user_timezone'])
})

test("context that would exceed 16 KiB is left out completely, and the caller's own prompt stays", () => {
  const sessionState = { extension_prompt: 'Be brief.' }
  // The limit is measured in bytes of the JSON text with an indent of one, so line breaks and
  // indentation count as well.
  const sizeOf = (state: unknown) => Buffer.byteLength(JSON.stringify(state, null, 1))
  // The probe with one “x” already includes the separator and the hiding flag. If it took 100
  // bytes, `free` would be 16,285, and that many letters add 16,284 bytes to reach exactly 16,384.
  const free = 16_384 - sizeOf(wireSessionState({ sessionState, clientContext: 'x' })) + 1
  expect(sizeOf(wireSessionState({ sessionState, clientContext: 'x'.repeat(free) }))).toBe(16_384)
  // Both contexts are one byte too long. The second has only `free` characters, but “é” takes two
  // bytes in UTF-8.
  for (const clientContext of ['x'.repeat(free + 1), `${'x'.repeat(free - 1)}é`]) {
    const state = wireSessionState({ sessionState, clientContext })
    expect(state).toEqual({ ...sessionState, user_timezone: state.user_timezone })
  }
})

test('a stored message is a copy, and gets a new id when it is sent again', () => {
  const given = {
    clientMessageId: 'm1',
    clientContext: null,
    emailAttachment: EMAIL,
    sessionState: { a: [1] },
  }
  const kept = plainExtras(given)
  // The null context has to survive, because `prepare` describes the surroundings anew only if the
  // context is undefined.
  expect(kept).toEqual({ clientContext: null, emailAttachment: EMAIL, sessionState: { a: [1] } })
  expect(kept.sessionState).not.toBe(given.sessionState)
})

test('stored state of any form is read as far as possible, without an error', () => {
  const email = (fields: object) => parseEmailAttachment({ email_attachment: fields })
  expect(email({ email_id: 'imap:a/1' })).toMatchObject({ messageId: 'imap:a/1', platform: 'imap' })
  expect(email({ subject: 'Hi', message_id: 7, platform: 'outlook' })).toMatchObject({
    messageId: '',
    platform: 'outlook',
  })
  // A sender and a thread are not enough to show an e-mail, while the subject alone was enough
  // above.
  expect(email({ from: 'Ann', thread_id: 't1' })).toBeNull()
  expect(parseSkillRef({ skill_attachment: { slug: ' s ', display_name: ' ' } })).toEqual({
    slug: 's',
    displayName: 's',
  })
  expect(parseDezarudMentionRef({ dezarud_mention: { channel_name: ' sales ', pixel: [1, ' '] } })).toEqual({
    agentId: '',
    displayName: '',
    pixel: [],
    channelName: 'sales',
  })
  for (const state of [undefined, null, 'text', [], {}, { email_attachment: 'x', skill_attachment: [] }])
    for (const parse of [parseEmailAttachment, parseSkillRef, parseDezarudMentionRef])
      expect(parse(state)).toBeNull()
})

test('a message with parts shows its texts, pictures and files', () => {
  const file = { private_storage_url: 'p://1', name: 'a.pdf', ext: 'pdf', size: 'big' }
  const parts = [
    { type: 'text', text: ' one ' },
    { type: 'text', text: 'hidden', hide_in_ui: true },
    { type: 'image_url', image_url: { url: 'https://x.example/a.png' } },
    { type: 'private_file', private_file: file },
    { type: 'private_file', private_file: { name: 'no address' } },
    { type: 'text', text: 'two ' },
    'broken',
  ]
  // The texts are joined by a line break and trimmed only at the outer ends, so the space after
  // “one” stays. An unusable size becomes 0.
  const read = {
    text: 'one \ntwo',
    images: ['https://x.example/a.png'],
    files: [{ privateStorageUrl: 'p://1', name: 'a.pdf', ext: 'pdf', size: 0 }],
  }
  expect(parseUserParts(parts)).toEqual(read)
  expect(parseUserParts(` ${JSON.stringify(parts)}`)).toEqual(read)
  expect(parseUserParts([{ type: 'image_url' }])).toEqual({ text: '', images: [], files: [] })
  // A list without a visible part counts as plain content, and so does text that merely begins
  // with a bracket. A picture without an address, however, is still recognized as a part and gives
  // an empty result.
  for (const plain of ['Hello', '[draft] Hello', '[]', '[1]', [parts[1]], {}, null, undefined])
    expect(parseUserParts(plain)).toBeNull()
})

// Arguments given as an object are turned into JSON text, and a missing id is replaced by the
// name. Without a name there is no call.
test.for([
  [
    { id: 'c1', function: { name: 'bash', arguments: '{"a":1}' } },
    { id: 'c1', name: 'bash', args: '{"a":1}' },
  ],
  [
    { id: 'c1', name: 'bash', arguments: { a: 1 } },
    { id: 'c1', name: 'bash', args: '{"a":1}' },
  ],
  [{ name: 'bash' }, { id: 'bash', name: 'bash', args: '' }],
  [{ id: 'c1', arguments: '{}' }, null],
  ['bash', null],
] as const)('the call %j is read as %j', ([call, read]) => {
  expect(toolCallFrom(call)).toEqual(read)
})

test.for([
  ['- When: 2024-05-06 – 2024-05-07 (ALL DAY)', '2024-05-06', '2024-05-07', true],
  [
    '- When: 2024-05-06T09:00:00+02:00 – 2024-05-06T10:00Z',
    '2024-05-06T09:00:00+02:00',
    '2024-05-06T10:00Z',
    false,
  ],
  ['- When: soon', '', '', false],
] as const)('an event with the line "%s" is shown with its times', ([when, startTime, endTime, allDay]) => {
  // The title before the opening line was typed by the user and must not be taken for that of the
  // event.
  const prompt = `- Title: typed\nAbout this calendar event:\n- Title: Lunch \n${when}\n- Location:\n`
  expect(parseCalendarAttachment(prompt)).toEqual({
    title: 'Lunch',
    startTime,
    endTime,
    allDay,
    location: '',
    source: '',
  })
})

test('a prompt without an event shows none', () => {
  for (const prompt of [undefined, '- Title: Lunch', 'About this calendar event:\n- Title: \n- When: now'])
    expect(parseCalendarAttachment(prompt)).toBeNull()
})

// No reason at all counts as success. “STOPPED_AFTER_ERROR” contains two hints, and the stop takes
// precedence over the error.
test.for([
  [undefined, 'success'],
  ['completed', 'success'],
  ['STOPPED_AFTER_ERROR', 'stopped'],
  ['sandbox_timed_out', 'timeout'],
  ['model_failure', 'error'],
] as const)('a turn that ends with the reason %s counts as %s', ([reason, result]) => {
  expect(turnResultFromReason(reason)).toBe(result)
})
