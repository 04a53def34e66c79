/*
 * Pins down which calendars count as shown, which are requested and which loaded events are drawn.
 * The fixtures start from a calendar and an event that pass every filter, and each case changes
 * only the fields under test. Calendar choices are keyed by account and calendar together, so the
 * account ids in the fixtures matter as much as the calendar ids.
 */
import { expect, test } from 'vitest'
import { calendarPrefKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { isCalendarShown, selectFetchCalendars, selectVisibleEvents } from './visible-events.ts'

/**
 * Selected and actually owned, so it shows by default even though it is not a primary calendar. A
 * case that overrides one of these fields therefore tests that field alone.
 */
const entry = (id: string, fields: Partial<CalendarEntry> = {}): CalendarEntry => ({
  id,
  accountId: 'gmail-a',
  name: id,
  isPrimary: false,
  isOwner: true,
  isActuallyOwned: true,
  isSelected: true,
  platform: 'google',
  canInvite: true,
  canReply: true,
  ...fields,
})

/**
 * The id is an address and not an alias such as `primary`, so this calendar can be named in a
 * request, and aliases in events have an id to resolve to.
 */
const PRIMARY = entry('ada@example.com', { isPrimary: true })
/**
 * Writes keys for `gmail-a` only: `hiding('team')` leaves a calendar `team` of `gmail-b`
 * untouched.
 */
const hiding = (...ids: readonly string[]) =>
  new Map(ids.map(id => [calendarPrefKey('gmail-a', id), false] as const))

// An undefined flag counts as not set, since the code compares with true. The last row has a
// subscription's platform but an IMAP account id, so it shows without being owned and still obeys
// the user's choice.
test.each<[boolean, Partial<CalendarEntry>]>([
  [true, { isPrimary: true, isSelected: false, isActuallyOwned: false }],
  [true, {}],
  [false, { isSelected: false }],
  [false, { isSelected: undefined }],
  [false, { isActuallyOwned: false }],
  [false, { isActuallyOwned: undefined }],
  [true, { isActuallyOwned: false, platform: 'caldav', accountId: 'imap-ada@example.com' }],
])('shown by default: %s for %o', (isShown, fields) => {
  const calendar = entry('team', fields)
  expect(isCalendarShown(calendar, new Map())).toBe(isShown)
  // The stored choice is the opposite of the default, so the result can only come from the choice.
  const choices = new Map([[calendarPrefKey(calendar.accountId, 'team'), !isShown]])
  expect(isCalendarShown(calendar, choices)).toBe(!isShown)
})

test.each<[boolean, Partial<CalendarEntry>]>([
  [true, { isActuallyOwned: undefined, platform: 'ics' }],
  [true, { isActuallyOwned: false, platform: 'caldav' }],
  [false, { isSelected: false, platform: 'caldav' }],
])('a subscription is shown as the server says, not the device: %s for %o', (isShown, fields) => {
  const calendar = entry('team', { accountId: 'source-club', ...fields })
  // Again the opposite of the expected result, but here the account id is not that of an IMAP
  // mailbox, so the choice must have no effect.
  const choices = new Map([[calendarPrefKey('source-club', 'team'), !isShown]])
  expect(isCalendarShown(calendar, choices)).toBe(isShown)
})

test('events are requested for visible calendars, or for all if these cannot be named', () => {
  const shared = entry('team', { accountId: 'gmail-b' })
  // `team` exists in two accounts, so its id appears once in `calendarIds` but twice in
  // `calendarScopes`, where the account tells the two apart.
  expect(selectFetchCalendars([PRIMARY, entry('team'), shared, entry('off')], hiding('off'))).toEqual({
    calendarIds: [PRIMARY.id, 'team'],
    calendarScopes: [
      { accountId: 'gmail-a', calendarId: PRIMARY.id },
      { accountId: 'gmail-a', calendarId: 'team' },
      { accountId: 'gmail-b', calendarId: 'team' },
    ],
  })
  // An empty roster, an alias in the roster, and a roster with nothing shown all give a request
  // without restriction. The alias has this effect even though its own calendar is hidden, because
  // the whole roster is searched for aliases.
  for (const [roster, choices] of [
    [[], new Map()],
    [[PRIMARY, entry('outlook_primary', { isSelected: false })], new Map()],
    [[entry('team')], hiding('team')],
  ] as const)
    expect(selectFetchCalendars(roster, choices)).toEqual({})
})

const SHARED = entry('boss', { isActuallyOwned: false })
/**
 * An empty set means that no account is enabled, unlike null, which turns the account check off.
 */
const SHOWN_OFF_ACCOUNT = { enabledAccountIds: new Set<string>() }

test.each<[boolean, string, Partial<CalendarEvent>, Partial<Parameters<typeof selectVisibleEvents>[1]>?]>([
  [true, 'an event', {}],
  [false, 'a declined one', { myResponseStatus: 'declined' }],
  [false, 'one of a hidden calendar', {}, { choices: hiding('team') }],
  [true, 'one of a calendar that is not listed', { calendarId: 'new' }],
  [false, 'one of a hidden calendar that is not listed', {}, { choices: hiding('team'), roster: [] }],
  [
    false,
    'one of the main calendar by its alias',
    { calendarId: 'primary' },
    { choices: hiding(PRIMARY.id) },
  ],
  [false, 'one without a calendar', { calendarId: undefined }, { choices: hiding(PRIMARY.id) }],
  [false, 'one of an account that is switched off', {}, SHOWN_OFF_ACCOUNT],
  [true, 'the same while no account is known', {}, { enabledAccountIds: null }],
  [true, "somebody's shared calendar", { calendarId: 'boss' }, SHOWN_OFF_ACCOUNT],
  [true, 'a subscription', { source: 'caldav', accountId: 'source-1' }, SHOWN_OFF_ACCOUNT],
  [
    false,
    'an IMAP mailbox that is switched off',
    { source: 'caldav', accountId: 'imap-1' },
    SHOWN_OFF_ACCOUNT,
  ],
])('visible: %s for %s', (isVisible, _, fields, filter) => {
  const event = exampleEvent(fields)
  // The row's filter is spread last and replaces whole fields: a row with its own `choices` also
  // loses the choice that shows `boss`.
  const shown = selectVisibleEvents([event], {
    roster: [PRIMARY, entry('team'), SHARED],
    choices: new Map([[calendarPrefKey('gmail-a', 'boss'), true]]),
    enabledAccountIds: new Set(['gmail-a']),
    ...filter,
  })
  expect(shown).toEqual(isVisible ? [event] : [])
})

test('a meeting in two mailboxes appears once, as long as one of them is shown', () => {
  const [one, other] = [exampleEvent({ accountId: 'gmail-b' }), exampleEvent()]
  const select = (copies: readonly CalendarEvent[], ...enabled: readonly string[]) =>
    selectVisibleEvents(copies, { roster: [], choices: new Map(), enabledAccountIds: new Set(enabled) })
  // With an empty roster neither copy is known to be in a main calendar, so the first one in the
  // list wins.
  expect(select([one, other], 'gmail-a', 'gmail-b')).toEqual([one])
  // Hidden and declined copies are dropped before duplicates are merged. Otherwise the first copy
  // could win and then vanish, taking the meeting with it.
  expect(select([one, other], 'gmail-a')).toEqual([other])
  expect(select([{ ...one, myResponseStatus: 'declined' }, other], 'gmail-a', 'gmail-b')).toEqual([other])

  // The alias puts both copies in main calendars without a roster. The hosted copy then wins
  // although it comes second.
  const invited = exampleEvent({ accountId: 'gmail-b', calendarId: 'primary' })
  const hosted = exampleEvent({ calendarId: 'primary', isOrganizer: true })
  expect(select([invited, hosted], 'gmail-a', 'gmail-b')).toEqual([hosted])
})

test("a meeting that is also in a colleague's calendar appears as the user's own", () => {
  const own = exampleEvent({ calendarId: PRIMARY.id, myResponseStatus: 'accepted' })
  const filter = { roster: [PRIMARY, SHARED], enabledAccountIds: new Set(['gmail-a']) }
  // The colleague's copy is listed first, so the user's own copy can only win by its rank and not
  // by its position.
  const select = (isBossShown: boolean, boss: Partial<CalendarEvent> = {}) =>
    selectVisibleEvents([exampleEvent({ calendarId: 'boss', readOnly: true, ...boss }), own], {
      ...filter,
      choices: new Map([[calendarPrefKey('gmail-a', 'boss'), isBossShown]]),
    })
  // In the last case the colleague has declined, which removes only the colleague's copy.
  expect([select(true), select(false), select(true, { myResponseStatus: 'declined' })]).toEqual([
    [own],
    [own],
    [own],
  ])
})
