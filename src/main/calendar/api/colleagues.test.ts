/*
 * Checks what the user can learn from other people's calendars, using the sample colleagues of the
 * local backend. Each test opens its own API, so a meeting created or a permission removed in one
 * does not depend on another. Free times are compared with the events read separately for the same
 * days, and a created meeting is followed into the calendars of its attendees. For rows that the
 * sample data would not contain, a prepared answer replaces that of the backend.
 */
import { expect, test } from 'vitest'
import { missingPermissions } from '#local-backend/mail/accounts.ts'
import { mailboxes } from '#local-backend/mail/mailboxes.ts'
import { COLLEAGUES } from '#local-backend/sample/calendars/colleagues.ts'
import { DANIEL, GRACE, JONAS } from '#local-backend/sample/recent/people.ts'
import { calendarTimeInstant } from '#shared/calendar/event-time.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { openCalendarApi } from '#tests/support/open-calendar-api.ts'

const EVENTS = 'GET /api/ai-calendar/colleagues/events'

const timezone = systemTimeZone()
/**
 * Read once for the module, so that all offsets count from the same date even if midnight passes
 * during the run.
 */
const today = Temporal.Now.plainDateISO(timezone)
/**
 * Days are added to the calendar date before it becomes an instant. On a day when the clocks
 * change, the span is then 23 or 25 hours long and still runs from midnight to midnight, which
 * adding 24 hours would miss.
 */
const midnight = (daysFromNow: number) =>
  today.add({ days: daysFromNow }).toZonedDateTime(timezone).toInstant().toString()

/**
 * Brings the event times into the form in which the free-time blocks give theirs, so that both can
 * be compared directly.
 */
const spanOf = ({ startTime, endTime }: CalendarEvent) =>
  [startTime, endTime].map(time => calendarTimeInstant(time, timezone))

test('free times match the events that the colleagues show', async () => {
  const { api } = await openCalendarApi()
  // Colleagues without any access are left out, because full coverage is expected below for
  // everyone who is asked.
  const people = COLLEAGUES.filter(({ access }) => access !== 'none').map(({ person }) => person.address)
  const week = [0, 1, 2, 3, 4, 5, 6, 7, 8, 9]
  const results = await Promise.all(
    week.map(async day => {
      const date = String(today.add({ days: day }))
      const free = await api.getAttendeeFreeBusy({ platform: 'google', attendees: people, date, timezone })
      expect(free).toMatchObject({ queried: people.length, total: people.length, coverage: 'full' })
      const shown = await Promise.all(
        people.map(async email => {
          const [start, end] = [midnight(day), midnight(day + 1)]
          const { events } = await api.getColleagueEvents({ email, start, end })
          // An event belongs to the day if it overlaps it, and touching an edge is not enough. One
          // from 23:00 to 00:00 counts for the first day only, while one from 23:00 to 01:00
          // counts for both.
          const isThatDay = ([from = '', to = '']: string[]) =>
            Date.parse(from) < Date.parse(end) && Date.parse(to) > Date.parse(start)
          // Events shown as free are dropped before the comparison, since no block is expected for
          // them.
          return events
            .filter(({ showAs }) => showAs !== 'free')
            .map(event => ({ status: event.showAs, span: spanOf(event) }))
            .filter(({ span }) => isThatDay(span))
        }),
      )
      const blocks = free.schedules.map(schedule =>
        schedule.blocks.map(({ status, start, end }) => ({ status, span: [start, end] })),
      )
      // The comparison is strict about order: schedules have to follow the order of the people
      // asked, and blocks that of the events.
      expect(blocks).toEqual(shown)
      // A suggestion may touch a block but not overlap it: 10:00 to 11:00 is fine beside a block
      // that starts at 11:00. Working elsewhere does not make a person unavailable, so those
      // blocks are skipped.
      for (const { start, end } of free.suggestions)
        for (const { status, span } of blocks.flat())
          if (status !== 'working_elsewhere')
            expect(start >= (span[1] ?? '') || end <= (span[0] ?? '')).toBe(true)
      return blocks.flat().map(({ status }) => status)
    }),
  )
  // Without this check, the comparison above could pass on empty calendars. The ten days together
  // must show each of the four statuses.
  expect(new Set(results.flat())).toEqual(new Set(['busy', 'tentative', 'oof', 'working_elsewhere']))
})

test('a meeting with the user is in the colleague’s calendar, under its own id', async () => {
  const { api } = await openCalendarApi()
  const day = { start: '2031-03-04T00:00:00Z', end: '2031-03-05T00:00:00Z' }
  // The odd minute, 21:07, lets the meeting be found by its start among whatever else the
  // colleague has that day.
  const meeting = { startTime: '2031-03-04T21:07:00Z', endTime: '2031-03-04T22:00:00Z', timezone: 'UTC' }
  const { eventId } = await api.createEvent({
    ...meeting,
    platform: 'google',
    title: 'Late call',
    attendees: [DANIEL.address, JONAS.address],
  })
  const read = async (email: string) => {
    const answer = await api.getColleagueEvents({ email, ...day })
    const event = answer.events.find(({ startTime }) => startTime.startsWith('2031-03-04T21:07'))
    return { ...answer, event }
  }
  const [full, busy] = [await read(DANIEL.address), await read(JONAS.address)]
  expect(full).toMatchObject({ viewType: 'full', event: { title: 'Late call', showAs: 'tentative' } })
  expect(busy).toMatchObject({ viewType: 'free_busy', event: { title: 'Busy' } })
  // The whole answer is searched, not just the title, so the name of the meeting may not slip
  // through in another field either.
  expect(JSON.stringify(busy)).not.toContain('Late call')
  // The set has three members only if the user's event and both copies have different ids.
  expect(new Set([eventId, full.event?.id, busy.event?.id]).size).toBe(3)

  const failure = (email: string) => expect(read(email)).rejects
  // A known person who shares nothing and an unknown address must fail with different codes.
  await failure(GRACE.address).toMatchObject({ code: 'colleague_calendar_forbidden' })
  await failure('nobody@x.example').toMatchObject({ code: 'colleague_not_found' })
})

test("other people's calendars are read through Outlook", async () => {
  const { api, backend } = await openCalendarApi()
  // Takes the calendar permission from the Outlook account, which leaves the request no account to
  // go through.
  backend.store.of(missingPermissions).set(backend.store.of(mailboxes).of('outlook').accountId, ['calendar'])
  const asked = { email: DANIEL.address, start: midnight(0), end: midnight(1) }
  await expect(api.getColleagueEvents(asked)).rejects.toMatchObject({ code: 'no_outlook_account' })
})

test('nothing in a colleague’s calendar can be changed, whatever the server says', async () => {
  const { api, answerNext } = await openCalendarApi()
  const row = {
    id: 'e',
    start_time: '2031-03-04T09:00:00Z',
    end_time: '2031-03-04T10:00:00Z',
    is_organizer: true,
    role: 'organizer',
    capabilities: { can_edit: true },
  }
  const asked = { email: 'asked@x.example', start: midnight(0), end: midnight(1) }
  // The second row has no times and is dropped, so the total is 1. The view type "partial" is not
  // a known one and is read as "full".
  answerNext(EVENTS, { status: 0, data: { events: [row, { id: 'no time' }], view_type: 'partial' } })
  const answer = await api.getColleagueEvents(asked)
  expect(answer).toMatchObject({ colleagueEmail: asked.email, viewType: 'full', totalCount: 1 })
  expect(answer.events[0]).toMatchObject({
    isColleagueEvent: true,
    readOnly: true,
    isOrganizer: false,
    role: 'invitee',
    colleagueEmail: asked.email,
  })
  expect(answer.events[0]).not.toHaveProperty('capabilities')

  // The signal has ended before the call starts. The rejection must keep the name AbortError, so
  // that callers can tell it from a failed request.
  const ended = AbortSignal.abort()
  await expect(api.getColleagueEvents(asked, { signal: ended })).rejects.toMatchObject({ name: 'AbortError' })
})
