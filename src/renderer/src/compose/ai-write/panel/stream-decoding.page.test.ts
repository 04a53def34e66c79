/*
 * Checks the decoding of an answer at its edges: remarks cut across pieces, a question still being
 * written, turns made of marks alone, and fields left out. The helper feeds a fresh decoder and
 * gathers both of its results, the text it returns and the statuses it reports by callback. The
 * other functions take whole values and are called directly.
 */
import { expect, test } from 'vitest'
import {
  type AiWriteToolStatus,
  createAiWriteToolStatusDecoder,
  envelopeToMetadata,
  extractClarifyQuestion,
  isControlTurn,
  toolStatusKeys,
} from './stream-decoding.ts'

const decode = (pieces: readonly string[]) => {
  const statuses: AiWriteToolStatus[] = []
  const decoder = createAiWriteToolStatusDecoder(status => statuses.push(status))
  const texts = [...pieces.map(decoder.push), decoder.finish()]
  return { text: texts.join(''), texts, statuses }
}

test('remarks about tools never show, wherever the text is cut', () => {
  const [running, list] = ['{"phase":"running","tools":["brain_lookup",1]}', '[]']
  // The first two frames are objects to typeof, so they report a status. The 7 parses but is no
  // object and the last does not parse, yet both vanish from the text too.
  const frames = [running, list, '7', '{broken'].map(json => `<!--AI_WRITE_TOOL_STATUS ${json} -->\n`)
  const text = `\n<p>a</p>${frames.join('<!-- b -->')}\n<!--AI_WRITE_TOOL_ <!`
  const expected = {
    text: '\n<p>a</p><!-- b --><!-- b --><!-- b -->\n<!--AI_WRITE_TOOL_ <!',
    statuses: [
      { phase: 'running', tools: ['brain_lookup'] },
      { phase: '', tools: [] },
    ],
  }
  expect(decode([...text])).toMatchObject(expected)
  // When the cut falls right after a remark, the empty piece must not use up the line break that
  // is still to be dropped.
  for (let cut = 0; cut <= text.length; cut++)
    expect(decode([text.slice(0, cut), '', text.slice(cut)]), `cut at ${cut}`).toMatchObject(expected)

  // The last five characters wait, as they may begin a remark, until the b shows that they do not.
  expect(decode(['a<!--A', 'b']).texts).toEqual(['a', '<!--Ab', ''])
  expect(decode(['a<!--AI_WRITE_TOOL_STATUS {"ph']).texts).toEqual(['a', ''])
})

test('the line of a running tool names each kind once', () => {
  // A plain object would find "constructor" on its prototype. The Map does not, so this name and
  // "other" fall back to the same key, which the Set keeps once.
  const tools = ['search_contacts', 'search_contacts', 'constructor', 'other']
  expect(toolStatusKeys({ phase: 'running', tools })).toEqual([
    'aiWrite.tool.searchContacts',
    'aiWrite.tool.lookup',
  ])
  expect(toolStatusKeys({ phase: 'running', tools: [] })).toEqual(['aiWrite.tool.lookup'])
  expect([toolStatusKeys({ phase: 'done', tools }), toolStatusKeys(null)]).toEqual([[], []])
})

// An open tag without its end matches up to the end of the text, which leaves the question
// incomplete.
test.for([
  ['<p>Hello</p>', null],
  ['<Clarify> Tom &amp; ', { question: 'Tom &', complete: false }],
  ['<clarify>Tom &amp; <b>\n&#73;da</b>?</CLARIFY> x', { question: 'Tom & <b>\nIda</b>?', complete: true }],
] as const)('a question of the assistant is read while it arrives: %s', ([text, expected]) => {
  expect(extractClarifyQuestion(text)).toEqual(expected)
})

test('a turn without a draft is recognised by its kind, or by holding nothing but marks', () => {
  const markers = '<!--subject_updated -->\n<!-- RECIPIENTS_UPDATED-->'
  const turn = (content: string, metadata?: object) =>
    isControlTurn({ type: 'assistant', content, metadata: metadata ?? null })
  expect(turn('Lunch?', { kind: 'clarify' })).toBe(true)
  expect(turn(markers, { subject_updated: 'true' })).toBe(true)
  expect(turn(`${markers}Hi`, { subject_updated: 'true' })).toBe(false)
  expect(turn(markers)).toBe(false)
})

test('a field that an answer leaves out is cleared only when the answer is about it', () => {
  // The flag first blanks all three recipients, then the given address replaces its blank. An
  // empty subject counts as given, since only undefined is left out.
  expect(envelopeToMetadata({ to: 'a@x.example', recipientsUpdated: true, subject: '' })).toEqual({
    to: 'a@x.example',
    cc: '',
    bcc: '',
    recipients_updated: 'true',
    subject: '',
  })
  expect(envelopeToMetadata({ subjectUpdated: true })).toEqual({ subject: '', subject_updated: 'true' })
  expect([envelopeToMetadata({}), envelopeToMetadata(null)]).toEqual([null, null])
})
