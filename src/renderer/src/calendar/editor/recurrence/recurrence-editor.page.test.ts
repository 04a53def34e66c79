import { expect, test } from 'vitest'
import { cdp, page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import type { RecurrenceRule } from '#shared/types/calendar-event.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import RecurrenceEditor from './recurrence-editor.vue'

type Value = RecurrenceRule | null | undefined

/** Shows the editor for an event on a Tuesday. */
const showEditor = (first: Value, props: { advanced?: boolean; existingSeries?: boolean } = {}) => {
  const rule = ref<Value>(first)
  const change = (next: Value) => {
    rule.value = next
  }
  showComponent({
    render: () =>
      h(RecurrenceEditor, {
        ...props,
        startLocal: '2025-03-11T09:00',
        modelValue: rule.value,
        'onUpdate:modelValue': change,
      }),
  })
  return rule
}

const choice = (name: string) => page.getByRole('radio', { name, exact: true })
const interval = page.getByRole('textbox', { name: 'Interval' })
const list = (name: string) => page.getByRole('combobox', { name })
const marked = () =>
  page
    .getByRole('radio')
    .elements()
    .filter(radio => (radio as HTMLInputElement).checked)
    .map(radio => radio.parentElement?.textContent?.trim())

test.each<[rule: Value, advanced: boolean, marked: string[], hasFields: boolean]>([
  [undefined, true, [], false],
  [null, true, ['Does not repeat'], false],
  [{ frequency: 'weekly', interval: 1, weekdays: ['TU'] }, true, ['Weekly on Tuesday'], false],
  [{ frequency: 'weekly', interval: 1, weekdays: ['TU'] }, false, ['Weekly on Tuesday'], true],
  [{ frequency: 'weekly', interval: 1, weekdays: ['MO', 'WE'] }, true, ['Custom'], true],
  [{ frequency: 'weekly', interval: 1, weekdays: ['MO', 'WE'] }, false, [], true],
])(
  '%j is marked with the right choice (custom rules offered: %s)',
  async (rule, advanced, expected, hasFields) => {
    showEditor(rule, { advanced, existingSeries: true })
    await expect.element(choice('Daily')).toBeVisible()
    expect(marked()).toEqual(expected)
    expect(interval.elements()).toHaveLength(hasFields ? 1 : 0)
    expect(page.getByText(/belongs to a series/).elements()).toHaveLength(rule === undefined ? 1 : 0)
  },
)

test('a rule of any kind can be built by keyboard', async () => {
  const rule = showEditor(null, { advanced: true })
  await userEvent.tab()
  await userEvent.keyboard('{ArrowUp}')
  expect(rule.value).toEqual({ frequency: 'weekly', interval: 1, weekdays: ['TU'] })
  await userEvent.tab()
  await userEvent.keyboard('1a2b3c4')
  await expect.element(interval).toHaveValue('123')
  expect(rule.value?.interval).toBe(123)
  await userEvent.keyboard('{Control>}a{/Control}0')
  expect(rule.value?.interval).toBe(123)
  await userEvent.tab()
  await expect.element(interval).toHaveValue('1')
  expect(rule.value?.interval).toBe(1)
})

test('the interval can be typed with an input method', async () => {
  const rule = showEditor({ frequency: 'daily', interval: 2 })
  await interval.click()
  await userEvent.keyboard('{Control>}a{/Control}')
  await cdp().send('Input.imeSetComposition', { text: '１２', selectionStart: 2, selectionEnd: 2 })
  await cdp().send('Input.insertText', { text: '１２' })
  await expect.element(interval).toHaveValue('12')
  expect(rule.value?.interval).toBe(12)
})

test('a weekly rule cannot lose its last weekday, and regains its weekdays after a change to monthly and back', async () => {
  const rule = showEditor({ frequency: 'weekly', interval: 1, weekdays: ['MO', 'FR'] }, { advanced: true })
  const monday = page.getByRole('button', { name: 'Monday' })
  await monday.click()
  await page.getByRole('button', { name: 'Friday' }).click()
  expect(rule.value?.weekdays).toEqual(['FR'])
  await monday.click()
  await list('Unit of the interval').selectOptions('month')
  await list('Which one of the month').selectOptions('last')
  await list('Weekday').selectOptions('Sunday')
  expect(rule.value).toEqual({ frequency: 'monthly', interval: 1, index: 'last', weekdays: ['SU'] })
  await list('Unit of the interval').selectOptions('week')
  expect(rule.value?.weekdays).toEqual(['MO', 'FR'])
})

test('a series ends after a number of occurrences, or on a date not before its start', async () => {
  const rule = showEditor({ frequency: 'yearly', interval: 1 })
  const lastDate = page.getByRole('button', { name: /^Last date/ })
  await list('Ends').selectOptions('On a date')
  await expect.element(lastDate).toHaveTextContent('Wed, Mar 11, 2026')
  await lastDate.click()
  await userEvent.keyboard('{PageUp>11/}{Enter}')
  expect(rule.value?.until).toBe('2025-04-11')

  // The event is on a Tuesday.
  await lastDate.click()
  await userEvent.keyboard('{PageUp}')
  const monday = page.getByRole('button', { name: 'Monday, March 10, 2025' })
  await expect.element(monday).toBeDisabled()
  await userEvent.keyboard('{ArrowUp}{ArrowLeft}{Home}{PageUp}{Enter}')
  expect(rule.value?.until).toBe('2025-03-11')
  await list('Ends').selectOptions('After a number of times')
  await page.getByRole('button', { name: 'Number of times: one more' }).click()
  expect(rule.value).toEqual({ frequency: 'yearly', interval: 1, count: 11 })
})
