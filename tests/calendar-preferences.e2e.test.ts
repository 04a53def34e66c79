/*
 * Drives the calendar preferences dialog against the local backend and checks a change in three
 * places: the day headings behind the dialog, the dialog's own lists, and the Settings window. A
 * planned failure of the save request shows that a refused change is rolled back and can be made
 * again. The last steps repeat the checks after a reload, so they depend on the choices made in
 * the first half of the test.
 */
import { expect, test } from 'vitest'
import { json } from '#local-backend/answers.ts'
import { startMailScreen } from './support/app/mail-screen.ts'
import { reloadPage } from './support/app/reload-page.ts'

const SAVE = 'PATCH /api/vu-zodar/settings/calendar_notification_settings'

test('a preference shows at once in the calendar and the settings, and stays; one that cannot be saved is undone', async () => {
  const { app } = await startMailScreen({ messagesPerMailbox: 1 })
  const page = () => app.page()
  const openCalendar = () => page().getByRole('button', { name: 'Calendar', exact: true }).click()
  const dayNames = async () => {
    const days = await page().locator('.day-head').allInnerTexts()
    return days.map(day => day.slice(0, 3)).join(' ')
  }
  const dialog = page().getByRole('dialog', { name: 'Calendar preferences' })
  const weekStart = dialog.getByRole('combobox', { name: 'First day of the week' })
  const reminder = dialog.getByRole('combobox', { name: 'Default reminder' })

  await openCalendar()
  await page().getByRole('button', { name: 'Calendar preferences' }).click()
  await weekStart.selectOption('Monday')
  await expect.poll(dayNames).toBe('Mon Tue Wed Thu Fri Sat Sun')
  await dialog.getByRole('switch', { name: 'Hide weekends' }).click()
  await expect.poll(dayNames).toBe('Mon Tue Wed Thu Fri')

  await expect.poll(() => reminder.isEnabled()).toBe(true)
  const before = await reminder.inputValue()
  // The plan covers a single request: the first choice gets the 500 answer, while the same choice
  // below goes through and stays.
  app.backend.faults.plan(SAVE, { answer: json({}, 500) })
  await reminder.selectOption('1 day before')
  await dialog.getByText('The change was not saved').waitFor()
  expect(await reminder.inputValue()).toBe(before)
  await reminder.selectOption('1 day before')
  // The list holds its values in minutes, so one day is 24 × 60 = 1440.
  await expect.poll(() => reminder.inputValue()).toBe('1440')
  await page().keyboard.press('Escape')
  // The Settings window has controls with the same names, so the preferences dialog has to be gone
  // before the shortcut opens it.
  await dialog.waitFor({ state: 'detached' })

  const expectInSettings = async () => {
    await page().keyboard.press('Control+,')
    const settings = page().getByRole('dialog', { name: 'Settings' })
    await settings.getByRole('button', { name: 'Calendar', exact: true }).click()
    const list = settings.getByRole('combobox', { name: 'First day of the week' })
    await expect.poll(() => list.inputValue()).toBe('1')
    const weekends = settings.getByRole('switch', { name: 'Hide weekends' })
    expect(await weekends.getAttribute('aria-checked')).toBe('true')
  }
  await expectInSettings()
  await reloadPage(app)
  await openCalendar()
  await expect.poll(dayNames).toBe('Mon Tue Wed Thu Fri')
  await expectInSettings()
})
