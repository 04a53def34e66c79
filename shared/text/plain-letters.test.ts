/*
 * Checks in several scripts which typed text counts as found in a name.
 */
import { expect, test } from 'vitest'
import { containsTyped } from './plain-letters.ts'

// A typed ё is folded to е but a typed í stays, so "счёт" finds "счет" while "garcía" misses
// "Garcia".
test.each([
  ['José García', 'garcia', true],
  ['José Garcia', 'garcía', false],
  ['Мой счёт', 'мой счет', true],
  ['Мой счет', 'мои', false],
  ['Ümit Doğan', 'umit dogan', true],
  ['أحمد علي', 'احمد', true],
  ['第３回ＡＢＣ会議', '第3回abc', true],
  ['Мой счет', 'счёт', true],
  ['احمد علي', 'أحمد', true],
  ['ABC会議', 'ａｂｃ', true],
])('in %j the typed %j is found: %s', (text, typed, found) => {
  expect(containsTyped(text, typed)).toBe(found)
})
