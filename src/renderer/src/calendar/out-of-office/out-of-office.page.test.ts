/*
 * Shows the real calendar pane in a browser, with a bridge that stands in for the main process.
 * Events are returned at once, but each request for declined meetings waits until the test answers
 * it, so answers can fail or arrive in the wrong order. The tests then look at the chips, the band
 * and the details as a user would find them. Each test starts with openWeek, which has to finish
 * before events are replaced.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h } from 'vue'
import type { CalendarEvent, DeclinedMeeting } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import CalendarPane from '../grid/calendar-pane.vue'
import { useCalendar } from '../store/use-calendar.ts'

/**
 * The block lasts six hours, from 10:00 to 16:00 UTC. A test makes a new version of it by passing
 * another etag.
 */
const away = (id: string, fields: Partial<CalendarEvent> = {}): CalendarEvent =>
  exampleEvent({
    id,
    title: `Away ${id}`,
    etag: 'one',
    eventType: 'out_of_office',
    startTime: '2024-05-08T10:00:00Z',
    endTime: '2024-05-08T16:00:00Z',
    ...fields,
  })

/**
 * The title is also the id, which lets a test create an accepted event that counts as the same
 * meeting.
 */
const declined = (
  title: string,
  start: string,
  end: string,
  canChangeResponse: boolean,
): DeclinedMeeting => ({
  id: title,
  calendarId: '',
  title,
  start: `2024-05-08T${start}:00Z`,
  end: `2024-05-08T${end}:00Z`,
  isAllDay: false,
  timezone: null,
  organizerName: 'Ben',
  organizerEmail: 'ben@example.com',
  declinedAt: null,
  declinedBy: 'vedovud',
  canChangeResponse,
})

beforeEach(async () => {
  // Only Date is replaced. Real timers keep running, and without them the polling and the short
  // waits in these tests would hang.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2024-05-08T10:40:00Z') })
  localStorage.clear()
  await page.viewport(1100, 700)
  // Vitest runs a function returned from beforeEach as cleanup after the test.
  return () => vi.useRealTimers()
})

const openWeek = async (...events: readonly CalendarEvent[]) => {
  // Holds one entry for each request, in the order of arrival. Answering with null makes that
  // request fail.
  const reads: { eventId: string; answer: (meetings: readonly DeclinedMeeting[] | null) => void }[] = []
  const { push } = openPageBridge({
    calendar: {
      listEventsCached: () => ({ success: true, data: { events } }),
      listEvents: () => ({ success: true, data: { events } }),
      getEvent: () => ({ success: true, data: null }),
      async listDeclinedMeetings({ eventId }) {
        const { promise, resolve } = Promise.withResolvers<readonly DeclinedMeeting[] | null>()
        reads.push({ eventId, answer: resolve })
        const meetings = await promise
        if (!meetings) return { success: false, error: { message: 'unreachable' } }
        const data = { oooEventId: eventId, declineHandledBy: null, declinedCount: 0, truncated: false }
        return { success: true, data: { ...data, meetings } }
      },
    },
  })
  showComponent(() => h('div', { style: 'display: flex; height: 700px' }, h(CalendarPane, { active: true })))
  const calendar = useCalendar()
  // The hours in the expected labels are in UTC, whatever the zone of the computer.
  calendar.setReferenceTz('UTC')
  await expect.poll(() => calendar.events.length).toBe(events.length)
  // Counts from 1 and waits until that many requests have arrived, so read(2) also proves that a
  // second one was sent.
  const read = async (number: number) => {
    await expect.poll(() => reads.length).toBeGreaterThanOrEqual(number)
    return reads[number - 1]
  }
  return { calendar, reads, read, push }
}

/** What a screen reader says about the declined meetings. */
const cells = () =>
  [...document.querySelectorAll('.declined-chip')].map(cell =>
    cell.ariaLabel?.replace(', Declined automatically', ''),
  )
/**
 * The comma ends the title, so a longer title with the same beginning does not match.
 */
const cell = (title: string) => page.getByRole('button', { name: new RegExp(`^${title}, `) })
const details = () => document.querySelector('[data-testid="event-details"] h2')?.textContent.trim()

test('declined meetings that could not be loaded without a network appear once the servers answer', async () => {
  const { read, push } = await openWeek(away('block'))
  ;(await read(1))?.answer(null)
  // By now, everything that follows from an answer has happened.
  await new Promise(done => setTimeout(done))
  // The failed read is not repeated by a new list here; coming online alone has to cause the
  // second request.
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  ;(await read(2))?.answer([declined('Talk', '12:00', '13:00', false)])
  await expect.poll(cells).toEqual(['Talk, 12 PM – 1 PM'])
})

test('each version of an absence is read once, and only the newest answer counts', async () => {
  // The subscribed absence never appears among the event ids checked below: its declined meetings
  // are not requested.
  const subscribed = away('subscribed', { source: 'ics', accountId: 'source' })
  const { calendar, reads, read } = await openWeek(away('block'), subscribed)
  const first = await read(1)
  calendar.events = [away('block'), subscribed]
  calendar.events = [away('block', { etag: 'two' }), subscribed]
  const second = await read(2)
  second?.answer([declined('New', '11:00', '12:00', true)])
  await expect.poll(cells).toEqual(['New, 11 AM – 12 PM'])
  // The answer to the first version comes after the one to the second, and must not replace it.
  first?.answer([declined('Old', '11:00', '12:00', true)])
  calendar.events = [away('block', { etag: 'two' }), subscribed]

  const third = away('block', { etag: 'three' })
  calendar.events = [third]
  ;(await read(3))?.answer(null)
  // A failed request is repeated with the next list.
  await expect
    .poll(() => {
      // A new list is set on each round of the poll, until one of them leads to the fourth
      // request.
      calendar.events = [{ ...third }]
      return reads.length
    })
    .toBe(4)
  // "New" is still there: neither the late answer nor the failed request for the third version has
  // removed it.
  expect(cells()).toEqual(['New, 11 AM – 12 PM'])
  expect(reads.map(({ eventId }) => eventId)).toEqual(['block', 'block', 'block', 'block'])
  calendar.events = []
  await expect.poll(cells).toEqual([])
})

test('an absence is a band, and the meetings declined during it are shown at their hours', async () => {
  const { calendar, read } = await openWeek(away('block'), exampleEvent({ id: 'own', title: 'Own' }))
  const meetings = [
    declined('Early', '09:00', '11:00', true),
    declined('Talk', '12:00', '13:00', false),
    { ...declined('Fair', '00:00', '23:00', true), isAllDay: true },
  ]
  ;(await read(1))?.answer(meetings)
  // "Early" began at 9:00 but is cut to the start of the block at 10:00. "Fair" lasts all day and
  // gets no chip.
  await expect.poll(cells).toEqual(['Early, 10 AM – 11 AM', 'Talk, 12 PM – 1 PM'])
  const band = page.getByRole('button', { name: 'Out of office, Away block' })
  const { top, height } = await boxAtRest(() => band.element())
  const early = cell('Early').element().getBoundingClientRect()
  expect(Math.round(early.top - top)).toBe(0)
  // The block has six hours and the cut chip has one. If each box is a pixel shorter than its
  // hours, adding it back makes the quotient exactly 6.
  expect(Math.round((height + 1) / (early.height + 1))).toBe(6)

  // A meeting that is accepted after all is in the calendar itself.
  const accepted = exampleEvent({ id: 'Early', title: 'Early', myResponseStatus: 'accepted' })
  calendar.events = [...calendar.events, accepted]
  await expect.poll(cells).toEqual(['Talk, 12 PM – 1 PM'])

  // Nine tenths of six hours is about 15:24, well below the chip of "Talk", so the click lands on
  // the band itself.
  await band.click({ position: { x: 20, y: height * 0.9 } })
  await expect.poll(details).toBe('Away block')
})

test('a declined meeting opens its details while the answer can change, and otherwise a card', async () => {
  const { calendar, read } = await openWeek(away('block'))
  ;(await read(1))?.answer([
    declined('Early', '09:00', '11:00', true),
    declined('Talk', '12:00', '13:00', false),
  ])
  await cell('Early').click()
  await expect.poll(details).toBe('Early')
  // The details give the meeting's own start, although its chip begins at 10:00 with the block.
  expect(page.getByTestId('event-details').element().textContent).toContain('9:00')
  await expect.element(page.getByRole('button', { name: 'Accept' })).toBeVisible()
  // The calendar can be refreshed at any time.
  calendar.events = [away('block')]
  // The new list holds new objects, yet the chip stays expanded because the details shown are
  // still the same object.
  await expect.element(cell('Early')).toHaveAttribute('aria-expanded', 'true')
  expect(details()).toBe('Early')
  await userEvent.keyboard('{Escape}')
  await expect.poll(details).toBeUndefined()

  const card = page.getByRole('dialog', { name: 'Talk' })
  // Escape has brought the focus back to "Early"; the arrow moves it on to "Talk", and Enter
  // clicks that chip.
  await userEvent.keyboard('{ArrowDown}{Enter}')
  await expect.element(card.getByText('Declined automatically · You were out of office')).toBeVisible()
  await expect.element(card.getByText('Ben <ben@example.com>')).toBeVisible()
  await expect.element(cell('Talk')).toHaveAttribute('aria-expanded', 'true')
  await userEvent.keyboard('{Escape}')
  await expect.element(card).not.toBeInTheDocument()
  // The next step depends on this focus, since it opens the card again with Enter alone.
  await expect.element(cell('Talk')).toHaveFocus()

  await userEvent.keyboard('{Enter}')
  await expect.element(card).toBeVisible()
  // A notification opens another event.
  calendar.requestEventFocus({ eventId: 'block', startTimeIso: away('block').startTime })
  // The request for focus closes the card by itself, without a click or a key.
  await expect.element(card).not.toBeInTheDocument()
})
