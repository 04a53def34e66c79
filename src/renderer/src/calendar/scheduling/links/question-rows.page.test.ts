import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { reactive } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import QuestionRows from './question-rows.vue'

test('whoever removes a question, or the last option of one, goes on where the next is added', async () => {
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
