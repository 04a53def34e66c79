/*
 * Mounts the reminder row in a browser page and checks what its select and status text show as the
 * server answers, refuses or answers late. The fake bridge reads one mutable server object at
 * every call, so a test steers later requests by changing that object's fields between two steps.
 * The row's own requests then run through the reminder composable, which shows a new reminder
 * after reading it back. Most expectations retry until they hold, so the order of the steps
 * matters more than their timing.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import type { CalendarEvent, EventReminder, UpdateEventParams } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import EventReminderRow from './event-reminder-row.vue'

const FAILURE = { success: false, error: { message: 'HTTP 500' } } as const
const minutes = (minutesBefore: 5 | 15 | 30): EventReminder => ({ mode: 'custom', minutesBefore })

/** Shows the row with a server that keeps reminders by event id. */
const showRow = (fields: Partial<CalendarEvent> = {}, refusesSettings = false) => {
  // A live object rather than fixed answers: the handlers below look up its fields when they are
  // called, so a change made in the middle of a test applies from the next request on.
  const server = {
    reminders: { event: minutes(5), other: minutes(30) } as Record<string, EventReminder | undefined>,
    writes: [] as UpdateEventParams[],
    refusesWrites: false,
    refusesSettings,
    // Runs before the reminder is looked up. A test can return an open promise here to hold back
    // the answer for one event id.
    beforeRead: async (_id: string) => {},
  }
  const bridge = openPageBridge({
    calendar: {
      getNotificationSettings: () =>
        server.refusesSettings
          ? FAILURE
          : { success: true, data: { defaultReminderMinutes: 30, enabled: true } },
      getEvent: async ({ eventId: id }) => {
        await server.beforeRead(id)
        // The id and the reminder come last, so they win over `fields`: the server's reminder can
        // differ from the one in the event the row was given.
        return { success: true, data: { ...exampleEvent({ ...fields, id }), reminder: server.reminders[id] } }
      },
      updateEvent: async change => {
        // Recorded before the refusal, so `writes` counts refused changes too.
        server.writes.push(change)
        if (server.refusesWrites) return FAILURE
        // Stores the change only where a reminder exists already. If a test has set it to
        // undefined, the write still succeeds, but reading the event back finds no reminder.
        server.reminders[change.eventId] &&= change.reminder
        return { success: true, data: { eventId: change.eventId, htmlLink: '' } }
      },
    },
  })
  const event = exampleEvent({ reminder: minutes(5), ...fields })
  // Shallow, so the row is rendered again when a test replaces `event` as a whole, not when it
  // changes a field inside the event.
  const shown = shallowReactive({ event, editable: true, readOnly: false })
  showComponent(() => h(EventReminderRow, shown))
  return { server, shown, bridge }
}
const select = page.getByRole('combobox', { name: 'Reminder' })
const row = page.getByText(/^Reminder/)
const news = page.getByRole('status')

test('a reminder that could not be loaded without a network appears once the servers answer', async () => {
  const { server, bridge } = showRow({}, true)
  await expect.element(news).toHaveTextContent('The reminders could not be loaded. Try again')
  bridge.push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  // Vue batches watcher runs, so a watcher of the network state would see no change if offline and
  // online came within one tick.
  await nextTick()
  // Must come before the online message, because that message starts the new load.
  server.refusesSettings = false
  bridge.push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(select).toBeEnabled()
  await expect.element(news).toBeEmptyDOMElement()
})

test('a new reminder shows once the server has returned it, and after a failure the old one stays', async () => {
  const { server } = showRow()
  await expect.element(select).toBeEnabled()
  await expect.element(select).toHaveValue('5')
  await expect
    .element(select.getByRole('option').first())
    .toHaveTextContent('Default reminder (30 minutes before)')
  await userEvent.selectOptions(select, '15 minutes before')
  await expect.element(select).toHaveValue('15')
  expect(server.writes).toEqual([{ eventId: 'event', platform: 'google', reminder: minutes(15) }])

  // `save` ignores a choice while another request runs, so the next selection has to wait for the
  // end of this one.
  await expect.element(select).toBeEnabled()
  server.refusesWrites = true
  await userEvent.selectOptions(select, 'No reminder')
  await expect.element(news).toHaveTextContent('The change was not saved. Try again.')
  // After the refusal the event is read again, and the server still has 15 minutes.
  await expect.element(select).toHaveValue('15')

  server.refusesWrites = false
  // Now the write succeeds, but the server keeps no reminder for the event. The read-back comes
  // without one, which counts as a failed save and leaves 15 on screen.
  server.reminders.event = undefined
  await userEvent.selectOptions(select, 'No reminder')
  // The same message may still be on screen from the refusal before. The third write (15 minutes,
  // the refused one, this one) shows that the new attempt has begun.
  await expect.poll(() => server.writes.length).toBe(3)
  await expect.element(news).toHaveTextContent('The change was not saved. Try again.')
  await expect.element(select).toHaveValue('15')
})

test('a reminder that could not be loaded can be loaded again with a click', async () => {
  const { server } = showRow({}, true)
  await expect.element(news).toHaveTextContent('The reminders could not be loaded. Try again')
  await expect.element(select).toBeDisabled()
  server.refusesSettings = false
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(select).toBeEnabled()
  await expect.element(news).toBeEmptyDOMElement()
})

test('a late answer for the previous event is not shown for the next one', async () => {
  const { server, shown } = showRow()
  await expect.element(select).toBeEnabled()
  const late = Promise.withResolvers<void>()
  // Holds back reads of the first event only. The change to 15 minutes is written, but its
  // read-back stays open while the row moves on to the other event.
  server.beforeRead = id => (id === 'event' ? late.promise : Promise.resolve())
  await userEvent.selectOptions(select, '15 minutes before')
  shown.event = exampleEvent({ id: 'other', reminder: minutes(30) })
  await expect.element(select).toBeEnabled()
  late.resolve()
  // Answers arrive in microtasks: by now the answer has arrived and would be rendered.
  await new Promise(resolve => setTimeout(resolve))
  // The late read-back carries 15 minutes, so 30 shows that it was dropped.
  await expect.element(select).toHaveValue('30')
  await expect.element(news).toBeEmptyDOMElement()
})

test('a reminder that cannot be changed says so without an error', async () => {
  const { shown } = showRow({ allDay: true, reminder: undefined })
  await expect.element(news).toHaveTextContent('All-day events have no reminder.')
  await expect.element(select).toBeDisabled()
  // The server has no reminder under this id, so the 15 minutes can come only from the event
  // itself. The failed load must not show as an error in a read-only row.
  shown.event = exampleEvent({ id: 'unknown', reminder: minutes(15), readOnly: true })
  shown.readOnly = true
  await expect.element(page.getByText('15 minutes before')).toBeVisible()
  await expect.element(select).not.toBeInTheDocument()
  await expect.element(news).toBeEmptyDOMElement()
  await expect.element(row).toBeVisible()
})
