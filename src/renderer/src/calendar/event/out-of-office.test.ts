/*
 * Checks the declining status of an out-of-office block, and how meetings declined during the
 * block are placed and opened. The status cases are small overrides of one set of defaults. The
 * other tests share a block from 09:00 to 17:00 UTC and a factory for declined meetings, turn
 * these into cells with `declinedCellsForBlock`, and then look at the event that each cell yields.
 */
import { expect, test } from 'vitest'
import type { CalendarEvent, DeclinedMeeting, OutOfOfficeInfo } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import {
  declinedCellsForBlock,
  declinedMeetingAsEvent,
  declinedMeetingDetailsEvent,
} from './declined-meetings.ts'
import { resolveEventPermissions } from './event-permissions.ts'
import { outOfOfficeStatus } from './out-of-office.ts'

test.each<[expected: string, info: Partial<OutOfOfficeInfo>, needsReconnect?: boolean]>([
  ['none', { autoDecline: 'none' }],
  ['none', { declineHandledBy: null }],
  ['paused', { declineHandledBy: 'paused' }],
  ['paused', {}, true],
  ['declining all 3', { declineHandledBy: 'provider' }, true],
  ['starting 3', { autoDecline: 'new' }],
  ['declining new 3', { autoDecline: 'new', baselineComplete: true }],
  ['declining new 3', { autoDecline: 'new', declineHandledBy: 'provider' }],
  ['declining all 3', {}],
])('the status of declining is "%s" for %j', (expected, info, needsReconnect = false) => {
  // The defaults describe a block that declines everything through the backend. A row therefore
  // names only what differs, and `{}` gives "declining all 3".
  const outOfOffice: OutOfOfficeInfo = {
    autoDecline: 'all',
    declineMessage: null,
    allDay: false,
    declineHandledBy: 'vedovud',
    declinedCount: 3,
    baselineComplete: false,
    ...info,
  }
  // The values are joined in the order in which the status object lists them: `{ kind:
  // 'declining', mode: 'all', count: 3 }` becomes "declining all 3". Reordering those properties
  // would fail the test.
  expect(Object.values(outOfOfficeStatus({ outOfOffice }, needsReconnect)).join(' ')).toBe(expected)
})

const block = exampleEvent({
  id: 'away',
  startTime: '2027-03-10T09:00:00Z',
  endTime: '2027-03-10T17:00:00Z',
  color: '#112233',
})

/**
 * `fields` is spread last, so it can replace even the built times, as `start: 'soon'` does below.
 */
const declined = (start: string, end: string, fields: Partial<DeclinedMeeting> = {}): DeclinedMeeting => ({
  id: 'review',
  calendarId: '',
  title: 'Review',
  start: `2027-03-10T${start}:00Z`,
  end: `2027-03-10T${end}:00Z`,
  isAllDay: false,
  timezone: null,
  organizerName: null,
  organizerEmail: 'ben@example.com',
  declinedAt: null,
  declinedBy: 'vedovud',
  canChangeResponse: true,
  ...fields,
})

test('a declined meeting is shown at its place in the absence', () => {
  const shown = (meeting: DeclinedMeeting, around: CalendarEvent = block) =>
    declinedCellsForBlock(around, [meeting], 'Asia/Tokyo').map(cell => {
      const { startTime, endTime } = declinedMeetingAsEvent(cell)
      return `${cell.key} ${startTime.slice(11, 16)}-${endTime.slice(11, 16)}`
    })
  // The meeting starts an hour before the block, so its cell is cut to begin at 09:00.
  expect(shown(declined('08:00', '10:00'))).toEqual(['declined:gmail-a:away:review 09:00-10:00'])
  expect(shown(declined('16:00', '18:00'), { ...block, accountId: undefined })).toEqual([
    'declined::away:review 16:00-17:00',
  ])
  // Times without a zone are in the calendar's zone, here Tokyo.
  const onTheClock = { ...block, startTime: '2027-03-10T18:00:00', endTime: '2027-03-10T20:00:00' }
  // Tokyo is nine hours ahead of UTC, so this block runs from 09:00 to 11:00 UTC and cuts the
  // meeting at the same place.
  expect(shown(declined('08:00', '10:00'), onTheClock)).toEqual(['declined:gmail-a:away:review 09:00-10:00'])
  // In turn: a meeting that starts just as the block ends, one that ends before it starts, an
  // all-day one, and one with an unreadable start.
  for (const hidden of [
    declined('17:00', '18:00'),
    declined('11:00', '10:00'),
    declined('10:00', '11:00', { isAllDay: true }),
    declined('10:00', '11:00', { start: 'soon' }),
  ])
    expect(shown(hidden)).toEqual([])
  expect(shown(declined('10:00', '11:00'), { ...block, endTime: block.startTime })).toEqual([])
})

test('a declined meeting opens as the loaded event, or as an event that can only be answered', () => {
  const open = (meeting: DeclinedMeeting, events: readonly CalendarEvent[] = []) => {
    const [cell] = declinedCellsForBlock(block, [meeting], 'Asia/Tokyo')
    return cell && declinedMeetingDetailsEvent(cell, events, 'garden')
  }
  const early = declined('08:00', '10:00')
  expect(open({ ...early, canChangeResponse: false })).toBeNull()

  const real = exampleEvent({ id: 'review', calendarId: 'garden' })
  // It has the same id as `real` and comes first in the list, so a search by id alone would open
  // the wrong event.
  const elsewhere = exampleEvent({ id: 'review', accountId: 'gmail-b' })
  expect(open(early, [elsewhere, real])).toBe(real)
  expect(open({ ...early, calendarId: 'garden' }, [exampleEvent({ id: 'review' }), real])).toBe(real)

  // A list can name the main calendar by its alias.
  const inMain = exampleEvent({ id: 'review', calendarId: 'primary' })
  expect(open({ ...early, calendarId: 'garden' }, [inMain])).toBe(inMain)

  // No loaded event is in this calendar, so one is built. It keeps the meeting's full time from
  // 08:00, although the cell is cut to 09:00.
  const built = open({ ...early, calendarId: 'shed' }, [real, inMain])
  expect(built).toMatchObject({ calendarId: 'shed', startTime: early.start, endTime: early.end })
  expect(resolveEventPermissions(built)).toMatchObject({
    canRsvp: true,
    canProposeNewTime: true,
    canEdit: false,
    canDelete: false,
    canRecolor: false,
  })
})
