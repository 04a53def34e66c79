/*
 * Drives the reminder picker by keyboard and mouse inside a real dialog, since both react to
 * Escape. The helper keeps the chosen value and the disabled state in refs and returns them, so a
 * test can read or change them while the picker is on screen.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import AppDialog from '#renderer/components/app-dialog.vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { ReminderChoice } from './reminder-choice.ts'
import ReminderPicker from './reminder-picker.vue'

const OPTIONS: readonly ReminderChoice[] = ['default', null, 5, 60]

const showPicker = (first: ReminderChoice, style = '') => {
  const choice = ref(first)
  const disabled = ref(false)
  const dialogCloses: unknown[] = []
  // Reads the refs during rendering, so a change of either one updates the picker.
  const picker = () =>
    h(ReminderPicker, {
      modelValue: choice.value,
      options: OPTIONS,
      disabled: disabled.value,
      resolvedDefaultLabel: '10 minutes before',
      onSelect: next => (choice.value = next),
    })
  showComponent(() =>
    h(AppDialog, { title: 'Event', onClose: () => dialogCloses.push(1) }, () =>
      h('div', { style }, [picker()]),
    ),
  )
  return { choice, disabled, dialogCloses, trigger: page.getByRole('combobox', { name: /^Reminder/ }) }
}
const activeOption = () => document.querySelector('[role="option"].is-active')?.textContent?.trim()
const list = page.getByRole('listbox')

test('a reminder can be chosen by keyboard, and Escape closes only the list', async () => {
  // 30 is not among the options. The trigger still has to show it, and the list has no selected
  // option to start from, so it opens at the first.
  const { choice, disabled, dialogCloses, trigger } = showPicker(30)
  const button = () => trigger.element() as HTMLElement
  await expect.element(trigger).toHaveTextContent('30 minutes before')
  button().focus()
  await userEvent.keyboard('{ArrowDown}')
  expect(activeOption()).toBe('Default (10 minutes before)')
  // Moving up from the first option wraps round to the last.
  await userEvent.keyboard('{ArrowUp}')
  expect(activeOption()).toBe('1 hour before')
  await userEvent.keyboard('{Escape}')
  await expect.element(list).not.toBeInTheDocument()
  // Moving through the list chooses nothing, so the value is still 30, and the dialog has not
  // received the Escape.
  expect([choice.value, dialogCloses]).toEqual([30, []])

  await userEvent.keyboard(' ')
  // The space after the arrow is a key press too: it chooses the second option, null.
  await userEvent.keyboard('{ArrowDown} ')
  await expect.element(list).not.toBeInTheDocument()
  expect(choice.value).toBe(null)
  await expect.element(trigger).toHaveFocus()

  await trigger.click()
  await list.getByRole('option', { name: '5 minutes before' }).click()
  await expect.element(trigger).toHaveFocus()
  expect(choice.value).toBe(5)
  await trigger.click()
  await expect.element(list.getByRole('option', { selected: true })).toHaveTextContent('5 minutes before')
  // Disabling the picker while its list is open must close the list.
  disabled.value = true
  await expect.element(list).not.toBeInTheDocument()
})

test('at the lower edge of a panel, the list opens upwards', async () => {
  // The padding pushes the trigger down inside a panel that scrolls, so that the list lacks room
  // below it.
  const { trigger } = showPicker(null, 'block-size: 300px; overflow: auto; padding-block-start: 230px')
  await trigger.click()
  const bottomOf = (element: Element) => element.getBoundingClientRect().bottom
  await expect.poll(() => bottomOf(list.element()) < trigger.element().getBoundingClientRect().top).toBe(true)
})
