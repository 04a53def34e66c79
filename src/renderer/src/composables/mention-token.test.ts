/*
 * Runs the token search and the replacement on plain strings. The index of the bar serves as the
 * caret, because the bar itself is taken out of the text.
 */
import { expect, test } from 'vitest'
import { findMentionTrigger, replaceMentionTrigger } from './mention-token.ts'

/** Finds the token in a text whose caret stands at "|". */
const find = (text: string, sigils?: readonly string[]) =>
  findMentionTrigger(text.replace('|', ''), text.indexOf('|'), sigils)

test('a token begins with a sigil after a blank, and continues after the caret', () => {
  // A query of 64 letters is the longest accepted. One more fails in both directions: from the end
  // the walk back stops before the sigil, and from the sigil the walk forward passes the limit.
  const longest = 'a'.repeat(64)
  const cases: readonly (readonly [string, string | null])[] = [
    ['', null],
    ['|@ann', null],
    ['@|', '@'],
    ['Hi @an|n, see', '@ann,'],
    ['Hi\n#des|ign now', '#design'],
    ['@ann |', null],
    ['ann@fi|rm.test', null],
    ['@|#design', '@'],
    ['@#|design', null],
    ['no sigil|', null],
    [`@${longest}|`, `@${longest}`],
    [`@|${longest}`, `@${longest}`],
    [`@${longest}a|`, null],
    [`@|${longest}a`, null],
  ]
  for (const [text, token] of cases) {
    const trigger = find(text)
    expect(trigger && trigger.sigil + trigger.query, text).toBe(token)
  }
  expect(find('Hi @an|n you')).toEqual({ sigil: '@', start: 3, end: 7, query: 'ann' })
  expect(find('#des|ign', ['@'])).toBeNull()
  expect(findMentionTrigger('@ann', 5)).toBeNull()
})

test('replacing a token puts the caret after the replacement', () => {
  expect(replaceMentionTrigger('Hi @ann you', { start: 3, end: 7 })).toEqual({ text: 'Hi  you', caret: 3 })
  // An end beyond the text leaves nothing to append, and the caret is 3 + 5 = 8.
  expect(replaceMentionTrigger('Hi @an', { start: 3, end: 70 }, '@Ann ')).toEqual({
    text: 'Hi @Ann ',
    caret: 8,
  })
})
