/*
 * Sends a typed query through splitIntoTerms and highlightTerms together and compares the
 * resulting HTML.
 */
import { expect, test } from 'vitest'
import { highlightTerms, splitIntoTerms } from './highlight-terms.ts'

// In "abcdef" the terms "abc", "cde" and "ef" cover 0 to 3, 2 to 5 and 4 to 6, which join into one
// mark. The ligature counts as "fi", so "is" begins inside it and the mark widens to the whole
// character.
test.each([
  ['a single letter is not highlighted', 'a & b', 'a', 'a &amp; b'],
  ['markup stays text inside and outside a mark', '<img src=x>', 'img', '&lt;<mark>img</mark> src=x&gt;'],
  ['the longer of two words counts', 'lighthouse', 'light lighthouse', '<mark>lighthouse</mark>'],
  ['marks that touch or overlap join', 'abcdef', 'abc cde ef', '<mark>abcdef</mark>'],
  [
    'accents and case do not matter',
    'MÜLLER, Mu\u0308ller',
    'muller',
    '<mark>MÜLLER</mark>, <mark>Mu\u0308ller</mark>',
  ],
  [
    'nor does another spelling',
    'Łukasz, Hauptstraße, счёт',
    'lukasz strasse счет',
    '<mark>Łukasz</mark>, Haupt<mark>straße</mark>, <mark>счёт</mark>',
  ],
  ['a letter of several units is marked whole', 'ﬁsh 😀', 'is 😀', '<mark>ﬁs</mark>h <mark>😀</mark>'],
  ['Chinese', '关于灯塔的油', '灯塔', '关于<mark>灯塔</mark>的油'],
  ['quotes only part the words', 'NEAR(x', '"NEAR(" *', '<mark>NEAR(</mark>x'],
  ['a lone accent is no word', 'aa', '\u0301\u0301', 'aa'],
])('%s', (_case, text, query, expected) => {
  expect(highlightTerms(text, splitIntoTerms(query))).toBe(expected)
})
