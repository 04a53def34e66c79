/*
 * Drives the month view in a real page with real pointer and key events, over a fake calendar that
 * returns the events of each test. The tests cover clicks and double clicks on bands, the number
 * of bands that fit, the list behind a full day, and events requested from elsewhere. `openMonth`
 * mounts the view and hands out refs for its height and its active state, so a test can change
 * both while the view stays mounted.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { eventLayer } from '#tests/support/page/event-layer.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useCalendar } from '../store/use-calendar.ts'
import CalendarMonthPane from './calendar-month-pane.vue'

/** An event on this day of May 2024, from 10:00 to 11:00. */
const onDay = (day: number, title: string, fields: Partial<CalendarEvent> = {}): CalendarEvent => {
  const date = `2024-05-${String(day).padStart(2, '0')}`
  const hour = { startTime: `${date}T10:00:00Z`, endTime: `${date}T11:00:00Z` }
  return exampleEvent({ id: title, title, accountEmail: 'ada@example.com', ...hour, ...fields })
}
const OWN = onDay(7, 'Own')
/**
 * Somebody else organizes this one and the calendar's owner is a guest, so a double click expands
 * it instead of editing it.
 */
const INVITATION = onDay(8, 'Invitation', {
  organizerEmail: 'ben@example.com',
  attendees: [{ email: 'ada@example.com', optional: false }],
})

beforeEach(async () => {
  // Only the date is faked. Timers stay real, because polling and the page's own delays depend on
  // them.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2024-05-08T10:40:00Z') })
  localStorage.clear()
  await page.viewport(1100, 800)
  // Vitest runs a function returned from `beforeEach` as the clean-up after the test.
  return () => vi.useRealTimers()
})

const openMonth = async (...events: readonly CalendarEvent[]) => {
  openPageBridge({
    calendar: {
      // The cache is empty, so the events come from `listEvents` alone.
      listEventsCached: () => ({ success: true, data: { events: [] } }),
      listEvents: () => ({ success: true, data: { events } }),
      getEvent: () => ({ success: true, data: null }),
    },
  })
  const height = ref(700)
  const active = ref(true)
  const style = () => `display: flex; height: ${height.value}px`
  // The fixed height of the wrapper stands for the window's height and decides how many bands fit
  // in a day.
  showComponent(() => h('div', { style: style() }, h(CalendarMonthPane, { active: active.value })))
  const calendar = useCalendar()
  calendar.setReferenceTz('UTC')
  calendar.setViewMode('month')
  // Loading is asynchronous. Without this wait a test could look for bands before the events
  // arrive.
  await expect.poll(() => calendar.events.length).toBe(events.length)
  return { calendar, height, active }
}

const band = (title: string) => page.getByTitle(title, { exact: true })
/**
 * The time of the click is passed along, so the gap between two clicks does not depend on how fast
 * the test runs. The offsets keep the pointer inside the band's top left corner.
 */
const clickAt = async ({ left, top }: DOMRectReadOnly, atMs: number): Promise<void> => {
  await mouse('press', left + 20, top + 8, { atMs })
  await mouse('release', left + 20, top + 8, { atMs })
}
const clickOn = async (title: string, atMs: number) =>
  clickAt(await boxAtRest(() => band(title).element()), atMs)

test('a click opens an event, a double click edits or expands it, and a later second click closes it', async () => {
  await openMonth(OWN, INVITATION)
  await expect.element(band('Own')).toHaveAccessibleDescription('May 7')
  await clickOn('Own', 1000)
  await expect.poll(eventLayer).toBe('card')
  // 300 ms after the first click, this still counts as a double click.
  await clickOn('Own', 1300)
  await expect.poll(eventLayer).toBe('editor')
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('nothing')
  // Closing the editor gives the focus back to the band it was opened from.
  await expect.element(band('Own')).toHaveFocus()

  await clickOn('Invitation', 2000)
  await expect.poll(eventLayer).toBe('card')
  // 500 ms is too late for a double click, so this one closes the card.
  await clickOn('Invitation', 2500)
  await expect.poll(eventLayer).toBe('nothing')
  await clickOn('Invitation', 3000)
  await expect.poll(eventLayer).toBe('card')
  await clickOn('Invitation', 3300)
  await expect.poll(eventLayer).toBe('dialog')
})

test('at any window height, each day shows or counts all its events', async () => {
  // One whole row of the month, from Sunday to Saturday.
  const days = [5, 6, 7, 8, 9, 10, 11]
  // 300 events over 7 days give the first six days 43 each and the last one 42.
  const events = Array.from({ length: 300 }, (_, index) => onDay(5 + (index % 7), `Event ${index}`))
  const { calendar, height } = await openMonth(...events)
  const shown = (): readonly string[] =>
    days.map(day => {
      const { left, right, top, bottom } =
        page
          .getByRole('button', { name: `Show the week of May ${day}`, exact: true })
          .element()
          .closest('.cell')
          ?.getBoundingClientRect() ?? new DOMRect()
      // Counts only elements that lie fully inside the cell, so a band that is cut off or spills
      // over fails the comparison.
      const inCell = (selector: string) =>
        [...document.querySelectorAll(selector)].filter(element => {
          const place = element.getBoundingClientRect()
          return place.left >= left && place.right <= right && place.top >= top && place.bottom <= bottom
        })
      // `parseInt` reads the number at the start of a label such as "+40 more" and ignores the
      // rest.
      const more = inCell('.more').map(({ textContent }) => Number.parseInt(textContent ?? '', 10))
      return `${inCell('[data-event-key]').length} + ${more}`
    })
  // With 3 lanes, a day of 43 events should read "3 + 40", and the day of 42 should read "3 + 39".
  const expected = (lanes: number) =>
    days.map((_, index) => `${lanes} + ${events.filter((_, of) => of % 7 === index).length - lanes}`)
  for (const [pixels, lanes] of [
    [300, 1],
    [700, 3],
    [2000, 8],
  ] as const) {
    height.value = pixels
    await expect.poll(shown).toEqual(expected(lanes))
  }
  // A notice above the month takes up some of the height.
  calendar.systemTzBannerZone = 'Asia/Tokyo'
  height.value = 700
  // The notice costs one lane: the same 700 pixels held three before.
  await expect.poll(shown).toEqual(expected(2))
})

test('every event in the list of a full day can be opened, also by keyboard', async () => {
  // With the two longer events below, 32 events touch May 31. Three are shown, which leaves the 29
  // in the label.
  const events = Array.from({ length: 30 }, (_, index) => onDay(31, `Event ${index}`))
  const { active, calendar } = await openMonth(
    ...events,
    onDay(31, 'Fair', { allDay: true, startTime: '2024-05-30', endTime: '2024-06-01' }),
    onDay(30, 'Night train', { startTime: '2024-05-30T22:00:00Z', endTime: '2024-05-31T06:30:00Z' }),
  )
  const more = page.getByRole('button', { name: '+29 more' })
  await expect.element(more).toHaveAccessibleDescription('May 31')
  more.element().focus()
  await userEvent.keyboard('{Enter}')
  const list = page.getByRole('dialog', { name: 'May 31' })
  // The list names all events of the day, including the three that are visible in the month.
  expect(list.getByRole('button').elements()).toHaveLength(32)
  const { left, right, top, bottom } = await boxAtRest(() => list.element())
  // The smallest gap to an edge is not negative, so the list sticks out on no side of the 1100 by
  // 700 pane.
  expect(Math.min(left, top, 1100 - right, 700 - bottom)).toBeGreaterThanOrEqual(0)
  await expect.element(list.getByRole('button', { name: 'all day Fair' })).toHaveFocus()
  await expect.element(list.getByRole('button', { name: 'until 6:30 Night train' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(more).toHaveFocus()

  // The focus starts on the first entry, so two Tabs reach the third one, Event 0.
  await userEvent.keyboard('{Enter}{Tab}{Tab}{Enter}')
  await expect.poll(eventLayer).toBe('card')
  await expect.element(page.getByRole('dialog', { name: 'Event 0' })).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('nothing')
  // The list is gone by then, so the focus returns to the button that opened it.
  await expect.element(more).toHaveFocus()

  await more.click()
  await expect.element(list).toBeVisible()
  // A notice can open the mail.
  active.value = false
  // The list must not stay on screen once the month is no longer active.
  await expect.element(list).not.toBeInTheDocument()
  active.value = true

  await more.click()
  await expect.element(list).toBeVisible()
  // A notice can also open another event.
  calendar.requestEventFocus({ eventId: 'Night train', startTimeIso: '2024-05-30T22:00:00Z' })
  await expect.element(list).not.toBeInTheDocument()

  await more.click()
  const last = list.getByRole('button', { name: '10:00 Event 29' })
  await expect.element(last).toBeInTheDocument()
  last.element().scrollIntoView()
  // The place is measured once and used for both clicks, so the second one lands on the same spot
  // even though the card is open by then.
  const place = await boxAtRest(() => last.element())
  await clickAt(place, 1000)
  await expect.poll(eventLayer).toBe('card')
  await clickAt(place, 1300)
  await expect.poll(eventLayer).toBe('editor')
})

test('a requested event opens even if the month has no room for it', async () => {
  // Only a few of the 30 events get a band, so Event 29 has to open at its day instead.
  const events = Array.from({ length: 30 }, (_, index) => onDay(31, `Event ${index}`))
  const { calendar } = await openMonth(...events, onDay(2, 'Early'))
  const open = ({ id: eventId, startTime: startTimeIso }: CalendarEvent) =>
    calendar.requestEventFocus({ eventId, startTimeIso, openDetails: true })
  open(onDay(31, 'Event 29'))
  const details = page.getByRole('dialog', { name: 'Event 29' })
  await expect.element(details).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('nothing')
  const early = page.getByRole('dialog', { name: 'Early' })
  open(onDay(2, 'Early'))
  await expect.element(early).toBeVisible()

  // It must not open over another event that is being edited.
  await early.getByRole('button', { name: 'Edit', exact: true }).click()
  await expect.poll(eventLayer).toBe('editor')
  // The request waits while the editor is open and is served once Escape has closed it.
  open(onDay(31, 'Event 29'))
  await userEvent.keyboard('{Escape}')
  await expect.element(details).toBeVisible()
})

test('a click on a day opens its week', async () => {
  const { calendar } = await openMonth()
  await expect
    .element(page.getByRole('button', { name: 'Show the week of May 8' }))
    .toHaveAttribute('aria-current', 'date')
  // The grid of May also holds the first days of June, and a click there moves on to the week of
  // that day.
  await page.getByRole('button', { name: 'Show the week of June 2' }).click()
  expect([calendar.viewMode, calendar.rangeFirstDay]).toEqual(['week', '2024-06-02'])
})
