/*
 * Puts notes through the mention functions and compares what comes out. Each case of the table is
 * checked twice: the text written for the server has to match, and the segments have to join up to
 * exactly what was typed, so that nothing is lost between mentions. The other tests cover the
 * length limit and the removal of people without a place in the text.
 */
import { expect, test } from 'vitest'
import {
  canonicalizeCaptionMentions,
  captionMentionRefForPerson,
  captionMentionSegments,
  FORWARD_DEZARUD_CAPTION_MAX_CHARS,
  pruneCaptionMentionRefs,
} from './caption-mentions.ts'

const mention = (actorId: string, displayName: string) => {
  const reference = captionMentionRefForPerson({ actorId, serverId: 'srv', displayName })
  if (!reference) throw new Error('Nobody')
  return reference
}
const ANN = mention('a1', 'Ann')
const ANN_LEE = mention('a2', 'Ann  Lee')
const OTHER_ANN = mention('a3', 'Ann')

test.for([
  ['a name and its text', 'Hi @Ann, see', [ANN], 'Hi <@a1>, see'],
  ['a name that begins a longer one', '@Ann Lee and @Ann', [ANN, ANN_LEE], '<@a2> and <@a1>'],
  ['part of a word', '@Anna, x@Ann and @Ann', [ANN], '@Anna, x@Ann and <@a1>'],
  ['a name in a script without spaces', '你好@Ann你好', [ANN], '你好<@a1>你好'],
  ['two people of one name', '@Ann @Ann', [ANN, OTHER_ANN], '<@a1> <@a3>'],
  ['one place left for two people', 'only @Ann', [ANN, OTHER_ANN], 'only <@a3>'],
  ['more places than people', '@Ann @Ann @Ann', [ANN, OTHER_ANN], '<@a1> <@a3> <@a3>'],
  ['a person without a name', 'ask @a4', [mention('a4', ' ')], 'ask <@a4>'],
  ['nobody', '@Ann', [], '@Ann'],
] as const)('the server learns who is mentioned: %s', ([, text, references, wire]) => {
  expect(canonicalizeCaptionMentions({ text, references }).text).toBe(wire)
  const segments = captionMentionSegments({ text, references })
  expect(segments.map(segment => segment.text).join('')).toBe(text)
})

test('the length limit never splits a character, and drops a mention that it cuts', () => {
  const fill = (length: number) => '.'.repeat(FORWARD_DEZARUD_CAPTION_MAX_CHARS - length)
  const cut = (text: string) => canonicalizeCaptionMentions({ text, references: [ANN] })
  // One place is left, but the emoji takes two UTF-16 units, so it is left out as a whole.
  expect(cut(`${fill(1)}👍`)).toEqual({ text: fill(1), references: [] })
  expect(cut(`${fill(6)} @Ann`)).toEqual({ text: `${fill(6)} <@a1>`, references: [ANN] })
  expect(cut(`${fill(5)} @Ann`)).toEqual({ text: `${fill(5)} <@a1`, references: [] })
})

test('people whose names were removed from the text are removed too', () => {
  const references = [ANN, ANN_LEE, OTHER_ANN]
  expect(pruneCaptionMentionRefs({ text: '@Ann', references }).references).toEqual([OTHER_ANN])
  // All three have a place here, so the very same object has to come back, not an equal copy.
  const kept = { text: '@Ann @Ann Lee @Ann', references }
  expect(pruneCaptionMentionRefs(kept)).toBe(kept)
})
