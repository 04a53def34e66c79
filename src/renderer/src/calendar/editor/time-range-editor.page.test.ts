/*
 * Drives the editor for times, days and recurrence on a browser page, the way a user would. The
 * editor gets its values from a reactive range and its changes are merged back into that same
 * object, so the tests read results from the range and can also write to it as an outside source.
 * Within a test the steps depend on each other, since each starts from the range and the focus
 * that the last one left.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, reactive } from 'vue'
import type { RecurrenceRule } from '#shared/types/calendar-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import type { TimeRange } from './time-range.ts'
import TimeRangeEditor from './time-range-editor.vue'

/**
 * Merging is enough because a change may hold only some fields; the others keep their values. The
 * recurrence is not part of the returned range and stays as given.
 */
const showEditor = (recurrence: RecurrenceRule | null = null) => {
  openPageBridge({})
  const range = reactive({
    startLocal: '2025-03-10T14:00',
    endLocal: '2025-03-10T14:30',
    allDay: false,
  } satisfies TimeRange)
  showComponent(() =>
    h('div', { style: 'padding: 24px; inline-size: 520px' }, [
      h(TimeRangeEditor, { ...range, recurrence, onChange: change => Object.assign(range, change) }),
    ]),
  )
  return range
}
const start = page.getByRole('combobox', { name: 'Start time' })
const end = page.getByRole('combobox', { name: 'End time' })
const list = page.getByRole('listbox')

test('a time can be typed or chosen with the arrow keys, and an invalid text changes nothing', async () => {
  const range = showEditor()
  await start.click()
  await expect.element(list.getByRole('option', { selected: true })).toBeInViewport()
  // The start was 14:00, so a bare 4 means the afternoon, 16:00. The end follows and keeps the
  // length of 30 minutes.
  await userEvent.keyboard('4{Enter}')
  expect(range).toMatchObject({ startLocal: '2025-03-10T16:00', endLocal: '2025-03-10T16:30' })
  await expect.element(list).not.toBeInTheDocument()
  // The field still has the focus.
  await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}15:45{Enter}')
  expect(range.startLocal).toBe('2025-03-10T15:45')
  await userEvent.keyboard('{ControlOrMeta>}a{/ControlOrMeta}4{Enter}')
  await expect.element(list).not.toBeInTheDocument()

  // The arrows lead from 16:00 to 16:30. Resting the pointer on 5:30 PM must not replace that
  // choice when Tab leaves the field.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  // The field still shows the time chosen with the arrow keys.
  await list.getByRole('option', { name: /^5:30\sPM/ }).hover()
  await userEvent.keyboard('{Tab}')
  expect(range.startLocal).toBe('2025-03-10T16:30')
  await expect.element(page.getByRole('button', { name: /^End date/ })).toHaveFocus()

  await end.click()
  const ringColour = () => getComputedStyle(end.element()).outlineColor
  // Has to be read before the invalid text is entered, while the field has its focus and a valid
  // time, or there would be nothing to compare the marked ring with.
  const usualColour = ringColour()
  await userEvent.keyboard('25{Enter}')
  await expect.element(end).toHaveAttribute('aria-invalid', 'true')
  // The field still has the focus, so only its focus ring shows the colour.
  expect(ringColour()).not.toBe(usualColour)
  // This end comes from the last move of the start, to 16:30, plus the 30 minutes. The rejected 25
  // has left it alone.
  expect(range.endLocal).toBe('2025-03-10T17:00')

  await end.click()
  await userEvent.keyboard('25{Escape}')
  await expect.element(end).toHaveAttribute('aria-invalid', 'false')
  await expect.element(end).not.toHaveFocus()
  // Escape took the focus away from the field, yet going back with Tab must continue from its
  // place and reach the button just before it.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  await expect.element(page.getByRole('button', { name: /^End date/ })).toHaveFocus()
  await end.click()
  await list.getByRole('option', { name: /^6:00/ }).click()
  expect(range.endLocal).toBe('2025-03-10T18:00')
})

test('an invalid time stays marked while the event is moved here, until a time comes from elsewhere', async () => {
  const range = showEditor()
  await end.click()
  await userEvent.keyboard('25{Enter}')
  await start.click()
  // Moving the start to 16:00 carries the end to 16:30. The field then shows that new time, but
  // the mark stays, because the user's own entry was never corrected.
  await userEvent.keyboard('4{Enter}')
  await expect.element(end).toHaveValue('4:30 PM')
  await expect.element(end).toHaveAttribute('aria-invalid', 'true')
  // Written straight into the range instead of through `onChange`, so the editor receives times
  // that it did not send itself. Only this clears the mark.
  Object.assign(range, { startLocal: '2025-03-10T09:00', endLocal: '2025-03-10T09:30' })
  await expect.element(end).toHaveAttribute('aria-invalid', 'false')
})

test('a day can be chosen by keyboard, and an all-day event remembers its times', async () => {
  const range = showEditor()
  await page.getByRole('button', { name: /^Start date/ }).click()
  await expect
    .element(page.getByRole('button', { name: 'Monday, March 10, 2025', exact: true }))
    .toHaveFocus()
  // From March 10, PageDown goes to April 10 and ArrowLeft to April 9. Both ends move to that day
  // with their clock times.
  await userEvent.keyboard('{PageDown}{ArrowLeft}{Enter}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  expect(range).toMatchObject({ startLocal: '2025-04-09T14:00', endLocal: '2025-04-09T14:30' })

  const allDay = page.getByRole('checkbox', { name: 'All day' })
  await allDay.click()
  expect(range).toEqual({ startLocal: '2025-04-09T00:00', endLocal: '2025-04-09T00:00', allDay: true })
  await expect.element(start).not.toBeInTheDocument()
  // The range now holds nothing but midnights, so 14:00 and 14:30 can only come back from what the
  // editor itself has kept.
  await allDay.click()
  expect(range).toEqual({ startLocal: '2025-04-09T14:00', endLocal: '2025-04-09T14:30', allDay: false })
})

// The monthly rule names no day: the 10 in its summary comes from the start of the range, March
// 10.
test.each<[summary: string, rule: RecurrenceRule | null]>([
  ['Does not repeat', null],
  ['Daily', { frequency: 'daily', interval: 1 }],
  ['Weekly on Monday', { frequency: 'weekly', interval: 1, weekdays: ['MO'] }],
  ['Monthly on day 10', { frequency: 'monthly', interval: 1 }],
  [
    'Every 2 weeks · Monday and Wednesday · 5 times',
    { frequency: 'weekly', interval: 2, weekdays: ['MO', 'WE'], count: 5 },
  ],
  [
    'Every year · on the last Friday · until Mar 31, 2030',
    { frequency: 'yearly', interval: 1, weekdays: ['FR'], index: 'last', until: '2030-03-31' },
  ],
])('the editor summarises the recurrence: %s', async (summary, rule) => {
  showEditor(rule)
  await expect.element(page.getByText(summary, { exact: true })).toBeVisible()
})
