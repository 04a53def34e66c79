/*
 * Renders the mark on its own and checks its three outputs: an accessible image name built from
 * the label, a data attribute holding the field, and visible text.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { showComponent } from '#tests/support/page/show-component.ts'
import AiMark from './ai-mark.vue'

test('the mark names the field that the assistant has filled in', async () => {
  showComponent(AiMark, { field: 'summary', label: 'Title', inline: true })
  const mark = page.getByRole('img', { name: 'Title: filled in by the assistant' })
  await expect.element(mark).toHaveAttribute('data-ai-field', 'summary')
  await expect.element(mark).toHaveTextContent('AI')
})
