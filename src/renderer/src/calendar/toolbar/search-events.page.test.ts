/*
 * Runs the event search panel in a real browser page against two fake sources: the device, which
 * answers at once, and a server whose answer each test controls. The helper that opens the panel
 * prepares storage, bridge and calendars, and returns the handles with which a test changes them
 * afterwards. The tests type a query, let the server answer, fail or stay silent, and look at the
 * list, the messages and the shared calendar store. Changes to the store and pushed network states
 * must reach the open panel without any new typing.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, ref } from 'vue'
import { provideScreenShown } from '#renderer/core/shell-host.ts'
import type { CalendarAccount, CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent, CalendarReadIssue, CalendarSearchResult } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendar } from '../store/use-calendar.ts'
import SearchEvents from './search-events.vue'

const ACCOUNT = 'ics-feed'
const calendarNamed = (id: string): CalendarEntry => ({
  id,
  accountId: ACCOUNT,
  name: id,
  isPrimary: true,
  isOwner: true,
  platform: 'ics',
  canInvite: false,
  canReply: false,
})

const event = (id: string, title: string, startTime: string) =>
  exampleEvent({ id, title, startTime, accountId: ACCOUNT, calendarId: 'Tides', source: 'ics' })

const SPRING_TIDE = event('spring', 'Spring tide', '2024-05-06T10:00:00Z')
/**
 * An all-day event has plain dates, and its end is the day after its last one: this one covers
 * only May 13.
 */
const NEAP_TIDE = { ...event('neap', 'Neap tide', '2024-05-13'), allDay: true, endTime: '2024-05-14' }

/**
 * A failed read is still a successful answer. Only the coverage tells the panel that events may be
 * missing, and it is complete exactly when no issue is passed.
 */
const answerWith = (events: readonly CalendarEvent[], ...issues: readonly CalendarReadIssue[]) => ({
  success: true as const,
  data: {
    events,
    totalCount: events.length,
    range: { start: '', end: '', timezone: 'UTC' },
    readCoverage: { complete: issues.length === 0, issues },
  },
})
const UNREACHABLE = answerWith([], { provider: 'cloud', reason: 'provider_read_failed' })

const openSearch = async () => {
  // Storage outlives a test within the same page, so it is emptied before the settings below are
  // written.
  localStorage.clear()
  localStorage.setItem('vedovud-calendar-p1-e2e', 'true')
  // The value is stored as JSON, hence the inner quotes. The zone matters for all-day events,
  // whose start becomes midnight in New York.
  localStorage.setItem('vedovud.calendar.referenceTimezone', '"America/New_York"')
  // The promise stays open until a test resolves it, so the state in which only the device has
  // answered can be observed for as long as needed. A test that never resolves it sees device
  // results alone.
  const server = { ...Promise.withResolvers<IpcResult<CalendarSearchResult>>(), isOffline: false }
  const device = { events: [SPRING_TIDE] }
  const { push } = openPageBridge({
    calendar: {
      // The events are read from the record at each call, so a test can replace them and the next
      // search finds the new ones. The offline flag below works in the same way.
      searchEventsLocal: () => ({ success: true, data: { ...device, savedRange: null } }),
      searchEvents: () => (server.isOffline ? UNREACHABLE : server.promise),
    },
  })
  const isScreenShown = ref(true)
  showComponent({
    setup() {
      provideScreenShown(() => isScreenShown.value)
      return () => h(SearchEvents, { eventsInView: true })
    },
  })
  const calendar = useCalendar()
  // Two calendars are needed, because the panel does not let the last one be excluded.
  calendar.providerCalendars = ['Tides', 'Moon'].map(calendarNamed)
  const button = page.getByRole('button', { name: 'Search events' })
  await button.click()
  const query = page.getByRole('searchbox', { name: 'Search for' })
  return { calendar, device, server, button, query, isScreenShown, push }
}

const results = () => page.getByRole('listitem').getByRole('button')

test('a search can be used by keyboard, leads to an event, and is unchanged when it opens again', async () => {
  const { calendar, server, button, query, isScreenShown } = await openSearch()
  await expect.element(query).toHaveFocus()
  // The text goes to whatever has the focus, without a click into the box, so this also depends on
  // the panel having focused it.
  await userEvent.keyboard('tide')
  await expect.element(page.getByText(/From this device. Your calendars are still/)).toBeVisible()
  await expect.element(results()).toMatchTextContent(/Spring tide/)
  server.resolve(answerWith([NEAP_TIDE], { provider: 'sources', reason: 'provider_read_failed' }))
  // Only subscriptions are searched here, so all results come from the device while the server cannot read them.
  await expect.element(page.getByText('2 events')).toBeVisible()
  // Results are in order of time: the device's event of May 6 comes first, the server's of May 13
  // second.
  await expect.element(results().nth(1)).toMatchTextContent(/May 13, 2024 · all day/)

  // A notice opens the mail, and the user returns.
  isScreenShown.value = false
  // Hiding the screen takes the panel out of the page. Showing it again must bring back the focus,
  // the query and the results without a new click on the button.
  await expect.element(query).not.toBeInTheDocument()
  isScreenShown.value = true
  await expect.element(query).toHaveFocus()
  await expect.element(results().nth(1)).toBeVisible()

  results().nth(1).element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // The all-day event starts at midnight of May 13 in New York, which is 04:00 UTC in summer time.
  expect(calendar.focusRequest).toMatchObject({
    eventId: 'neap',
    startTimeIso: '2024-05-13T04:00:00.000Z',
    calendarId: 'Tides',
    openDetails: true,
  })

  await button.click()
  await expect.element(query).toHaveValue('tide')
  // The result that was opened last stays marked when the panel opens again.
  await expect.element(results().nth(1)).toHaveAttribute('aria-current', 'true')
  await expect.element(results().nth(0)).not.toHaveAttribute('aria-current')
  await userEvent.keyboard('{Escape}')
  await expect.element(button).toHaveFocus()

  await button.click()
  await expect.element(query).toBeVisible()
  // A request to show an event that comes from elsewhere also closes the panel, which would
  // otherwise cover the calendar.
  calendar.requestEventFocus({ eventId: 'of a notice', startTimeIso: '' })
  await expect.element(query).not.toBeInTheDocument()
})

test('an event that is deleted while the search is open disappears from the results', async () => {
  const { calendar, device, query } = await openSearch()
  await query.fill('tide')
  await expect.element(results()).toMatchTextContent(/Spring tide/)
  device.events = []
  // The counter tells the panel to search again. The device's events are replaced before it, or
  // the new search could still find the deleted one.
  calendar.eventChanges++
  await expect.element(results()).not.toBeInTheDocument()
})

test('the panel says why nothing can be searched, and the last calendar cannot be excluded', async () => {
  const { calendar, query } = await openSearch()
  const submit = page.getByRole('button', { name: 'Search', exact: true })
  await expect.element(submit).toBeDisabled()
  // An empty query disables the button but is not reported as an error.
  expect(page.getByRole('alert').elements()).toEqual([])
  await query.fill('tide')
  await expect.element(submit).toBeEnabled()
  await page.getByRole('button', { name: /^From/ }).click()
  await expect.element(page.getByRole('dialog', { name: 'From' })).toBeVisible()
  // The page keys move the start back far enough for the range to exceed 366 days. The text is
  // still there, so it is the range that disables the button.
  await userEvent.keyboard(`${'{PageUp}'.repeat(24)}{Enter}`)
  await expect.element(page.getByRole('alert')).toMatchTextContent(/at most 366 days/)
  await expect.element(submit).toBeDisabled()

  await page.getByText(/2 calendars/).click()
  await page.getByRole('checkbox', { name: /Tides/ }).click()
  await expect.element(page.getByRole('checkbox', { name: /Moon/ })).toBeDisabled()
  calendar.providerCalendars = []
  // The range is still too long at this point, yet the single alert now speaks of the calendars:
  // that problem is reported first.
  await expect.element(page.getByRole('alert')).toMatchTextContent(/Show at least one calendar/)
})

test('a result names its calendar even if the provider cannot list it', async () => {
  const { calendar, query } = await openSearch()
  // The only listed calendar belongs to another account, so the name of the result's calendar has
  // to come from the accounts below.
  calendar.providerCalendars = [{ ...calendarNamed('Moon'), accountId: 'ics-other' }]
  calendar.calendarAccounts = [
    { id: ACCOUNT, calendars: [calendarNamed('Tides')] } as unknown as CalendarAccount,
  ]
  await query.fill('tide')
  // The event's title holds "tide" but not "Tides", so a match proves that the calendar is named.
  await expect.element(results()).toMatchTextContent(/Tides/)
})

test('results that only the server knows appear once it answers again', async () => {
  const { server, query, push } = await openSearch()
  // Set before typing, because the fake server looks at the flag when it is called.
  server.isOffline = true
  await query.fill('tide')
  await expect.element(page.getByText(/Your calendars can't be reached/)).toBeVisible()
  server.isOffline = false
  server.resolve(answerWith([NEAP_TIDE]))
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  // Without this pause, both states could arrive in one update, and a watcher would see no change
  // from online to online.
  await nextTick()
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(results()).toMatchTextContent(/Neap tide/)
})
