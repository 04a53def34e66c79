/*
 * Compares the plural rules with strings in which each digit is the form index for the count at
 * the same position.
 */
import { expect, test } from 'vitest'
import { arabicPluralIndex, polishPluralIndex, russianPluralIndex } from './plural-rules.ts'

test('Russian, Polish and Arabic use the right plural form for each count', () => {
  const forms = (rule: typeof russianPluralIndex, counts: readonly number[], given = 3) =>
    counts.map(count => rule(count, given)).join('')
  const counts = [0, 1, -1, 2, 3, 4, 5, 11, 12, 14, 21, 22, 25, 101, 104, 111, 112, 1.5]
  // 21 takes form 0 in Russian but form 2 in Polish, and 1.5 counts as 1 because fractions are cut
  // off.
  expect(forms(russianPluralIndex, counts)).toBe('200111222201201220')
  expect(forms(polishPluralIndex, counts)).toBe('200111222221221220')
  expect(forms(arabicPluralIndex, [0, 1, 2, 3, 10, 11, 99, 100, 102, 103, 110, 111], 4)).toBe('301223333223')
})

test('a text without the needed form follows the rule of the library, or else the English one', () => {
  // Encodes both arguments, so 25 proves that 2 forms and count 5 arrived in the right places.
  const own = (count: number, forms: number) => 10 * forms + count
  expect(russianPluralIndex(5, 2, own)).toBe(25)
  expect([0, 1, 2, 21].map(count => russianPluralIndex(count, 2))).toEqual([1, 0, 1, 1])
  expect([0, 1, 7].map(count => polishPluralIndex(count, 4))).toEqual([0, 1, 2])
})
