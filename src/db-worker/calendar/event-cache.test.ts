/*
 * Checks what the calendar cache shows for a period, what an answer may overwrite or delete, and
 * what search and pruning return. openCache fills each cache through upsertAndDiff without limits,
 * on a clock that tests move by changing time.now. Rows keep that time as their write time, which
 * later decides whether a background answer is newer than they are.
 */
import { expect, test } from 'vitest'
import { UNTITLED } from '#shared/calendar/event-title.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openStore } from '#tests/support/open-mail-store.ts'
import { type CalendarWriteLimits, createCalendarCacheStorage } from './event-cache.ts'

const HOUR_MS = 60 * 60 * 1000
/** From Sunday, 5 May, to the next Sunday. */
const WEEK = { start: '2024-05-04T22:00:00.000Z', end: '2024-05-11T22:00:00.000Z', timezone: 'Europe/Berlin' }
const NEXT_WEEK = { ...WEEK, start: WEEK.end, end: '2024-05-18T22:00:00.000Z' }

/**
 * The end date is exclusive: an event from 2024-05-11 to 2024-05-12 covers the 11th alone.
 */
const allDay = (id: string, startDate: string, endDate: string) =>
  exampleEvent({ id, allDay: true, startTime: `${startDate}T00:00:00`, endTime: `${endDate}T00:00:00` })
const at = (id: string, startTime: string) => exampleEvent({ id, startTime, endTime: startTime })

const openCache = (events: readonly CalendarEvent[] = []) => {
  const time = { now: 1_000 * HOUR_MS }
  const opened = openStore(() => time.now)
  const cache = createCalendarCacheStorage(opened.store)
  cache.upsertAndDiff(WEEK, events)
  return { ...opened, cache, time, ids: () => opened.values('SELECT id FROM calendar_events ORDER BY id') }
}

test('a period shows every event that touches it, in whatever form its times are written', () => {
  const { cache, insert } = openCache([
    at('first moment', '2024-05-04T22:00:00Z'),
    at('before', '2024-05-04T21:59:59Z'),
    at('floating', '2024-05-05T00:30:00'),
    at('offset', '2024-05-11T23:00:00+14:00'),
    at('after', '2024-05-12T00:00:01+02:00'),
    exampleEvent({ id: 'night', startTime: '2024-05-11T20:00:00Z', endTime: '2024-05-12T04:00:00Z' }),
    exampleEvent({ id: 'season', startTime: '2024-04-01T08:00:00Z', endTime: '2024-05-14T08:00:00Z' }),
    allDay('a month', '2024-04-20', '2024-05-20'),
    allDay('ends before', '2024-04-20', '2024-05-05'),
    allDay('last day', '2024-05-11', '2024-05-12'),
    allDay('next day', '2024-05-12', '2024-05-13'),
  ])
  insert('calendar_events', {
    platform: 'google',
    id: 'damaged',
    start_time: '2024-05-06T10:00:00Z',
    payload: '{',
  })
  const idsIn = (window: typeof WEEK) => cache.loadByWindow(window).map(({ id }) => id)
  // The season comes first because it began earlier and still runs. The others follow the text of
  // their start: offset begins at 09:00 UTC, before night at 20:00, yet its text says 23:00 and
  // sorts last.
  const week = ['season', 'a month', 'first moment', 'floating', 'last day', 'night', 'offset']
  expect(idsIn(WEEK)).toEqual(week)
  expect(idsIn(NEXT_WEEK)).toEqual(['season', 'night', 'a month', 'next day', 'after'])
  // Only the answer for the period in which a timed event begins can tell that it is gone.
  cache.upsertAndDiff(NEXT_WEEK, [])
  // The diff looks only at rowsIn, which leaves out timed events that began earlier, so season and
  // night survive the empty answer. The all-day month touches both weeks and is deleted.
  expect(idsIn(WEEK)).toEqual(week.filter(id => id !== 'a month'))
})

// The event of next week stays in each case, as its row lies outside WEEK. The alias stays when
// only team was asked for: ids are compared as they are written, and primary is not in the list.
test.each<[string, CalendarWriteLimits, readonly string[]]>([
  ['without limits', {}, ['new', 'next week']],
  [
    'that asked for no calendar',
    { purgeCalendarIds: [] },
    ['alias', 'mine', 'new', 'next week', 'other account', 'untagged'],
  ],
  ['for one calendar', { purgeCalendarIds: ['team'] }, ['alias', 'new', 'next week', 'untagged']],
  [
    'for one calendar of one account',
    { purgeCalendarIds: ['team'], purgeCalendarScopes: [{ accountId: 'gmail-a', calendarId: 'team' }] },
    ['alias', 'new', 'next week', 'other account', 'untagged'],
  ],
])('an answer %s deletes only events that it would have contained', (_, limits, left) => {
  const { calendarId, ...untagged } = exampleEvent({ id: 'untagged' })
  const { cache, ids } = openCache([
    exampleEvent({ id: 'mine' }),
    exampleEvent({ id: 'other account', accountId: 'gmail-b' }),
    exampleEvent({ id: 'alias', calendarId: 'primary' }),
    untagged,
    at('next week', '2024-05-14T10:00:00Z'),
  ])
  const counts = cache.upsertAndDiff(WEEK, [exampleEvent({ id: 'new' })], limits)
  expect(ids()).toEqual(left)
  // Five stored events and the new one make 6. For one calendar 4 are left, so 2 were deleted:
  // mine and the one of the other account.
  expect(counts).toEqual({ upserted: 1, deleted: 6 - left.length })
})

test('a late answer of a background fetch does not replace newer events', () => {
  const { cache, ids, time } = openCache(
    ['deleted', 'dropped', 'moved', 'renamed'].map(id => exampleEvent({ id })),
  )
  time.now += HOUR_MS
  // Lies an hour after the first writes and 1 ms before the next ones, so the write time tells old
  // rows from newer ones.
  const began = time.now
  time.now += 1
  const renamed = exampleEvent({ id: 'renamed', title: 'New name' })
  const moved = at('moved', '2024-05-14T10:00:00Z')
  cache.upsertAndDiff(WEEK, [renamed, exampleEvent({ id: 'created' })], { purgeCalendarIds: [] })
  cache.upsertAndDiff(NEXT_WEEK, [moved], { purgeCalendarIds: [] })
  expect([cache.deleteOne('google', 'deleted'), cache.deleteOne('google', 'deleted')]).toEqual([true, false])

  const stale = ['deleted', 'moved', 'renamed'].map(id => exampleEvent({ id }))
  // A tombstone holds back the deleted event, their write time the moved and renamed ones. Of the
  // rows that the answer lacks, created was written after the fetch began, so only dropped goes.
  expect(cache.upsertAndDiff(WEEK, stale, { deleteOlderThanMs: began })).toEqual({ upserted: 0, deleted: 1 })
  expect(ids()).toEqual(['created', 'moved', 'renamed'])
  expect([cache.loadByWindow(WEEK)[0], ...cache.loadByWindow(NEXT_WEEK)]).toEqual([renamed, moved])

  // The provider still has the event: a fetch that began after the deletion is newer.
  cache.upsertAndDiff(WEEK, stale, { deleteOlderThanMs: time.now + 1 })
  expect(ids()).toContain('deleted')
})

test('events written while the clock was hours ahead are replaced by the next background fetch', () => {
  const { cache, time } = openCache(['dropped', 'renamed'].map(id => exampleEvent({ id })))
  // The rows now carry a write time 3 hours ahead. The checks for newer rows stop at the current
  // time, so these count as old: one is overwritten, the other deleted.
  time.now -= 3 * HOUR_MS
  const renamed = exampleEvent({ id: 'renamed', title: 'New name' })
  cache.upsertAndDiff(WEEK, [renamed], { deleteOlderThanMs: time.now })
  expect(cache.loadByWindow(WEEK)).toEqual([renamed])
})

test('a failed write leaves the period as it was', () => {
  const { cache, ids, store, logLines } = openCache([exampleEvent({ id: 'kept' })])
  store.connection.exec(`
    CREATE TEMP TRIGGER refuse BEFORE INSERT ON calendar_events WHEN NEW.id = 'bad'
    BEGIN SELECT RAISE(ABORT, 'no space'); END`)
  // The order matters: good is written before bad fails, and ABORT undoes only the failing
  // statement. Only a rollback of the whole transaction removes good again.
  const fresh = ['good', 'bad'].map(id => exampleEvent({ id }))
  expect(cache.upsertAndDiff(WEEK, fresh)).toEqual({ upserted: 0, deleted: 0 })
  expect(ids()).toEqual(['kept'])
  expect(logLines.at(-1)).toContain('upsertAndDiff failed start:2024-05-04T22:00:00.000Z')
})

test('a search applies every word literally, and reports the saved period', () => {
  const { cache, mail, store } = openCache()
  const search = (...terms: readonly string[]) => cache.search('2024-05-01', '2024-06-01', terms)
  expect(search()).toEqual({ candidates: [], savedRange: null })
  cache.upsertAndDiff(WEEK, [
    exampleEvent({ id: 'both', title: '100% Äpfel', location: 'Garden, Алена' }),
    exampleEvent({ id: 'one', title: '100 Äpfel' }),
    exampleEvent({ id: 'older row' }),
    at('elsewhere', '2024-07-01T10:00:00Z'),
  ])
  // Without a search text the query cannot rule a row out, so it stays a candidate whatever the
  // terms are.
  store.run(`UPDATE calendar_events SET search_text = NULL WHERE id = 'older row'`)
  const { candidates, savedRange } = search('100%', 'äpfel', 'garden', 'алёна')
  expect(candidates.map(({ id }) => id).sort()).toEqual(['both', 'older row'])
  // The range spans the starts of all cached events, so the one in July sets its end although the
  // search stops at 1 June.
  expect(savedRange).toEqual({ start: '2024-05-06T10:00:00Z', end: '2024-07-01T10:00:00Z' })

  // Both copies share an id and so one row. Its search text joins their titles, so budget finds
  // the row although the first copy is untitled.
  const busy = exampleEvent({ id: 'meeting', calendarId: 'colleague', title: UNTITLED })
  const own = exampleEvent({ id: 'meeting', calendarId: 'mine', title: 'Budget' })
  cache.upsertAndDiff(WEEK, [busy, own], { purgeCalendarIds: [] })
  expect(search('budget').candidates).toContainEqual(own)

  mail.close()
  expect(() => search('garden')).toThrow('calendar cache closed')
  expect(cache.loadByWindow(WEEK)).toEqual([])
})

test('pruning keeps the events of the given period', () => {
  const { cache, ids } = openCache([
    allDay('runs into it', '2024-04-20', '2024-05-08'),
    at('began before', '2024-05-04T21:00:00Z'),
    exampleEvent({ id: 'inside' }),
    at('after', '2024-06-04T21:00:00Z'),
  ])
  // The all-day event begins two weeks earlier but overlaps the period, so it stays. The timed one
  // ends as it starts, an hour too early, and goes.
  expect(cache.pruneOutside(WEEK)).toBe(2)
  expect(ids()).toEqual(['inside', 'runs into it'])
})
