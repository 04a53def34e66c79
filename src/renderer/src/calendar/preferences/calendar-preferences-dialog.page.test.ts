/*
 * Mounts the preferences dialog in a browser page, with a bridge whose handlers return prepared
 * answers or promises that the test settles itself. That lets a test hold a load or a save open
 * and look at the dialog in between. Values in localStorage are set or cleared before the dialog
 * is mounted, so that it starts from a known state. The expectations read the page first, and then
 * the recorded calls, the toasts or the storage.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, ref } from 'vue'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { CalendarNotificationSettings } from '#shared/types/calendar-accounts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendar } from '../store/use-calendar.ts'
import CalendarPreferencesDialog from './calendar-preferences-dialog.vue'

const list = (name: string) => page.getByRole('combobox', { name })
/**
 * Reads the options once, without waiting. A caller that expects the list to change has to poll,
 * as the working day test does after it chooses a new start.
 */
const optionsOf = (name: string) =>
  list(name)
    .getByRole('option')
    .elements()
    .map(({ textContent }) => textContent)

test('reminders are locked until they are loaded, and loading can be repeated after a failure', async () => {
  localStorage.clear()
  // Holds one resolver for each load, so the test can fail loads[0] and let loads[1] succeed at
  // moments of its own choosing.
  const loads: PromiseWithResolvers<IpcResult<CalendarNotificationSettings>>[] = []
  const saved: unknown[] = []
  openPageBridge({
    userCenter: { getInfo: () => ({ calendarP1Enabled: true }) as UserCenterInfo },
    calendar: {
      getNotificationSettings: () => {
        const load = Promise.withResolvers<IpcResult<CalendarNotificationSettings>>()
        loads.push(load)
        return load.promise
      },
      updateNotificationSettings: change => {
        saved.push(change)
        // Each answer starts from these fixed values, not from earlier saves. The last change, {
        // enabled: true }, therefore returns null as the default reminder, which matches the
        // choice made just before it.
        return { success: true, data: { defaultReminderMinutes: null, enabled: false, ...change } }
      },
    },
  })
  showComponent(CalendarPreferencesDialog)
  const news = page.getByRole('status')
  const reminders = page.getByRole('switch', { name: 'Remind me of events' })
  await expect.element(news).toHaveTextContent('One moment…')
  await expect.element(list('Default reminder')).toBeDisabled()
  loads[0]?.resolve({ success: false, error: { message: 'offline' } })
  await page.getByRole('button', { name: 'Try again' }).click()
  // The second load has no answer yet, so the switch must still be locked after the click.
  await expect.element(reminders).toHaveAttribute('aria-disabled', 'true')
  // loads[1] must exist before it is resolved: the optional call below would otherwise do nothing,
  // and the settings would never arrive.
  await expect.poll(() => loads).toHaveLength(2)
  loads[1]?.resolve({ success: true, data: { defaultReminderMinutes: 15, enabled: false } })
  await expect.element(page.getByText('Reminders for events are switched off.')).toBeVisible()

  await expect.element(list('Default reminder')).toHaveDisplayValue('15 minutes before')
  // These two choices must be saved as 0 and null. Code that only tests whether the value is
  // truthy would confuse them.
  for (const choice of ['When it starts', 'No reminder']) {
    await userEvent.selectOptions(list('Default reminder'), choice)
    await expect.element(list('Default reminder')).toHaveDisplayValue(choice)
  }
  await reminders.click()
  await expect.element(reminders).toBeChecked()
  expect(saved).toEqual([{ defaultReminderMinutes: 0 }, { defaultReminderMinutes: null }, { enabled: true }])
})

test('a failure to save the default reminder is reported even after the dialog was closed', async () => {
  // Stays pending until the dialog has gone, so that the failure arrives too late to be displayed
  // in it.
  const late = Promise.withResolvers<IpcResult<CalendarNotificationSettings>>()
  openPageBridge({
    userCenter: { getInfo: () => ({ calendarP1Enabled: true }) as UserCenterInfo },
    calendar: {
      getNotificationSettings: () => ({ success: true, data: { defaultReminderMinutes: 15, enabled: true } }),
      updateNotificationSettings: () => late.promise,
    },
  })
  const isOpen = ref(true)
  // When isOpen turns false, Vue unmounts the dialog and disposes its scope, which is what ends
  // the notification settings while their request is still running.
  showComponent(() => isOpen.value && h(CalendarPreferencesDialog))
  await expect.element(list('Default reminder')).toHaveDisplayValue('15 minutes before')
  await userEvent.selectOptions(list('Default reminder'), 'When it starts')
  // The locked list shows that the save has begun. Without this wait, the dialog could be closed
  // before there is a request whose failure can be reported.
  await expect.element(list('Default reminder')).toBeDisabled()
  isOpen.value = false
  await expect.element(list('Default reminder')).not.toBeInTheDocument()
  late.resolve({ success: false, error: { message: 'offline' } })
  const notice = { tone: 'error', text: 'The change was not saved. Try again.' }
  // The toast is added only after the code that awaits the answer has resumed, so the list is
  // polled.
  await expect.poll(() => useAppToast().toasts.value).toMatchObject([notice])
})

test('the working day cannot end before it starts', async () => {
  localStorage.setItem('vedovud.calendar.workHours', '{"start":9,"end":17}')
  openPageBridge({})
  showComponent(CalendarPreferencesDialog)
  await expect.element(list('Start of work')).toHaveDisplayValue('9 AM')
  const [starts, ends] = ['Start of work', 'End of work'].map(optionsOf)
  // The last start is one hour before the stored end of 17, so the hours 0 to 16 make 17 options.
  expect([starts?.length, starts?.at(0), starts?.at(-1)]).toEqual([17, '12 AM', '4 PM'])
  // The first end is one hour after the stored start of 9. The hours 10 to 24 make 15 options, and
  // the last, midnight, reads '12 AM' like hour 0.
  expect([ends?.length, ends?.at(0), ends?.at(-1)]).toEqual([15, '10 AM', '12 AM'])
  // A start at 16 moves the earliest end to 17, which is '5 PM'.
  await userEvent.selectOptions(list('Start of work'), '4 PM')
  await expect.poll(() => optionsOf('End of work').at(0)).toBe('5 PM')
  // The newer features are off in this test.
  expect(list('Default reminder').elements()).toEqual([])
})

test('"split by person" allows five people: a sixth one in preview locks it, a sixth saved one switches it off', async () => {
  localStorage.clear()
  localStorage.setItem('vedovud.calendar.collabOverride', '1')
  const usage = recordCalls<[name: string, properties: object]>()
  openPageBridge({ tracking: { event: usage.answer } })
  showComponent(CalendarPreferencesDialog)
  const calendar = useCalendar()
  const sideBySide = page.getByRole('switch', { name: 'Show colleagues side by side' })
  const limit = page.getByText('At most 5 people fit side by side, you included.')
  // Four colleagues and the user make five, the largest number that still allows the switch.
  for (const name of ['ben', 'cleo', 'dan', 'eva']) calendar.addColleague(`${name}@example.com`)
  await sideBySide.click()
  await expect.element(sideBySide).toBeChecked()

  // A preview makes six people. It only suspends the switch: once the preview is discarded, the
  // switch is on again without another click.
  calendar.previewColleague('finn@example.com')
  await expect.element(limit).toBeVisible()
  await expect.element(sideBySide).toHaveAttribute('aria-disabled', 'true')
  await expect.element(sideBySide).not.toBeChecked()
  calendar.discardColleaguePreviews()
  await expect.element(sideBySide).toBeChecked()

  // Saving the sixth person turns the setting itself off. Hiding that person below brings the
  // number back to five and removes the note, but the switch stays off and the storage holds '0'.
  calendar.addColleague('finn@example.com')
  await expect.element(limit).toBeVisible()
  calendar.toggleColleague('finn@example.com')
  await expect.element(limit).not.toBeInTheDocument()
  await expect.element(sideBySide).not.toBeChecked()
  expect(localStorage.getItem('vedovud.calendar.splitByPerson')).toBe('0')
  // Only the click and the automatic switching off are tracked. The preview that suspended the
  // switch must not add an entry.
  expect(usage.calls.filter(([name]) => name.startsWith('cal_split'))).toEqual([
    ['cal_split_by_person_toggled', { enabled: true, source: 'settings', view: 'week' }],
    ['cal_split_by_person_toggled', { enabled: false, source: 'auto_cap', view: 'week' }],
  ])
})

test('reminders that could not be loaded without a network appear once the servers answer', async () => {
  // The handler reads this variable at each call, so a later assignment changes what the next load
  // receives.
  let answer: IpcResult<CalendarNotificationSettings> = { success: false, error: { message: 'offline' } }
  const { push } = openPageBridge({
    userCenter: { getInfo: () => ({ calendarP1Enabled: true }) as UserCenterInfo },
    calendar: { getNotificationSettings: () => answer },
  })
  showComponent(CalendarPreferencesDialog)
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  // By default, Vue runs a watcher once for all changes of a tick. Without this pause, 'offline'
  // and 'online' could merge, and a watcher would miss the state in between.
  await nextTick()
  // Has to be replaced before 'online' is pushed, because that push alone triggers the new load.
  // The test never clicks 'Try again'.
  answer = { success: true, data: { defaultReminderMinutes: 15, enabled: true } }
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(list('Default reminder')).toBeEnabled()
})
