/*
 * Checks both directions of the sandbox protocol: how received text is decoded into frames, and
 * which text is written for an attach and an ask. A table of frames with their expected readings
 * drives the decoding test, and the same frames, randomly damaged, are the raw material for the
 * test that the reader never throws. The writing test needs no connection, because it compares the
 * encoded text or its parsed payload.
 */
import { expect, test } from 'vitest'
import { seededRandom } from '#tests/support/seeded-random.ts'
import { decodeFrame } from './read-frame.ts'
import { buildParts, encodeAsk, encodeAttach } from './write-frames.ts'

const read = (frame: object) => decodeFrame(JSON.stringify(frame))
const delta = { message_id: 'm1', field_name: 'content', delta: 'Hel' }

/**
 * Each row holds a title, the frame as sent and its reading. A field may stand in the payload or
 * beside it, but an acknowledgement's status counts only inside. A refusal outweighs a status of
 * ok. Without a status, an answer to a question counts as accepted and one to an injection as
 * refused. The envelope's cursor replaces that of its event, so 9 wins over 1. Values of a wrong
 * kind are ignored: replay: 1 does not mean true.
 */
const READINGS: [what: string, frame: object, decoded: object][] = [
  ['no type', { payload: {} }, { type: 'unknown', rawType: 'missing_type' }],
  ['a frame of tomorrow', { type: 'sys.news' }, { type: 'unknown', rawType: 'sys.news' }],
  ['a cursor frame without cursor', { type: 'sys.cursor', payload: {} }, { type: 'sys.cursor', cursor: '' }],
  [
    'fields beside the payload',
    { type: 'sys.project_minted', project_id: 'p1' },
    { type: 'sys.project_minted', projectId: 'p1' },
  ],
  [
    'fields of a wrong kind',
    { type: 'sys.error', payload: { code: 7, fatal: 'false', retry_after_ms: '5' }, message: 'beside' },
    { type: 'sys.error', message: 'beside' },
  ],
  [
    'a refusal that also has a status',
    { type: 'qev.ack', payload: { ask_id: 'a', status: 'ok', rejected: { code: 'busy' }, message: 'Later' } },
    { type: 'qev.ack', askId: 'a', accepted: false, rejectedCode: 'busy', rejectedMessage: 'Later' },
  ],
  [
    'a status beside the payload',
    { type: 'qev.ack', payload: { question_id: 'q' }, status: 'rejected' },
    { type: 'qev.ack', questionId: 'q', accepted: true },
  ],
  [
    'an injection answered without id and status',
    { type: 'qev.ack', payload: { inject_id: null } },
    { type: 'qev.ack', injectId: '', accepted: false, rejectedCode: 'unknown' },
  ],
  [
    'a queued injection',
    { type: 'qev.ack', payload: { inject_id: 'i', status: 'queued', message_id: '', code: 'next' } },
    { type: 'qev.ack', injectId: 'i', accepted: true, code: 'next' },
  ],
  [
    'an envelope that knows more than its event',
    {
      type: 'oc.event',
      payload: { event: { type: 'message_field_delta', ...delta, cursor: '1' }, cursor: '9' },
    },
    {
      type: 'message',
      messageType: 'message_field_delta',
      payload: { type: 'message_field_delta', ...delta, cursor: '9' },
      replay: false,
    },
  ],
  [
    'the oldest envelope',
    { type: 'oc.event', event_type: 'message_field_delta', payload: delta },
    { type: 'message', messageType: 'message_field_delta', payload: delta, replay: false },
  ],
  [
    'an envelope with an unknown event',
    { type: 'oc.event', payload: { event: { type: 'weather' } } },
    { type: 'oc.event', payload: { type: 'oc.event', payload: { event: { type: 'weather' } } } },
  ],
  [
    'a named event with the project inside',
    { type: 'message.updated', payload: { event: { type: 'project_field', value: 1 }, replay: true } },
    {
      type: 'project',
      eventType: 'project_field',
      payload: { type: 'project_field', value: 1 },
      replay: true,
    },
  ],
  [
    'a step of a sub-agent',
    { type: 'subagent_activity', payload: { event: { call_id: 'c' }, cursor: '4', replay: 1 } },
    { type: 'subagent-activity', payload: { call_id: 'c' }, cursor: '4', replay: false },
  ],
]

test.each(READINGS)('reads %s', (_, frame, decoded) => {
  // toEqual treats an undefined field like a missing one, so the reader may leave optional fields
  // undefined.
  expect(read(frame)).toEqual(decoded)
})

test('no damaged frame makes the reader throw', () => {
  // The fixed seed repeats the same damage on each run, so a failure can be reproduced.
  const random = seededRandom(86)
  const frames = READINGS.map(([, frame]) => JSON.stringify(frame))
  // Whole frames among the pieces give nested and doubled structures, while the short ones break
  // the syntax or bring in null, a prototype key and half a surrogate pair.
  const pieces = [
    ...frames,
    'null',
    '[]',
    '{',
    '}',
    '"',
    ':',
    '"event":null,',
    '"__proto__":',
    '\u0000',
    '\ud800',
    '7',
  ]
  const seen = new Set<string>()
  for (let n = 0; n < 10_000; n++) {
    let text = random.pick(frames)
    // Each text is damaged one to three times: n = 0 gives one change, n = 2 gives three.
    for (let damage = 0; damage <= n % 3; damage++) {
      const at = random.below(text.length + 1)
      // Puts a piece at the chosen place and may cut some of the characters that followed it.
      text = text.slice(0, at) + random.pick(pieces) + text.slice(at + random.below(12))
    }
    seen.add(decodeFrame(text).type)
  }
  // Valid JSON that is not an object, such as null or a bare string, is read like broken JSON. The
  // long row of brackets tests nesting too deep for a simple recursive reader.
  for (const text of ['', 'null', '[]', '"sys.ready"', '['.repeat(200_000)])
    expect(decodeFrame(text)).toEqual({ type: 'unknown', rawType: 'parse_error' })
  // Guards the test itself: if nearly all damaged texts ended as parse errors, the branches for
  // the single frame types would hardly be tried.
  expect(seen.size).toBeGreaterThan(5)
})

test('writes only the given fields, in the order of the protocol', () => {
  // Comparing the text and not the parsed object also fixes the order of the keys. The false and
  // empty fields are left out, and the missing intent becomes passive_resume.
  expect(encodeAttach({ tabId: 't', prewarm: false, projectId: 'p', useModel: '', resumeCursor: '' })).toBe(
    '{"type":"sys.attach","payload":{"tab_id":"t","version":"1","intent":"passive_resume","project_id":"p"}}',
  )
  const file = { name: 'a.pdf', ext: 'pdf', size: 3 }
  // The empty image address and the file without a storage address yield no part, but the empty
  // prompt still yields a text part.
  const parts = buildParts({
    prompt: '',
    images: ['', 'https://a'],
    files: [file, { ...file, privateStorageUrl: 's' }],
  })
  const ask = (sessionState: unknown) =>
    JSON.parse(encodeAsk({ askId: 'a', parts, clientMessageId: 'c', sessionState })).payload
  // Blank strings and null are removed from the session state, while 0 and false are kept as real
  // values. The kept text ' x ' is not trimmed.
  expect(ask({ a: '', b: ' \n', c: null, d: 0, e: false, f: ' x ' })).toEqual({
    ask_id: 'a',
    parts: [
      { type: 'text', text: '' },
      { type: 'image_url', image_url: { url: 'https://a' } },
      { type: 'private_file', private_file: { private_storage_url: 's', ...file } },
    ],
    client_message_id: 'c',
    message_session_state: { d: 0, e: false, f: ' x ' },
  })
  // A state with nothing left, or one that is no plain object, drops the whole field and does not
  // send an empty one.
  for (const state of [{ a: '' }, 'text', [1], undefined])
    expect(ask(state)).not.toHaveProperty('message_session_state')
})
