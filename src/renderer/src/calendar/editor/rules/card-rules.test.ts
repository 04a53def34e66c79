/*
 * Runs the card rules on small hand-made cards and checks either the card's state or the request
 * that buildConfirmPayload makes from it. Most tests start from openProposal, which parses an
 * action file and seeds the card, or from openNewEvent, which adds two accounts and a CalDAV
 * calendar to such a card. The rule functions then change card.state in place, so the order of
 * calls within a test matters. The calendar is a partial object behind a cast: a test whose path
 * reaches another calendar method has to supply it first.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import { parseQorcalFile, type QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { presetRule } from '#shared/calendar/recurrence.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarEvent, RecurringScope } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { createCardState } from '../card-state.ts'
import { buildConfirmPayload, isRecurrenceChanged } from '../confirm-request.ts'
import { calendarEventToQorcal } from '../seeds.ts'
import type { Card } from './card-mode.ts'
import { confirmRulesOf } from './confirm-rules.ts'
import { chosenTargetLabel, isTargetAvailable, pickTarget } from './create-targets.ts'
import { hasUnreachableGuest, setAttendeeOptional } from './guest-rules.ts'
import { effectiveLocation, splitLocation } from './location-field.ts'
import { selectEventType } from './out-of-office.ts'
import { setRecurrence, shownRecurrence } from './recurrence-rules.ts'
import { asksScope, chosenScope, offeredScopes, setScope } from './scopes.ts'
import { completeTimes, seedCard } from './seeding.ts'
import { hasWritten, isProposalEdited } from './unsaved-changes.ts'

const LINK = 'https://zoom.us/j/123456789'

// The link may stand last, first, in the middle or alone, and its separator goes with it. Line
// breaks in an address become commas in the field, which is why the fourth text cannot be rebuilt
// from its parts.
test.each([
  [`Garden, ${LINK}`, 'Garden'],
  [`${LINK}; Garden`, 'Garden'],
  [`House, ${LINK}, Garden`, 'House, Garden'],
  [`House\nGarden Street 1\n10115 Berlin\n${LINK}`, 'House, Garden Street 1, 10115 Berlin'],
  [LINK, ''],
])(
  'the link in "%s" is shown apart, and the place stays as it came until it is changed',
  (whole, address) => {
    const seeded = splitLocation(whole)
    expect(seeded).toEqual({ location: address, meetingLink: LINK })
    const state = createCardState(null, { isForm: true })
    Object.assign(state.edited, seeded)
    // The text as it came is kept beside the split fields. An untouched place can then be sent
    // with its own line breaks and separators, which the split has lost.
    Object.assign(state.baseline, seeded, { wholeLocation: whole })
    expect(effectiveLocation(state)).toBe(whole)
    state.edited.location = 'Library'
    // Once the place differs, the text is put together anew, with the link behind the place.
    expect(effectiveLocation(state)).toBe(`Library, ${LINK}`)
    // A new online meeting brings its own link, so the old one is no longer sent with the place.
    state.edited.addOnlineMeeting = true
    expect(effectiveLocation(state)).toBe('Library')
  },
)

/**
 * Takes the same path as a file of the assistant: parse, create the state, seed it. Setting isForm
 * to false makes the card a proposal rather than a form that the user opened.
 */
const openProposal = (content: string): Card => {
  // With no calendar sources and no account, a card from here has no CalDAV target and no absence
  // support until a test adds them.
  const card = {
    state: createCardState(parseQorcalFile(content), { isForm: false }),
    calendar: { referenceTz: 'UTC', calendarSources: [], outOfOfficeCapability: () => null },
    hasNewerFeatures: () => true,
  } as unknown as Card
  seedCard(card)
  return card
}

test('a proposal without a start does not move the event, and its card shows no time', () => {
  const content = `<qorcal-action>modify</qorcal-action><qorcal-event-id>event</qorcal-event-id>
    <qorcal-end-time>2024-05-06T10:00</qorcal-end-time>`
  const card = openProposal(content)
  const rules = confirmRulesOf(card)
  // The end from the file is dropped too, because an end without a start would leave half a time
  // range. Empty fields become null in the request, which leaves the event's own times alone.
  expect(card.state.edited).toMatchObject({ startLocal: '', endLocal: '' })
  expect(rules && buildConfirmPayload(card.state, rules)).toMatchObject({ startTime: null, endTime: null })
})

// 09:20 UTC is 18:20 in Tokyo, so the next full hour there is 19:00. Rounding in the calendar's
// reference zone, UTC, would give 10:00 instead.
test('a proposed event without a time starts at the next full hour of its own zone', () => {
  vi.useFakeTimers({ now: Date.parse('2024-05-06T09:20:00Z') })
  // Restores the real clock even when the assertion fails, so that later tests do not run at the
  // frozen time.
  onTestFinished(() => void vi.useRealTimers())
  const content =
    '<qorcal-action>create</qorcal-action><qorcal-time-zone-name>Asia/Tokyo</qorcal-time-zone-name>'
  expect(openProposal(content).state.edited).toMatchObject({
    startLocal: '2024-05-06T19:00',
    timeZone: 'Asia/Tokyo',
  })
})

/**
 * For an all-day event the request names the last day itself: an end at midnight on 13 June is
 * sent as 12 June.
 */
const FROM_10_TO_12 = { isAllDay: true, startTime: '2024-06-10', endTime: '2024-06-12' }

// The stored event covers 3, 4 and 5 June. A start alone keeps that length of three days, so 10
// June leads to 12 June; an end alone keeps the start on 3 June. Times from midnight to midnight
// count as whole days, also when they are midnight only in the named zone: 22:00 UTC is 00:00 in
// Berlin in June. Only a range within a day, 14:00 to 15:00, turns the event into a timed one.
test.each<[times: Readonly<Record<string, string>>, sent: object]>([
  [{ 'start-time': '2024-06-10' }, FROM_10_TO_12],
  [{ 'start-time': '2024-06-10', 'all-day': 'true' }, FROM_10_TO_12],
  [{ 'start-time': '2024-06-10T00:00', 'end-time': '2024-06-13T00:00' }, FROM_10_TO_12],
  [{ 'start-time': '2024-06-10 00:00', 'end-time': '2024-06-13 00:00' }, FROM_10_TO_12],
  [
    {
      'start-time': '2024-06-09T22:00:00Z',
      'end-time': '2024-06-12T22:00:00Z',
      'time-zone-name': 'Europe/Berlin',
    },
    FROM_10_TO_12,
  ],
  [{ 'end-time': '2024-06-07' }, { isAllDay: true, startTime: '2024-06-03', endTime: '2024-06-07' }],
  [
    { 'start-time': '2024-06-10T14:00', 'end-time': '2024-06-10T15:00' },
    { isAllDay: false, startTime: '2024-06-10T14:00:00', endTime: '2024-06-10T15:00:00' },
  ],
])('an all-day event follows a proposal of %j, and is otherwise unchanged', (times, sent) => {
  const content = Object.entries({ action: 'modify', 'event-id': 'event', ...times })
    .map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
    .join('\n')
  const card = openProposal(content)
  // The end is exclusive here, unlike in the request: midnight on 6 June closes 5 June.
  const days = { allDay: true, startTime: '2024-06-03T00:00:00', endTime: '2024-06-06T00:00:00' }
  completeTimes(card, exampleEvent(days))
  // When the network returns meanwhile, the event is read twice.
  completeTimes(card, exampleEvent(days))
  const rules = confirmRulesOf(card)
  expect(rules && buildConfirmPayload(card.state, rules)).toMatchObject(sent)
  // Times filled in from the event must not look like changes made by the user.
  expect(isProposalEdited(card.state)).toBe(false)
})

// The choices live in different places: the target, the scope and the notification are kept
// outside the edited fields, so comparing those fields alone would miss them.
test.each<[what: string, change: (card: Card) => void]>([
  ['the calendar', card => pickTarget(card, 'caldav:team')],
  ['how much of the series it reaches', ({ state }) => setScope(state, 'all')],
  [
    'whose online meeting it has',
    ({ state }) => void Object.assign(state.edited, { onlineMeetingProvider: 'viriroro' }),
  ],
  ['that a guest need not come', ({ state }) => setAttendeeOptional(state, 'ben@example.com', true)],
  ['that nobody hears of it', ({ state }) => void Object.assign(state, { notifyAttendees: false })],
])('a proposal counts as changed once the user has chosen %s', (_what, change) => {
  const card = openProposal('<qorcal-action>create</qorcal-action>')
  // Checked before the change as well, since seeding already fills fields and must not count as an
  // edit.
  expect(isProposalEdited(card.state)).toBe(false)
  change(card)
  expect(isProposalEdited(card.state)).toBe(true)
})

const GMAIL = { id: 'gmail-a', email: 'ada@example.com', platform: 'gmail' } as Account
const OUTLOOK = { id: 'outlook-a', email: 'ada@work.example', platform: 'outlook' } as Account

/** Opens a new event in the Gmail mailbox. Only the Outlook mailbox supports absences. */
const openNewEvent = (): Card => {
  // The accounts have to be in the state before pickTarget runs, because it ignores a key whose
  // account it cannot find.
  const card = openProposal('<qorcal-action>create</qorcal-action>')
  const team = { calendarId: 'team', name: 'Team', enabled: true, supportsEvents: true, canCreate: true }
  Object.assign(card.calendar, {
    calendarSources: [{ sourceId: 's', kind: 'caldav', status: 'active', calendars: [team] }],
    // Without a calendar account, the platform is derived from the mailbox, so gmail becomes
    // google.
    calendarAccountFor: () => undefined,
    outOfOfficeCapability: (id: string) => (id === OUTLOOK.id ? 'full' : null),
  })
  card.state.accounts = [GMAIL, OUTLOOK]
  // Nothing follows the bar, which stands for the account's default calendar.
  pickTarget(card, `account:${GMAIL.id}|`)
  return card
}

test('a proposal for a deleted calendar lets the user choose another', () => {
  const card = openProposal(`<qorcal-action>create</qorcal-action><qorcal-provider>caldav</qorcal-provider>
    <qorcal-calendar-id>gone</qorcal-calendar-id>`)
  // Until the lookup of accounts is done, the label stays empty whatever else is known. Setting
  // this lets the next checks depend on the calendar lists alone.
  card.state.isAccountLookupDone = true
  // Without another calendar, the card instead says that a calendar is missing.
  expect(chosenTargetLabel(card)).toBe('')
  const team = { calendarId: 'team', name: 'Team', enabled: true, supportsEvents: true, canCreate: true }
  const server = { sourceId: 's', kind: 'caldav', status: 'active', calendars: [team] }
  Object.assign(card.calendar, { calendarSources: [server], calendarSourcesLoading: true })
  // The calendar's name may still be loading.
  expect(chosenTargetLabel(card)).toBe('')
  Object.assign(card.calendar, { calendarSourcesLoading: false })
  // The lists are loaded and none contains the calendar, so its id serves as the label. The menu
  // then has something to show, and the user can open it.
  expect(chosenTargetLabel(card)).toBe('gone')
  pickTarget(card, 'caldav:team')
  expect(isTargetAvailable(card)).toBe(true)
})

test('saved guest permissions return after choosing a calendar that does not support them, and back', () => {
  // Saved permissions are filed under platform and address together, so the Gmail account is found
  // as google.
  const saved = { 'google:ada@example.com': { guestsCanSeeOtherGuests: false } }
  applyConfirmed({ calendarGuestPermissionDefaults: saved })
  // The preferences are shared by all tests in this module, so they are emptied again afterwards.
  onTestFinished(() => applyConfirmed({ calendarGuestPermissionDefaults: {} }))
  const card = openNewEvent()
  pickTarget(card, 'caldav:team')
  // The card still holds the Gmail account while a CalDAV calendar is chosen. Going back must
  // nevertheless count as a change of account, or the saved permissions would not be loaded again.
  pickTarget(card, `account:${GMAIL.id}|`)
  expect(card.state.guestPermissions.guestsCanSeeOtherGuests).toBe(false)
})

test('an event loses its colour when it becomes an absence in another mailbox', () => {
  const card = openNewEvent()
  card.state.edited.eventColorId = '3'
  // The Gmail mailbox has no support for absences, so choosing this type moves the card to the
  // Outlook account.
  selectEventType(card, 'out_of_office')
  expect([card.state.account?.id, card.state.edited.eventColorId]).toEqual([OUTLOOK.id, null])
})

test('an absence that becomes an ordinary event again returns to its calendar, unless the user has chosen another', () => {
  const card = openNewEvent()
  // Switches to an absence and back, optionally choosing a calendar in between, and returns where
  // the card ends up.
  const lookAtTimeAway = (chosenThere?: string) => {
    selectEventType(card, 'out_of_office')
    if (chosenThere) pickTarget(card, chosenThere)
    selectEventType(card, 'default')
    return [card.state.account?.id, card.state.targetCalendarId]
  }
  pickTarget(card, 'caldav:team')
  expect(lookAtTimeAway()).toEqual([GMAIL.id, 'team'])
  // The first round trip has restored the team calendar, so this one starts from the same place. A
  // choice made during the absence discards the remembered calendar, and the card stays in
  // Outlook.
  expect(lookAtTimeAway(`account:${OUTLOOK.id}|`)).toEqual([OUTLOOK.id, ''])
})

// The start is 20:00 on 6 May. Ends four and five hours later are kept although they fall on the
// next day. An end three days and an hour later keeps only its time of day, 21:00, on the day of
// the start.
test.each([
  ['2024-05-07T00:00', '2024-05-07T00:00'],
  ['2024-05-07T01:00', '2024-05-07T01:00'],
  ['2024-05-09T21:00', '2024-05-06T21:00'],
])('an absence until %s that becomes an ordinary event again ends at %s', (endLocal, expected) => {
  const card = openNewEvent()
  selectEventType(card, 'out_of_office')
  Object.assign(card.state.edited, { startLocal: '2024-05-06T20:00', endLocal })
  selectEventType(card, 'default')
  expect(card.state.edited.endLocal).toBe(expected)
})

test('an absence that becomes an ordinary event again keeps the online meeting that the user added', () => {
  const card = openNewEvent()
  const isMeetingAsked = () => {
    const rules = confirmRulesOf(card)
    return rules && buildConfirmPayload(card.state, rules).addOnlineMeeting
  }
  // The touched flag marks the switch as the user's own choice, which has to outlast the absence.
  Object.assign(card.state, { action: { ...card.state.action, typeMenu: true }, isMeetingTouched: true })
  card.state.edited.addOnlineMeeting = true
  selectEventType(card, 'out_of_office')
  // The request leaves the meeting out for as long as the event is an absence, whatever the user
  // asked for before.
  expect(isMeetingAsked()).toBe(false)
  selectEventType(card, 'default')
  expect(isMeetingAsked()).toBe(true)
})

// An absence that declines nothing gets a default text, ready for when declining is switched on.
// One that already declines without a message shows an empty field, so that saving does not add a
// text nobody wrote.
test.each<[stored: 'none' | 'new', shown: object]>([
  ['none', { oooDeclineOn: false, oooDeclineMessage: expect.stringMatching(/./) }],
  ['new', { oooDeclineOn: true, oooDeclineMessage: '' }],
])('an absence without a message that declines "%s" opens with %j', (autoDecline, shown) => {
  const outOfOffice = { autoDecline, declineMessage: null } as CalendarEvent['outOfOffice']
  const event = exampleEvent({ eventType: 'out_of_office', outOfOffice })
  const action = calendarEventToQorcal(event, 'modify', 'UTC')
  // Only the state is replaced; the calendar and its absence support stay those of the new event.
  const card = { ...openNewEvent(), state: createCardState(action, { isForm: true }) }
  seedCard(card)
  expect(card.state.edited).toMatchObject(shown)
})

test('closing a form loses typed text, but a default title does not count as typed', () => {
  const created = openNewEvent()
  selectEventType(created, 'out_of_office')
  // The default title of the absence is a change, but not typed text: the two modes of hasWritten
  // differ just here.
  expect([hasWritten(created, false), hasWritten(created, true)]).toEqual([false, true])
  created.state.edited.location = 'Pier 4'
  expect(hasWritten(created, false)).toBe(true)

  const event = calendarEventToQorcal(exampleEvent(), 'modify', 'UTC')
  const opened = { ...openNewEvent(), state: createCardState(event, { isForm: true }) }
  seedCard(opened)
  expect(hasWritten(opened, false)).toBe(false)
  opened.state.edited.startLocal = '2024-05-07T09:00'
  expect(hasWritten(opened, false)).toBe(true)

  const deletion = calendarEventToQorcal(exampleEvent(), 'delete', 'UTC')
  const cancelling = { ...openNewEvent(), state: createCardState(deletion, { isForm: true }) }
  seedCard(cancelling)
  expect(hasWritten(cancelling, false)).toBe(false)
  // The note lies in the state itself, outside the edited fields, and still counts as typed.
  cancelling.state.cancelNote = 'The shed is flooded'
  expect(hasWritten(cancelling, false)).toBe(true)
})

const ALL = ['single', 'following', 'all'] as const
const SERIES = calendarEventToQorcal(exampleEvent({ recurring: true }), 'modify', 'UTC')

// An empty list means that the card does not ask at all. A proposal may not know whether its event
// repeats, so null still asks while false does not. Edits leave out the following events even
// where the calendar supports them, whereas deleting offers all three.
test.each<[what: string, action: Partial<QorcalAction>, isForm: boolean, offered: readonly RecurringScope[]]>(
  [
    ['an edit', {}, true, ['single', 'all']],
    ['a proposal of the assistant', { recurring: null }, false, ALL],
    ['a single event', { recurring: false }, true, []],
    ['an edit in Outlook', { provider: 'outlook', supportedActionScopes: ALL }, true, ['single', 'all']],
    ['deleting', { action: 'delete' }, true, ALL],
    ['taking an invitation away', { action: 'delete', deleteMode: 'remove-from-mine' }, true, []],
    ['an answer', { action: 'respond' }, true, []],
    ['an answer on a CalDAV server', { action: 'respond', provider: 'caldav' }, true, ['all']],
    [
      'adding guests in place',
      { action: 'forward', attendeeForward: true, forwardInPlace: true },
      true,
      ['single', 'all'],
    ],
  ],
)('%s offers the scopes that the calendar supports', (_what, fields, isForm, offered) => {
  const state = createCardState({ ...SERIES, ...fields }, { isForm })
  // These rules get no calendar and no seeding: they work from the action and the form flag.
  const card = { state, hasNewerFeatures: () => true } as Card
  expect(asksScope(card) ? offeredScopes(card) : []).toEqual(offered)
})

test.each([
  ['names its weekday', ['MO']],
  ['names no weekday', undefined],
] as const)('a rule that %s can be changed and changed back without a trace', (_what, weekdays) => {
  // 6 May 2024 is a Monday, so a weekly rule without weekdays means the same as one that names MO.
  const recurrenceRule = { frequency: 'weekly', interval: 1, weekdays } as const
  const state = createCardState({ ...SERIES, recurrenceRule }, { isForm: true })
  const card = { state, hasNewerFeatures: () => true } as Card
  seedCard(card)
  const offeredBefore = offeredScopes(card)

  setRecurrence(card, presetRule('daily', state.edited.startLocal))
  setScope(state, 'all')
  setScope(state, 'following')
  // While the rule is changed, the following events can be chosen, though an unchanged edit does
  // not offer them.
  expect(chosenScope(card)).toBe('following')
  setRecurrence(card, presetRule('weekly', state.edited.startLocal))

  expect(offeredScopes(card)).toEqual(offeredBefore)
  // Changing the rule back withdraws that offer, so the choice has to fall back to a scope that is
  // still on the list.
  expect(offeredBefore).toContain(chosenScope(card))
  // The preset names its weekday while the stored rule may not. The comparison must treat both as
  // equal, or an untouched series would be rewritten.
  expect(isRecurrenceChanged(state)).toBe(false)

  // Moved to another day, the event can still repeat on its old weekday.
  state.edited.startLocal = '2024-05-07T10:00'
  setRecurrence(card, presetRule('weekly', '2024-05-06'))
  expect(shownRecurrence(card)).toMatchObject({ weekdays: ['MO'] })
})

// A name without an address passes only if the stored event already has it, as with a room. A new
// event has no earlier guests, so the same name is refused there although the action lists it.
test.each<[what: string, action: Partial<QorcalAction>, typed: string, isRefused: boolean]>([
  ['a room that the event has already', {}, 'Room 5, ben@example.com', false],
  ['a name that was typed', {}, 'Room 5, Ben', true],
  ['a guest of a new event', { action: 'create' }, 'Room 5', true],
])('%s without an e-mail address', (_what, fields, typed, isRefused) => {
  const state = createCardState({ ...SERIES, attendees: ['Room 5'], ...fields }, { isForm: true })
  state.edited.attendees = typed
  expect(hasUnreachableGuest(state)).toBe(isRefused)
})

test.each([
  [true, 'is listed', 'gmail-a', ['main', 'team']],
  [false, 'is gone', 'gmail-a', ['main']],
  [true, 'belongs to an account whose provider could not list any', 'gmail-a', []],
  [false, 'is gone, and of no account', undefined, []],
])('creating in a calendar is possible: %s when it %s', (isPossible, _case, accountId, ids) => {
  const card = openProposal('<qorcal-action>create</qorcal-action>')
  // The other account always has a calendar, which must not make the chosen account's list look
  // filled.
  const listed = [{ accountId: 'outlook-b', id: 'other' }, ...ids.map(id => ({ accountId: 'gmail-a', id }))]
  Object.assign(card.calendar, { providerCalendars: listed })
  // The roster has to be ready, because otherwise every target counts as available before any list
  // is compared.
  Object.assign(card.state, {
    account: accountId && { id: accountId },
    targetCalendarId: 'team',
    calendarRoster: 'ready',
  })
  expect(isTargetAvailable(card)).toBe(isPossible)
})
