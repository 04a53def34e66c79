/*
 * Mounts the hours editor in a browser page, works it through its fields and buttons, and compares
 * the result with the draft objects that were passed in. Those objects are expected to change in
 * place, so a test needs no event from the component to see an edit. The locators are looked up
 * again at each use, so one of them can stand for fewer elements after a removal.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, reactive } from 'vue'
import { showComponent } from '#tests/support/page/show-component.ts'
import AvailabilityEditor from './availability-editor.vue'

test('the focus stays near hours and days that were removed by keyboard', async () => {
  const hours = () => ({ startTime: '09:00', endTime: '17:00' })
  const drafts = reactive({
    weekly: [{ key: 'monday', labelKey: 'mon' as const, enabled: true, windows: [hours(), hours()] }],
    overrides: [{ date: '2027-03-01', available: false, windows: [hours()] }],
  })
  showComponent(() => h(AvailabilityEditor, drafts))
  // A screen reader says to which day the hours belong.
  const remove = page
    .getByRole('group', { name: 'Monday' })
    .getByRole('button', { name: 'Remove these hours' })
  // Both rows start with equal hours, so the row to remove is picked by position. Once it is gone,
  // the locator matches a single button, which must have taken the focus for the second Enter to
  // work.
  remove.last().element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(remove).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('checkbox', { name: 'Monday' })).toHaveFocus()

  await page.getByRole('button', { name: 'Remove this day' }).click()
  await expect.element(page.getByRole('button', { name: 'Add a day' })).toHaveFocus()
  expect(drafts.overrides).toEqual([])
})

test('hours until midnight end at 23:59', async () => {
  // The plain array is kept for the final check: the reactive wrapper writes through to it.
  const windows = [{ startTime: '18:00', endTime: '22:00' }]
  const drafts = reactive({
    weekly: [{ key: 'monday', labelKey: 'mon' as const, enabled: true, windows }],
    overrides: [],
  })
  showComponent(() => h(AvailabilityEditor, drafts))
  // Read as minute 0, midnight would come before the start at 18:00 and give a negative length.
  // The last minute of the day, 1439, keeps the hours valid.
  await page.getByLabelText('To', { exact: true }).fill('12 am')
  await userEvent.keyboard('{Tab}')
  expect(windows).toEqual([{ startTime: '18:00', endTime: '23:59' }])
})

test('an invalid time stays marked until its hours are removed', async () => {
  const weekly = [
    {
      key: 'monday',
      labelKey: 'mon' as const,
      enabled: true,
      windows: [
        { startTime: '09:00', endTime: '12:00' },
        { startTime: 'soon', endTime: '17:00' },
      ],
    },
  ]
  const drafts = reactive({ weekly, overrides: [] })
  showComponent(() => h(AvailabilityEditor, drafts))
  const start = page.getByLabelText('From', { exact: true })
  // Hour 25 is minute 1500, beyond the day, so the text stays in the field and the draft keeps
  // 09:00.
  await start.first().fill('25:00')
  // The server has sent an unreadable time for the other hours.
  await expect.element(start.last()).toHaveValue('')
  await start.last().fill('2 pm')
  await userEvent.keyboard('{Tab}')
  await expect.element(start.first()).toHaveAttribute('aria-invalid', 'true')
  expect(drafts.weekly[0]?.windows.map(({ startTime }) => startTime)).toEqual(['09:00', '14:00'])
  // The second row now becomes the first. It must keep its own 14:00 and not take over the mark or
  // the text of the removed row.
  await page.getByRole('button', { name: 'Remove these hours' }).first().click()
  await expect.element(start).toHaveValue('2:00 PM')
  await expect.element(start).toHaveAttribute('aria-invalid', 'false')
})

test('a focused time field without typed text does not undo a change made elsewhere', async () => {
  const windows = reactive([{ startTime: '09:00', endTime: '17:00' }])
  const weekly = [{ key: 'monday', labelKey: 'mon' as const, enabled: true, windows }]
  showComponent(() => h(AvailabilityEditor, { weekly, overrides: [] }))
  const start = page.getByRole('combobox', { name: 'From' })
  await start.click()
  // The change arrives while the field has the focus. Leaving the field must not write back the
  // 09:00 it showed before.
  Object.assign(windows[0] ?? {}, { startTime: '11:00' })
  await expect.element(start).toHaveValue('11:00 AM')
  await userEvent.keyboard('{Tab}')
  expect(windows).toEqual([{ startTime: '11:00', endTime: '17:00' }])
})
