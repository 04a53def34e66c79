/*
 * Checks how search results of the server and the device are merged, using one device event per
 * calendar and hand-made server answers. The issues in an answer decide which device events
 * survive, and the scopes tell which calendar ids mean the same primary calendar.
 */
import { expect, test } from 'vitest'
import type {
  CalendarReadIssue,
  CalendarSearchResult,
  CalendarSearchScope,
} from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { deviceOnlyHits, mergeCalendarSearch } from './merge-results.ts'

/**
 * The first account has a primary and a second calendar, so an issue can concern the whole account
 * or just one of them.
 */
const SCOPES: readonly CalendarSearchScope[] = [
  { accountId: 'gmail-a', calendarId: 'a@x.example', isPrimary: true, platform: 'google' },
  { accountId: 'gmail-a', calendarId: 'team', platform: 'google' },
  { accountId: 'outlook-b', calendarId: 'b', isPrimary: true, platform: 'outlook' },
  { accountId: 'imap-c', calendarId: 'c', platform: 'caldav' },
  { accountId: 'feed', calendarId: 'f', platform: 'ics' },
]

/** One event on the device in each of the calendars. */
const ON_DEVICE = SCOPES.map(({ accountId, calendarId, platform = 'google' }, index) =>
  exampleEvent({
    id: calendarId,
    accountId,
    calendarId,
    source: platform,
    startTime: `2024-05-0${index + 1}T10:00:00Z`,
  }),
)

const answer = (
  issues: readonly CalendarReadIssue[],
  events: CalendarSearchResult['events'] = [],
): CalendarSearchResult => ({
  events,
  totalCount: events.length,
  range: { start: '', end: '', timezone: 'UTC' },
  readCoverage: { complete: issues.length === 0, issues },
})

const UNREAD = 'provider_read_failed'

// The server finds no events here, so a device event is kept exactly when an issue covers its
// calendar. Event ids equal calendar ids, so the expected ids name the calendars. A calendar id
// without an account is compared before the provider, which is why 'b' matches although its
// platform is Outlook. The last rows keep nothing: two reasons are harmless, and one provider is
// unknown to the merge.
test.each<[string, CalendarReadIssue, keptIds: readonly string[]]>([
  ['an account', { provider: 'google', accountId: 'gmail-a', reason: UNREAD }, ['a@x.example', 'team']],
  ['a calendar', { provider: 'google', accountId: 'gmail-a', calendarId: 'team', reason: UNREAD }, ['team']],
  [
    'a main calendar by its other name',
    { provider: 'google', accountId: 'gmail-a', calendarId: 'primary', reason: UNREAD },
    ['a@x.example'],
  ],
  ['a calendar of some account', { provider: 'google', calendarId: 'b', reason: UNREAD }, ['b']],
  ['a provider', { provider: 'outlook', reason: UNREAD }, ['b']],
  ['the subscriptions', { provider: 'sources', reason: UNREAD }, ['f']],
  ['the server', { provider: 'cloud', reason: UNREAD }, ['a@x.example', 'team', 'b', 'f']],
  ['a copy', { provider: 'caldav', accountId: 'imap-c', calendarId: 'c', reason: 'cached_projection' }, []],
  ['one odd event', { provider: 'cloud', reason: 'event_date_unreadable' }, []],
  ['an unknown part', { provider: 'elsewhere', reason: UNREAD }, []],
])('results of the device are kept where the server could not read: %s', (_what, issue, keptIds) => {
  const merged = mergeCalendarSearch(answer([issue]), ON_DEVICE, SCOPES, 'UTC')
  expect(merged.hits.map(({ event }) => event.id)).toEqual(keptIds)
  expect(merged.hits.every(({ origin }) => origin === 'device')).toBe(true)
  expect(merged).toMatchObject({ serverReadNothing: false, deviceOnlyCount: keptIds.length })
})

test("an event is listed once, in the server's version, whichever name its calendar has there", () => {
  const [mine = exampleEvent(), team = exampleEvent()] = ON_DEVICE
  const byAlias = { ...mine, calendarId: 'primary', title: 'Moved', startTime: '2024-05-09T10:00:00Z' }
  const issues = [{ provider: 'google', accountId: 'gmail-a', reason: UNREAD }]
  const found = answer(issues, [byAlias, exampleEvent({ id: 'new' })])
  const merged = mergeCalendarSearch(found, [mine, team], SCOPES, 'UTC')
  expect(merged.hits.map(({ event, origin }) => [event.title, origin])).toEqual([
    [team.title, 'device'],
    ['Planning the garden', 'server'],
    ['Moved', 'server'],
  ])
  // Only 'new' is missing on the device, and only the team event is missing in the answer. The
  // moved event is on both sides and adds to neither count.
  expect(merged).toMatchObject({ serverOnlyCount: 1, deviceOnlyCount: 1 })
  // The row keeps its place and its key when the server's answer arrives.
  expect(merged.hits[2]?.key).toBe(deviceOnlyHits([mine], SCOPES)[0]?.key)
})

test('a server that could not read any calendar counts as not having answered', () => {
  const scopes = SCOPES.slice(0, 3)
  const issues = ['gmail-a', 'outlook-b'].map(accountId => ({ provider: 'cloud', accountId, reason: UNREAD }))
  // Two issues cover all three calendars, because the one for 'gmail-a' names no calendar and so
  // applies to both of its calendars. With all five scopes, 'imap-c' and 'feed' remain uncovered,
  // and one such calendar is enough for false.
  expect(mergeCalendarSearch(answer(issues), [], scopes, 'UTC').serverReadNothing).toBe(true)
  expect(mergeCalendarSearch(answer(issues), [], SCOPES, 'UTC').serverReadNothing).toBe(false)
})
