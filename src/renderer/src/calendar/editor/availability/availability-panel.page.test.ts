/*
 * Runs the availability panel in a browser page against a faked main process and checks what it
 * says and does. Each test opens it through one helper, which answers free/busy requests from a
 * table of busy blocks and feeds the panel's time changes back in as its new time. Tests then
 * drag, click or use the keyboard, and read the resulting times, the status sentence and the
 * recorded requests. Everything runs in UTC around one fixed day, so clock times in the tests
 * equal those in the blocks.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, ref } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { AttendeeFreeBusyParams, FreeBusyBlock } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import AvailabilityPanel from './availability-panel.vue'
import type { BookedSlot } from './people-rows.ts'

const DAY = '2031-03-04'
const at = (clock: string, day = DAY) => `${day}T${clock}`
/**
 * Blocks carry seconds and a Z, while the event's own times are local strings without an offset.
 * The two agree only because the panel is shown with the time zone UTC.
 */
const busy = (start: string, end: string, day = DAY): FreeBusyBlock => ({
  status: 'busy',
  start: `${at(start, day)}:00Z`,
  end: `${at(end, day)}:00Z`,
})

type Options = Readonly<{
  start?: string
  end?: string
  lastDay?: string
  people?: readonly string[]
  booked?: BookedSlot
  throttled?: boolean
  /** Events in the user's own calendars. */
  own?: readonly CalendarEvent[]
  eventId?: string
}>

/**
 * The keys of `busyTimes` are also the people shown, unless `people` is given. Passing an address
 * there that has no key yields a person for whom the server returns no schedule.
 */
const openPanel = async (
  busyTimes: Readonly<Record<string, readonly FreeBusyBlock[]>>,
  {
    start = '10:00',
    end = '11:00',
    lastDay = DAY,
    people = Object.keys(busyTimes),
    booked,
    throttled = false,
    own = [],
    eventId,
  }: Options = {},
) => {
  const asked: AttendeeFreeBusyParams[] = []
  openPageBridge({
    tracking: { event: recordCalls().answer },
    mail: {
      searchContacts: async () => ({ success: true, data: [] }),
      searchContactsRemote: async () => ({ success: true, data: [] }),
    },
    calendar: {
      // The cached and the fresh listing return the same events, so the result does not depend on
      // which of them arrives first.
      listEventsCached: () => ({ success: true, data: { events: own } }),
      listEvents: () => ({ success: true, data: { events: own } }),
      attendeeFreeBusy: async request => {
        asked.push(request)
        // The same blocks are returned whatever day is asked for. Only the date inside a block
        // ties it to a day, so the day after `DAY` is free unless a block names it.
        const schedules = Object.entries(busyTimes).map(([email, blocks]) => ({
          email,
          status: 'known' as const,
          blocks,
        }))
        // The suggestion follows the requested date but is 16:00 to 17:00 for any requested
        // length.
        const free = busy('16:00', '17:00', request.date)
        const data = {
          schedules: throttled ? [] : schedules,
          suggestions: [{ start: free.start, end: free.end, outsideUsualHours: false }],
          queried: 0,
          total: 0,
          coverage: 'full' as const,
          throttled,
        }
        return { success: true, data }
      },
    },
  })
  // The time is a ref that the update handler below writes to. Without this loop the panel would
  // keep its first time, and a second drag could not build on the first.
  const when = ref({ startLocal: at(start), endLocal: at(end, lastDay), allDay: false })
  // The account and the organizer are both ada, which is why her row is reported as "You", while
  // others appear by the first part of their address.
  showComponent({
    render: () =>
      h(AvailabilityPanel, {
        when: when.value,
        platform: 'google',
        timeZoneId: 'UTC',
        accountEmail: 'ada@example.com',
        queryEmails: people,
        organizerNormalized: 'ada@example.com',
        booked: booked ?? null,
        eventId,
        'onUpdate:when': (next: typeof when.value) => {
          when.value = next
        },
      }),
  })
  const axis = page.getByTestId('availability-axis')
  await expect.element(axis).toBeVisible()
  /** The position of an hour on the axis, which shows 8 to 19. */
  const placeOf = (hour: number) => ({
    x: ((hour - 8) / 11) * axis.element().getBoundingClientRect().width,
    y: 10,
  })
  return {
    asked,
    axis,
    placeOf,
    band: page.getByTestId('availability-band'),
    // These are functions, so that each call reads the present state and `expect.poll` can repeat
    // them until the panel has caught up.
    times: () => [when.value.startLocal, when.value.endLocal],
    verdict: () => page.getByRole('status').element().textContent?.trim(),
  }
}

test('all times use the digits of the language', async () => {
  // The restore is registered before the locale is changed, so it also runs when an assertion
  // fails. The locale is global and would otherwise leak into later tests, which expect English
  // text.
  onTestFinished(() => {
    i18n.global.locale.value = 'en-US'
  })
  i18n.global.locale.value = 'ar-EG'
  const { verdict } = await openPanel({ 'ada@example.com': [] })
  await expect.poll(verdict).toMatch(/١٠:٠٠.*١١:٠٠/)
})

test("dragging the band changes the event's time, and the panel says who is busy then", async () => {
  const { asked, axis, band, placeOf, times, verdict } = await openPanel({
    'ada@example.com': [],
    'ben@example.com': [busy('13:00', '15:00')],
  })
  await expect.poll(verdict).toBe('Everybody is free from 10:00 to 11:00.')
  await expect.element(page.getByText('Everybody is free:')).not.toBeInTheDocument()
  // Measured once and used for both drags: the first one moves the band without changing its
  // length, so its right edge is still at this width.
  const { width } = band.element().getBoundingClientRect()
  // The band is held at its middle, so the middle of the one-hour event lands on 14:00. That gives
  // 13:30 to 14:30, inside ben's block from 13:00 to 15:00.
  await userEvent.dragAndDrop(band, axis, {
    sourcePosition: { x: width / 2, y: 10 },
    targetPosition: placeOf(14),
    force: true,
  })
  await expect.poll(verdict).toBe('Busy from 13:30 to 14:30: ben')
  // Held at its right edge, the band is resized: the end goes to 18:00 and the start stays at
  // 13:30. The new length is 4.5 hours, the 270 minutes expected in the last request.
  await userEvent.dragAndDrop(band, axis, {
    sourcePosition: { x: width, y: 10 },
    targetPosition: placeOf(18),
    force: true,
  })
  expect(times()).toEqual([at('13:30'), at('18:00')])
  // One request for each length, and none for the steps in between.
  await expect
    .poll(() => asked.filter(({ date }) => date === DAY).map(({ durationMinutes }) => durationMinutes))
    .toEqual([60, 270])
})

test('a click or a suggestion moves the event to the visible day', async () => {
  const { axis, placeOf, times, verdict } = await openPanel(
    { 'ben@example.com': [busy('10:30', '12:00')] },
    { people: ['ben@example.com', 'unseen@example.com'] },
  )
  await expect.poll(verdict).toBe('Busy from 10:00 to 11:00: ben')
  await expect.element(page.getByText('The times of 1 person cannot be seen.')).toBeVisible()
  await page.getByRole('button', { name: 'Next day' }).click()
  await expect.element(page.getByTestId('availability-band')).not.toBeInTheDocument()
  await expect.element(page.getByText('Everybody is free:')).toBeVisible()
  await expect.element(page.getByText('The times of 1 person cannot be seen.')).toBeVisible()
  // The click sets the middle of the event, so 9:00 gives 08:30 to 09:30 for one hour. The date
  // changes too, because the next day is the visible one.
  await axis.click({ position: placeOf(9) })
  expect(times()).toEqual([at('08:30', '2031-03-05'), at('09:30', '2031-03-05')])
  const suggestion = page.getByRole('button', { name: '16:00–17:00' })
  // Enter on the focused button stands for choosing by keyboard. The button must survive the
  // update that follows, or the focus would be lost.
  suggestion.element().focus()
  await userEvent.keyboard('{Enter}')
  expect(times()).toEqual([at('16:00', '2031-03-05'), at('17:00', '2031-03-05')])
  await expect.element(suggestion).toHaveFocus()
})

test('an event in the evening switches to the full day, and switching back moves it into working hours', async () => {
  const { times } = await openPanel({ 'ben@example.com': [] }, { start: '20:00', end: '21:30' })
  const workingHours = page.getByRole('button', { name: 'Working hours' })
  await expect.element(workingHours).toHaveAttribute('aria-pressed', 'false')
  await workingHours.click()
  // The event keeps its 90 minutes and is pushed back just far enough to end at 19:00, where the
  // axis for working hours stops.
  expect(times()).toEqual([at('17:30'), at('19:00')])
})

test('nobody counts as free for an event that lasts until another day', async () => {
  const { asked, axis, verdict } = await openPanel(
    { 'ben@example.com': [busy('11:00', '13:00')] },
    { start: '20:00', end: '09:00', lastDay: '2031-03-05' },
  )
  // Waits for a request first. Otherwise the check for a missing status could pass merely because
  // the panel had not asked for anything yet.
  await expect.poll(() => asked.length).toBeGreaterThan(0)
  await expect.poll(() => page.getByRole('status').elements()).toEqual([])
  // Once moved, the event fits into one day.
  await axis.click({ position: { x: 5, y: 10 } })
  // From 20:00 to 09:00 are 13 hours. A click near the left edge of the full day cannot centre
  // them, so the event starts at 00:00 and ends at 13:00, which overlaps ben's block from 11:00.
  await expect.poll(verdict).toBe('Busy from 00:00 to 13:00: ben')
  await expect.element(page.getByText('Everybody is free:')).toBeVisible()
})

test('an event of several days gets no suggestions within one day', async () => {
  const { verdict } = await openPanel(
    { 'ben@example.com': [busy('11:00', '13:00')] },
    { lastDay: '2031-03-06' },
  )
  // The two clock times belong to different days, 10:00 on 4 March and 11:00 on 6 March. Ben's
  // block from 11:00 to 13:00 on the first day therefore lies within the event.
  await expect.poll(verdict).toBe('Busy from 10:00 to 11:00: ben')
  await expect.element(page.getByText('Everybody is free:')).not.toBeInTheDocument()
})

test('a meeting does not make its own guests busy, but another meeting at the same time does', async () => {
  const [startMs, endMs] = ['10:00', '11:00'].map(clock => Date.parse(`${at(clock)}Z`)) as [number, number]
  const blocks = [busy('10:00', '11:00')]
  const booked = { startMs, endMs, people: new Set(['ben@example.com', 'cy@example.com']) }
  // The booked slot explains one matching block for each of its people. Ben has just that one and
  // counts as free, cy has a second one left over, and dee is not among the booked people, so the
  // block counts in full.
  const times = {
    'ben@example.com': blocks,
    'cy@example.com': [...blocks, ...blocks],
    'dee@example.com': blocks,
  }
  const { verdict } = await openPanel(times, { booked })
  await expect.poll(verdict).toBe('Busy from 10:00 to 11:00: cy, dee')
})

const FREE = 'Everybody is free from 10:00 to 11:00.'
const BUSY = 'Busy from 10:00 to 11:00: You'
const MAYBE = 'Perhaps busy: You'

// Each row changes a few fields of one and the same event and states the verdict that must follow.
// The last row gives it the id of the event being edited, which must not block itself.
test.each<[what: string, fields: Partial<CalendarEvent>, said: string]>([
  ['that they take part in', {}, BUSY],
  ['that they are away for', { showAs: 'oof' }, BUSY],
  ['that they have not answered', { myResponseStatus: 'needsAction' }, MAYBE],
  ['that they host without an answer', { myResponseStatus: 'needsAction', isOrganizer: true }, BUSY],
  ['that they may come to', { myResponseStatus: 'tentative' }, MAYBE],
  ['that they have declined', { myResponseStatus: 'declined' }, FREE],
  ['that is cancelled', { status: 'cancelled' }, FREE],
  ['that is shown as free', { showAs: 'free' }, FREE],
  ["in a colleague's calendar", { calendarId: 'ben@example.com' }, FREE],
  ['of a subscription', { source: 'ics', accountId: 'school' }, FREE],
  ['that is being changed', { id: 'changed' }, FREE],
])("the user's own calendar shows them as busy with a meeting %s", async (_what, fields, said) => {
  // From 10:30 to 16:30 the event overlaps both the edited time, 10:00 to 11:00, and the suggested
  // one, 16:00 to 17:00. One event thus tests the verdict and the suggestions.
  const own = exampleEvent({
    id: 'other',
    source: 'outlook',
    accountId: 'outlook-ada',
    calendarId: 'outlook_primary',
    startTime: `${at('10:30')}:00Z`,
    endTime: `${at('16:30')}:00Z`,
    ...fields,
  })
  // The server reports no busy blocks for ada, so a verdict about "You" can only come from the
  // events in `own`.
  const { verdict } = await openPanel(
    { 'ada@example.com': [], 'ben@example.com': [] },
    { own: [own], eventId: 'changed' },
  )
  await expect.poll(verdict).toBe(said)
  // On the next day, which the event does not touch, the suggestion must appear. This shows that
  // its absence after going back is due to the day and not to an answer that never came.
  await page.getByRole('button', { name: 'Next day' }).click()
  await expect.element(page.getByRole('button', { name: '16:00–17:00' })).toBeVisible()
  await page.getByRole('button', { name: 'Previous day' }).click()
  await expect.poll(verdict).toBe(said)
  // The meeting ends half an hour into the suggested time.
  expect(page.getByRole('button', { name: '16:00–17:00' }).elements()).toEqual([])
})

test('a meeting in two mailboxes is not in its own way while it is edited, but the next one of its series is', async () => {
  const copy = (id: string, start: string, end: string) =>
    exampleEvent({
      id,
      calendarId: 'primary',
      icalUid: 'series',
      startTime: `${at(start)}:00Z`,
      endTime: `${at(end)}:00Z`,
    })
  // All three share one `icalUid`. The second also has the time of the edited event and is taken
  // for its copy, while the third differs in time and must still count as busy.
  const own = [
    copy('changed', '10:00', '11:00'),
    copy('elsewhere', '10:00', '11:00'),
    copy('next', '13:00', '14:00'),
  ]
  const { axis, placeOf, verdict } = await openPanel(
    { 'ada@example.com': [], 'ben@example.com': [] },
    { own, eventId: 'changed' },
  )
  await expect.poll(verdict).toBe(FREE)
  // Centred on 13:30, the one-hour event covers 13:00 to 14:00, exactly the time of the next
  // meeting in the series.
  await axis.click({ position: placeOf(13.5) })
  await expect.poll(verdict).toBe('Busy from 13:00 to 14:00: You')
})

test('with many people only the first are listed, and the others can be unfolded by keyboard', async () => {
  const people = Array.from({ length: 9 }, (_, index) => [`p${index}@example.com`, []] as const)
  // Zoe comes last of ten people and is the only busy one. With four folded away she is hidden at
  // first, yet the verdict must already count her.
  const { verdict } = await openPanel(
    Object.fromEntries([...people, ['zoe@example.com', [busy('09:00', '12:00')]]]),
  )
  await expect.poll(verdict).toBe('9 of 10 are free from 10:00 to 11:00.')
  const others = page.getByRole('button', { name: /4 others/ })
  others.element().focus()
  // Unfolding and folding swap one button for the other, so the focus has to be passed on each
  // time. Enter and the space bar are both tried.
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('zoe', { exact: true })).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Show fewer' })).toHaveFocus()
  await userEvent.keyboard(' ')
  await expect.element(others).toHaveFocus()
})
