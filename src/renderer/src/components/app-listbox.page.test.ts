/*
 * Drives a listbox inside a popover with keys, typed letters and clicks. The helper records each
 * chosen value but never changes the selected one, so the active option, which moves, can be told
 * apart from the selected option, which stays.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import AnchoredPopover from './anchored-popover.vue'
import AppListbox from './app-listbox.vue'

const showList = (labels: readonly string[], selectedValue: string) => {
  const chosen: string[] = []
  const options = labels.map(label => ({ value: label, label, disabled: label === 'Closed' }))
  const list = () => h(AppListbox, { options, selectedValue, onSelect: value => chosen.push(value) })
  showComponent(() => h(AnchoredPopover, { anchor: new DOMRect(20, 20, 60, 20), class: 'menu' }, list))
  return chosen
}

const option = (name: string) => page.getByRole('option', { name, exact: true })
const activeLabel = () => page.getByRole('listbox').element().ariaActiveDescendantElement?.textContent

test('keys, typing and the pointer choose an option, but never a disabled one', async () => {
  const chosen = showList(['Lima', 'Closed', 'New Delhi', 'New York'], 'Lima')
  await expect.element(page.getByRole('listbox')).toHaveFocus()
  // The arrow skips the disabled option and reaches New Delhi, which the space chooses. Home then
  // returns to Lima.
  await userEvent.keyboard('{ArrowDown} {Home}')
  // Typed in one go, so that a busy machine puts no pause between the letters.
  for (const key of 'new y') document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key }))
  await expect.poll(activeLabel).toBe('New York')
  await expect.element(page.getByRole('option', { selected: true })).toHaveTextContent('Lima')
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', repeat: true }))
  // The Enter before was a repeat from a held key and is ignored, while this one chooses New York.
  // A letter with Control does not search.
  await userEvent.keyboard('{Enter}{Control>}l{/Control}')
  await option('Closed').click({ force: true })
  expect(activeLabel()).toBe('New York')
  await option('Lima').click()
  expect(activeLabel()).toBe('Lima')
  expect(chosen).toEqual(['New Delhi', 'New York', 'Lima'])
})

test('a long list opens at its selected option and keeps the active one in view', async () => {
  await page.viewport(360, 280)
  showList(
    Array.from({ length: 60 }, (_, index) => `Room ${index}`),
    'Room 40',
  )
  await expect.element(option('Room 40')).toBeInViewport({ ratio: 1 })
  await userEvent.keyboard('{End}')
  await expect.element(option('Room 59')).toBeInViewport({ ratio: 1 })
})
