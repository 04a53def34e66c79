import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { eventLayer } from '#tests/support/page/event-layer.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { addDays } from '../days.ts'
import PaneState from '../pane-state.vue'
import { useCalendar } from '../store/use-calendar.ts'
import CalendarAgendaPane from './calendar-agenda-pane.vue'

const TODAY = '2024-05-08'

/** An event that starts at 10:00 this many days from today, and lasts an hour. */
const inDays = (days: number, title: string, fields: Partial<CalendarEvent> = {}): CalendarEvent => {
  // The other fields come last, so a test can replace the times as well. Title and id are the
  // same, which lets a test build an equal event again in order to request it.
  const day = addDays(TODAY, days)
  const hour = { startTime: `${day}T10:00:00Z`, endTime: `${day}T11:00:00Z` }
  return exampleEvent({ id: title, title, accountEmail: 'ada@example.com', ...hour, ...fields })
}
/**
 * Somebody else organises this event and the account's own address is among the guests. That is
 * why a double click expands it instead of editing it, and why its menu offers an answer.
 */
const INVITATION = inDays(1, 'Invitation', {
  organizerEmail: 'ben@example.com',
  attendees: [{ email: 'ada@example.com', optional: false }],
})

beforeEach(async () => {
  // Only `Date` is replaced. Real timers go on running, since polling and drawing need them.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(`${TODAY}T12:00:00Z`) })
  localStorage.clear()
  // A fixed size keeps the number of drawn rows and the scroll positions the same in each run.
  await page.viewport(1100, 700)
  return () => vi.useRealTimers()
})

const openAgenda = async (events: readonly CalendarEvent[]) => {
  // `ends` collects the last day of each request to the server, including those that fail while
  // `isDown` is set.
  const server = { isDown: false, ends: [] as string[] }
  const tracking = recordCalls<[string, object]>()
  openPageBridge({
    tracking: { event: tracking.answer },
    calendar: {
      // The cache answers even while the server is down, so a failed request can still bring new
      // events into the list.
      listEventsCached: ({ end }) => ({ success: true, data: { events: listUntil(end) } }),
      listEvents({ end }) {
        server.ends.push(end.slice(0, 10))
        return server.isDown
          ? { success: false, error: { message: 'offline' } }
          : { success: true, data: { events: listUntil(end) } }
      },
      getEvent: () => ({ success: true, data: null }),
    },
  })
  // The list is read anew for each request, so a test that changes its array in place changes
  // later answers. Both times are ISO texts, which sort by time when compared as strings.
  const listUntil = (end: string) => events.filter(({ startTime }) => startTime < end)
  // The settings are stored before the pane is shown, so that it starts with them. The inner
  // quotation marks belong to the value, which is JSON.
  localStorage.setItem('vedovud.calendar.viewMode', '"agenda"')
  localStorage.setItem('vedovud.calendar.referenceTimezone', '"UTC"')
  // The pane receives this object as its props. Setting `active` to false also hides the
  // surrounding element, as if the user had gone to another screen.
  const shown = shallowReactive({ active: true, createNonce: 0 })
  showComponent(() =>
    h(
      'div',
      { style: { display: shown.active ? 'flex' : 'none', height: '700px' } },
      h(PaneState, () => h(CalendarAgendaPane, shown)),
    ),
  )
  const calendar = useCalendar()
  const reports = (name: string) => tracking.calls.filter(([sent]) => sent === name).map(([, value]) => value)
  return { calendar, server, shown, reports }
}

/**
 * Without the exact match, "Event 2" would also find "Event 28".
 */
const entry = (title: string) => page.getByTitle(title, { exact: true })
const topOf = async (title: string): Promise<number> => (await boxAtRest(() => entry(title).element())).top
const focusedTitle = () => document.activeElement?.getAttribute('title')
/**
 * The caller sets the time of the click, so whether two of them make a double click does not
 * depend on the speed of the machine.
 */
const clickOn = async (title: string, atMs: number): Promise<void> => {
  const { left, top } = await boxAtRest(() => entry(title).element())
  await mouse('press', left + 20, top + 8, { atMs })
  await mouse('release', left + 20, top + 8, { atMs })
}

/** 28 events on each of 180 days. */
const crowded = (): readonly CalendarEvent[] =>
  Array.from({ length: 180 * 28 }, (_, index) => inDays(Math.floor(index / 28), `Event ${index}`))

test('of 5,000 events only those near the visible part are rendered, and the arrow keys reach all of them', async () => {
  const { calendar } = await openAgenda(crowded())
  // Each call adds days until the agenda has reached its limit and the answer is false. The events
  // arrive afterwards, hence the poll for all 180 × 28 = 5040.
  while (calendar.extendAgenda());
  await expect.poll(() => calendar.events.length).toBe(5040)
  const drawn = () => document.querySelectorAll('[data-entry-key]').length
  await expect.element(entry('Event 0')).toBeVisible()
  expect(drawn()).toBeLessThan(60)

  entry('Event 0').element().focus()
  // Forty presses, each to the first event of the next day: 40 × 28 = 1120. That row was not drawn
  // at the start, so the pane has to scroll there and draw it before it can take the focus.
  await userEvent.keyboard('{ArrowRight>40/}')
  expect(focusedTitle()).toBe('Event 1120')
  await expect.element(entry('Event 1120')).toBeInViewport()
  await userEvent.keyboard('{ArrowUp}')
  expect(focusedTitle()).toBe('Event 1119')
  expect(drawn()).toBeLessThan(60)

  document.documentElement.dir = 'rtl'
  // The direction belongs to the document and not to the component, so it has to be reset even
  // when the test fails.
  onTestFinished(() => {
    document.documentElement.dir = ''
  })
  // From right to left, the left arrow leads to the next day. The focus is on 1119, the last event
  // of day 39, so it moves to 1120. The right arrow then goes back to the first event of day 39,
  // which is 39 × 28 = 1092.
  await userEvent.keyboard('{ArrowLeft}')
  expect(focusedTitle()).toBe('Event 1120')
  await userEvent.keyboard('{ArrowRight}')
  expect(focusedTitle()).toBe('Event 1092')
})

test('days without events can be unfolded and folded by keyboard', async () => {
  await openAgenda([inDays(0, 'First'), inDays(9, 'Last')])
  // There are two gaps, one between the events and one after the last. The first of them is meant.
  const unfold = page.getByRole('button', { name: 'Show these days' }).first()
  const fold = page.getByRole('button', { name: 'Hide empty days' })
  await expect.element(entry('First')).toBeVisible()
  unfold.element().focus()
  await userEvent.keyboard('{Enter}')
  // Unfolding replaces the row that held the pressed button. The focus must pass to the button
  // that folds the days again, and later back, or a keyboard user would lose their place.
  await expect.element(fold).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(fold).not.toBeInTheDocument()
  await expect.element(unfold).toHaveFocus()
})

test('a click opens an event, a double click edits or expands it, and the menu answers an invitation', async () => {
  const { reports } = await openAgenda([inDays(1, 'Own'), INVITATION])
  await expect.element(entry('Own')).toBeVisible()
  await clickOn('Own', 1000)
  await expect.poll(eventLayer).toBe('card')
  // 300 ms after the first click on the same event, this counts as a double click. The card of the
  // first click gives way to the editor.
  await clickOn('Own', 1300)
  await expect.poll(eventLayer).toBe('editor')
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('nothing')
  await expect.element(entry('Own')).toHaveFocus()

  await userEvent.keyboard('{Enter}')
  await expect.poll(eventLayer).toBe('card')
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('nothing')
  await clickOn('Invitation', 2000)
  await expect.poll(eventLayer).toBe('card')
  await clickOn('Invitation', 2300)
  await expect.poll(eventLayer).toBe('dialog')
  await userEvent.keyboard('{Escape}')
  // The dialog was expanded from the card, so the first Escape returns there and the second closes
  // the card.
  await expect.poll(eventLayer).toBe('card')
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('nothing')
  const opened = { all_day: false, multi_day: false, status: 'unknown' }
  // Two clicks and one Enter have opened a card. The second click of a double click adds no
  // report.
  expect(reports('calendar_agenda_row_opened')).toMatchObject([
    { ...opened, has_attendees: false },
    { ...opened, has_attendees: false },
    { ...opened, has_attendees: true },
  ])

  await entry('Invitation').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Accept' }).click()
  await expect.poll(eventLayer).toBe('editor')
})

test('reaching the end of the list loads more days, and the user can continue if that fails', async () => {
  const events = Array.from({ length: 30 }, (_, index) => inDays(index, `Event ${index}`))
  const { calendar, server, reports } = await openAgenda([...events, inDays(45, 'Late')])
  await expect.element(entry('Event 0')).toBeVisible()
  // Thirty days that begin with 8 May end with 6 June. The comparison of the whole list also shows
  // that the server was asked just once.
  expect(server.ends).toEqual(['2024-06-06'])

  server.isDown = true
  const list = page.getByRole('list', { name: 'Events by day' }).element().parentElement
  const scrollToEnd = () => list?.scrollTo({ top: list.scrollHeight })
  scrollToEnd()
  const retry = page.getByRole('button', { name: 'Show 30 more days' })
  await expect.element(retry).toBeVisible()
  // The device's cache has more events.
  ;(retry.element() as HTMLButtonElement).click()
  // Ninety days from 8 May end with 5 August. The failure at the previous step does not keep the
  // agenda from going further.
  await expect.poll(() => server.ends.at(-1)).toBe('2024-08-05')
  // "Late" is 45 days away, beyond the first thirty. The focus can move to it although the server
  // is down, because the cache has supplied it.
  await expect.poll(focusedTitle).toBe('Late')
  await expect.element(retry).toBeVisible()
  const before = await topOf('Event 29')
  server.isDown = false
  ;(retry.element() as HTMLButtonElement).click()
  await expect.element(retry).not.toBeInTheDocument()
  await expect.poll(() => calendar.errorMessage).toBeNull()
  // This is a lower bound, as the agenda may load more days by itself when its end comes into
  // view.
  expect(calendar.agendaDaysLoaded).toBeGreaterThanOrEqual(120)
  // Rows added below, and a notice that goes away, must not move what the user is looking at.
  expect(await topOf('Event 29')).toBeCloseTo(before, 0)
  expect(reports('calendar_agenda_scrolled')[0]).toMatchObject({ days_loaded: 60, crossed_today: false })

  const openMonth = page.getByRole('button', { name: 'Go to the month' })
  await expect
    .poll(() => {
      // Each time the end is reached, more days push it further down. The scrolling is therefore
      // repeated until the button that replaces loading appears, at 180 days.
      scrollToEnd()
      return openMonth.elements().length
    })
    .toBe(1)
  expect([calendar.agendaDaysLoaded, calendar.agendaCanExtend]).toEqual([180, false])
  ;(openMonth.element() as HTMLButtonElement).click()
  expect(calendar.viewMode).toBe('month')
})

test('an empty agenda offers more days and a new event', async () => {
  // The event is 70 days away: 30 and 60 days are still empty, and only the second extension, to
  // 90 days, brings it into the list.
  const { calendar, reports } = await openAgenda([inDays(70, 'Late')])
  const nothing = page.getByRole('heading', { name: 'Nothing planned in these 30 days' })
  await expect.element(nothing).toBeVisible()
  expect(reports('calendar_agenda_empty_shown')).toMatchObject([{ days_loaded: 30 }])
  const newEvent = page.getByRole('button', { name: 'New event' })
  await newEvent.click()
  await expect.poll(eventLayer).toBe('editor')
  const title = page.getByRole('textbox', { name: 'Title' })
  await title.fill('Tea')
  // The keyboard reaches this button even below the card.
  newEvent.element().focus()
  await userEvent.keyboard('{Enter}')
  // A second press of the button must not replace the event that is being written.
  await expect.element(title).toHaveValue('Tea')
  await page.getByRole('button', { name: 'Cancel', exact: true }).click()
  const more = page.getByRole('button', { name: 'Show 30 more days' })
  await more.click()
  await expect.poll(() => calendar.agendaDaysLoaded).toBe(60)
  // The agenda is still empty after 60 days, so the button remains and keeps the focus for the
  // next press.
  await expect.element(more).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(entry('Late')).toBeVisible()
  await expect.element(nothing).not.toBeInTheDocument()
  // Days are added at the end only, so the first day stays the same.
  expect(calendar.agendaFirstDay).toBe(TODAY)
})

test('a requested event opens, even far down the list or in another year', async () => {
  const declined = inDays(440, 'Declined', { myResponseStatus: 'declined' })
  const { calendar, shown } = await openAgenda([...crowded(), inDays(400, 'Next year'), declined])
  await expect.element(entry('Event 0')).toBeVisible()
  const open = ({ id: eventId, startTime: startTimeIso }: CalendarEvent) =>
    calendar.requestEventFocus({ eventId, startTimeIso, openDetails: true })
  // Event 800 is on day 28, since 800 / 28 is a little over 28, and so lies near the end of the
  // first thirty days. The other event, 400 days away, is beyond the 180 days to which the list
  // can grow, so the agenda has to move to another range.
  for (const event of [inDays(28, 'Event 800'), inDays(400, 'Next year')]) {
    open(event)
    await expect.element(page.getByRole('dialog', { name: event.title })).toBeVisible()
    await expect.element(entry(event.title)).toBeInViewport()
    await userEvent.keyboard('{Escape}')
    await expect.poll(eventLayer).toBe('nothing')
    await expect.element(entry(event.title)).toHaveFocus()
  }
  // A declined meeting has no row of its own.
  open(declined)
  await expect.element(page.getByRole('dialog', { name: 'Declined' })).toBeVisible()
  await userEvent.keyboard('{Escape}')

  shown.active = false
  open(inDays(28, 'Event 800'))
  shown.active = true
  await expect.element(page.getByRole('dialog', { name: 'Event 800' })).toBeVisible()
})

test('the agenda opens at the current time and keeps its scroll position while events change', async () => {
  const meetings = Array.from({ length: 20 }, (_, index) => inDays(0, `Over ${index}`))
  const next = inDays(0, 'Next', { startTime: `${TODAY}T13:00Z`, endTime: `${TODAY}T14:00Z` })
  // The first 28 events of the crowded list are those of today. They are left out, so that today
  // holds only the 20 events that are over and the next one. With the heading, 21 rows precede the
  // line, enough for the agenda to open at the line instead of at the heading.
  const events = [...meetings, next, ...crowded().slice(28)]
  const { calendar } = await openAgenda(events)
  await expect.element(entry('Next')).toBeInViewport()
  await expect.element(page.getByLabelText('Now: 12:00')).toBeInViewport()

  entry('Next').element().focus()
  const before = await topOf('Next')
  const heightOfList = () => page.getByRole('list', { name: 'Events by day' }).element().clientHeight
  const height = heightOfList()
  calendar.events = [inDays(0, 'New'), ...calendar.events]
  // The new event starts at 10:00 and is placed above "Next". Only once the list has grown is the
  // comparison of positions worth anything; before that, nothing could have moved.
  await expect.poll(heightOfList).toBeGreaterThan(height)
  await expect.element(entry('Next')).toHaveFocus()
  expect(await topOf('Next')).toBeCloseTo(before, 0)

  await userEvent.keyboard('{ArrowRight>5/}')
  // Five days further on, the line is so far out of view that it is no longer drawn, so going to
  // today has to scroll by position and not by element.
  await expect.element(page.getByLabelText('Now: 12:00')).not.toBeInTheDocument()
  calendar.goToAgendaToday()
  await expect.element(page.getByLabelText('Now: 12:00')).toBeInViewport()
})

test('the scroll position stays after the user has answered a notice', async () => {
  const { calendar, server } = await openAgenda(
    Array.from({ length: 29 }, (_, days) => inDays(days, `Event ${days}`)),
  )
  await expect.element(entry('Event 0')).toBeInViewport()
  const scroller = page.getByRole('list', { name: 'Events by day' }).element().parentElement
  scroller?.scrollTo({ top: 500 })
  await expect.element(entry('Event 0')).not.toBeInViewport()
  const answer = async (name: RegExp): Promise<void> => {
    await page.getByRole('button', { name }).click()
    await expect.element(page.getByRole('button', { name })).not.toBeInTheDocument()
    // The pressed button vanishes together with its notice, which would leave the focus nowhere.
    // It has to return to the agenda without scrolling it.
    await expect.poll(() => document.activeElement?.closest('.agenda')).toBeTruthy()
    expect(scroller?.scrollTop).toBe(500)
  }
  calendar.systemTzBannerZone = 'Asia/Tokyo'
  await answer(/^Keep /)
  server.isDown = true
  await calendar.refresh()
  // The server must be back before the button is pressed, or the notice would not go away.
  server.isDown = false
  await answer(/^Try again/)
})

test('back on screen, the agenda shows the same event as before, even if others have gone', async () => {
  const events = Array.from({ length: 60 }, (_, index) => inDays(Math.floor(index / 2), `Event ${index}`))
  const { calendar, shown } = await openAgenda(events)
  await expect.element(entry('Event 0')).toBeInViewport()
  const scroller = page.getByRole('list', { name: 'Events by day' }).element().parentElement
  scroller?.scrollTo({ top: 2000 })
  await expect.element(entry('Event 28')).toBeInViewport()
  const before = await topOf('Event 28')

  shown.active = false
  // A hidden agenda draws no entries, so the position has to be remembered apart from the rows.
  await expect.poll(() => document.querySelector('[data-entry-key]')).toBeNull()
  // The position is read once more after the user has scrolled, and the list may be hidden by then.
  scroller?.dispatchEvent(new Event('scroll'))
  // Every second event is removed from the array that the server reads. Event 28 stays, but 14
  // events above it are gone, so the old scroll offset of 2000 would now show another part of the
  // list. The position must be tied to the event.
  events.splice(0, events.length, ...events.filter((_, index) => index % 2 === 0))
  await calendar.refresh()
  await expect.poll(() => calendar.events.length).toBe(30)
  shown.active = true
  await expect.element(entry('Event 28')).toBeInViewport()
  expect(await topOf('Event 28')).toBeCloseTo(before, 0)
})
