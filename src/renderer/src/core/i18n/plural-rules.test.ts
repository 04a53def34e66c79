import { expect, test } from 'vitest'
import { polishPluralIndex, russianPluralIndex } from './plural-rules.ts'

test('Russian and Polish put each count into the form that belongs to it', () => {
  const forms = (rule: typeof russianPluralIndex, counts: readonly number[]) =>
    counts.map(count => rule(count, 3)).join('')
  const counts = [0, 1, -1, 2, 3, 4, 5, 11, 12, 14, 21, 22, 25, 101, 104, 111, 112, 1.5]
  expect(forms(russianPluralIndex, counts)).toBe('200111222201201220')
  expect(forms(polishPluralIndex, counts)).toBe('200111222221221220')
})

test('a text with other than three forms follows the rule of the library, else that of English', () => {
  const own = (count: number, forms: number) => 10 * forms + count
  expect(russianPluralIndex(5, 2, own)).toBe(25)
  expect([0, 1, 2, 21].map(count => russianPluralIndex(count, 2))).toEqual([1, 0, 1, 1])
  expect([0, 1, 7].map(count => polishPluralIndex(count, 4))).toEqual([0, 1, 2])
})
