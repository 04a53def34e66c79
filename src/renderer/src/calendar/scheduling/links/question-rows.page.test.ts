/*
 * Checks in a real page where the keyboard focus goes when questions and options are added or
 * removed. The component edits the reactive array that it receives, so the tests read the results
 * from that same array.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { reactive } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { QuestionDraft } from './event-type-draft.ts'
import QuestionRows from './question-rows.vue'

test('after adding a question or an option, its text can be typed at once, and Enter adds another option', async () => {
  const questions = reactive<QuestionDraft[]>([
    { id: 'drink', label: 'What do you drink?', type: 'select', required: false, options: ['Tea'] },
  ])
  showComponent(QuestionRows, { questions })
  await page.getByRole('button', { name: 'Add an option' }).click()
  // Polled, because the new field gets the focus only after the page has been updated.
  await expect.poll(() => document.activeElement?.tagName).toBe('INPUT')
  await userEvent.keyboard('Hot milk{Enter}')
  // The field just filled holds "Hot milk", so an empty value shows that the focus has moved to
  // the option added by Enter.
  await expect.poll(() => (document.activeElement as HTMLInputElement).value).toBe('')
  await userEvent.keyboard('Cocoa')
  await page.getByRole('button', { name: 'Add a question' }).click()
  // The same sign as above: "Cocoa" is in the previous field, so an empty one must be the new
  // question.
  await expect.poll(() => (document.activeElement as HTMLInputElement).value).toBe('')
  await userEvent.keyboard('And why?')
  expect(questions.map(({ label, options }) => [label, options])).toEqual([
    ['What do you drink?', ['Tea', 'Hot milk', 'Cocoa']],
    ['And why?', undefined],
  ])
})

test('after removing a question or an option, the focus is on the button that adds the next one', async () => {
  // Held separately, so that the options can still be checked after their question has been
  // removed.
  const options = ['Tea', 'Coffee']
  const questions = reactive([
    { id: 'drink', label: 'What do you drink?', type: 'select' as const, required: false, options },
  ])
  showComponent(QuestionRows, { questions })
  await page.getByRole('button', { name: 'Remove this option' }).last().click()
  await expect.element(page.getByRole('button', { name: 'Add an option' })).toHaveFocus()
  await page.getByRole('button', { name: 'Remove this question' }).click()
  await expect.element(page.getByRole('button', { name: 'Add a question' })).toHaveFocus()
  expect([options, questions]).toEqual([['Tea'], []])
})
