/*
 * Checks which request a calendar card builds when it is saved. For an existing event, a request
 * is built before and after a change to the card, and the two are compared so that only the
 * differences remain. For proposals and new events, a text is written and parsed, and the built
 * request is examined directly. Both paths fill the card's state through one helper, and the tests
 * then change that state before they build again. The cases about time zones start from a Monday
 * evening in Tokyo.
 */
import { expect, test } from 'vitest'
import { parseQorcalFile, type QorcalAction } from '#shared/agent/calendar-action-file.ts'
import type { QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import type { CalendarEvent, WeekdayCode } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { type CardState, createCardState } from './card-state.ts'
import { buildConfirmPayload, type ConfirmRules } from './confirm-request.ts'
import { calendarEditIntent, hasCalendarChanges } from './edit-intent.ts'
import { calendarEventToQorcal } from './seeds.ts'

/**
 * Tokyo is nine hours ahead of UTC all year, so 19:00 here is 10:00 UTC. The expected times in
 * other zones follow from that.
 */
const ZONE = 'Asia/Tokyo'
const TIMES = { startLocal: '2024-05-06T19:00', endLocal: '2024-05-06T20:00', timeZone: ZONE }

/** Creates the state of a newly opened card, with the rules that follow from it. */
const openCard = (action: QorcalAction, isForm: boolean) => {
  const state = createCardState(action, { isForm })
  const { summary, location, description, attendees } = action
  const seeded = { ...TIMES, description: description ?? '', location: location ?? '' }
  Object.assign(state.edited, { ...seeded, summary, attendees: attendees.join(', ') })
  // The title and the guests stay empty in the baseline. The times, the zone, the description and
  // the location equal the form's until a test changes one side.
  Object.assign(state.baseline, seeded)
  state.optionalAttendees = new Set(action.optionalAttendees)
  // Reads the state at the time of the call, so a test can change the state and build again. The
  // given rules come last and replace the defaults.
  const build = (rules: Partial<ConfirmRules> = {}) =>
    buildConfirmPayload(state, {
      verb: action.action,
      action,
      platform: action.provider ?? 'google',
      location: state.edited.location,
      targetCalendarId: '',
      offeredPermissions: ['guestsCanModify'],
      isViriroroCallOffered: false,
      ...rules,
    })
  return { state, build }
}

/** What saving sends for an edited event, without the fields that only identify it. */
const intentOf = (
  change: (state: CardState) => void,
  event: Partial<CalendarEvent> = {},
  rules: Partial<ConfirmRules> = {},
) => {
  const guests = ['ann@example.com', 'ben@example.com'].map(email => ({ email, optional: false }))
  const { state, build } = openCard(
    calendarEventToQorcal(exampleEvent({ location: 'Garden', attendees: guests, ...event }), 'modify', ZONE),
    true,
  )
  // Must be built before the change, because the change alters the same state object. It also uses
  // the default rules, so a scope given by a test affects only the second request.
  const baseline = build()
  change(state)
  const intent = calendarEditIntent(build(rules), baseline, state.explicitRoles)
  // The fields that identify the event are taken out, so each test compares only real changes. Any
  // key that remains must also make hasCalendarChanges true, even if its value is undefined.
  const { action, platform, eventId, etag, account, calendarId, scope, ...changes } = intent
  expect({ action, platform, eventId, calendarId }).toEqual({
    action: 'modify',
    platform: event.source ?? 'google',
    eventId: 'event',
    calendarId: 'team',
  })
  expect(hasCalendarChanges(intent)).toBe(Object.keys(changes).length > 0)
  return changes
}

const editing = (fields: Partial<CardState['edited']>) => (state: CardState) => {
  Object.assign(state.edited, fields)
}

const WEEKLY = { frequency: 'weekly', interval: 1, weekdays: ['MO'] } as const
const AT_SEVEN = { startTime: '2024-05-06T19:00:00', timezone: ZONE }

// Some changes bring other fields along: a new end also sends the unchanged start and the zone,
// and a new repetition sends both times. Removing the repetition sends no times. For whole days,
// the end is the last day itself, so one day has the same date twice.
test.each<[what: string, change: Partial<CardState['edited']>, sent: Partial<QorcalConfirmPayload>]>([
  ['nothing', {}, {}],
  ['the title', { summary: 'Lunch' }, { title: 'Lunch' }],
  ['the end', { endLocal: '2024-05-06T21:00' }, { ...AT_SEVEN, endTime: '2024-05-06T21:00:00' }],
  [
    'whole days',
    { allDay: true },
    { isAllDay: true, startTime: '2024-05-06', endTime: '2024-05-06', timezone: ZONE },
  ],
  ['no place', { location: '' }, { location: '' }],
  [
    'a description',
    { description: '<p>Hi</p>' },
    { description: '<p>Hi</p>', descriptionContentType: 'html' },
  ],
  ['no repetition', { recurrence: null }, { recurrence: null }],
  [
    'a repetition, by the clock of the form',
    { recurrence: WEEKLY },
    { ...AT_SEVEN, endTime: '2024-05-06T20:00:00', recurrence: WEEKLY },
  ],
  ['a colour', { eventColorId: '3' }, { colorId: '3' }],
  ['a meeting', { addOnlineMeeting: true }, { addOnlineMeeting: true }],
])('saving an edited event sends only the changes: %s', (_, change, sent) => {
  expect(intentOf(editing(change))).toEqual(sent)
})

test('cleared fields of an event are sent as empty', () => {
  // The form's fields are already empty, so filling the baseline is enough to make them count as
  // cleared. A colour of null in the form is then sent as an empty string.
  const clear = (state: CardState) => {
    Object.assign(state.baseline, { description: 'Old', eventColorId: '3', addOnlineMeeting: true })
  }
  expect(intentOf(clear)).toEqual({
    description: '',
    descriptionContentType: 'html',
    colorId: '',
    addOnlineMeeting: false,
  })
})

test('a series keeps its own title and location when an occurrence is saved for the whole series', () => {
  const changed = editing({ description: 'New' })
  // The comparison is exact, so a title or location in the request would fail the test.
  expect(intentOf(changed, { recurring: true }, { scope: 'all' })).toEqual({
    description: 'New',
    descriptionContentType: 'html',
  })
})

// The new start of 20:00 in Tokyo is 11:00 UTC and 13:00 in Berlin, which has summer time in May.
// An Outlook series gets the UTC times, and a zone name that cannot be used falls back to the
// form's zone.
test.each<[string, Partial<CalendarEvent>, Partial<ConfirmRules>, Partial<QorcalConfirmPayload>]>([
  [
    'of a series',
    {},
    { scope: 'all' },
    { startTime: '2024-05-06T13:00:00', endTime: '2024-05-06T14:00:00', timezone: 'Europe/Berlin' },
  ],
  ['of one date', {}, { scope: 'single' }, { timezone: ZONE }],
  [
    'of an Outlook series, which keeps its own,',
    { source: 'outlook' },
    { scope: 'all' },
    { startTime: '2024-05-06T11:00:00.000Z', endTime: '2024-05-06T12:00:00.000Z', timezone: 'UTC' },
  ],
  [
    'of a series in a zone that only its server knows',
    { timeZone: 'Customized' },
    { scope: 'all' },
    { timezone: ZONE },
  ],
])('new times %s are sent in the zone in which the event repeats', (_, event, rules, sent) => {
  const later = editing({ startLocal: '2024-05-06T20:00', endLocal: '2024-05-06T21:00' })
  const series = { recurring: true, timeZone: 'Europe/Berlin', ...event }
  expect(intentOf(later, series, rules)).toMatchObject(sent)
  // A zone that differs from the baseline's is the user's own choice and wins in each of these
  // cases, even over the zone of the series.
  expect(intentOf(editing({ timeZone: 'UTC' }), series, rules)).toMatchObject({ timezone: 'UTC' })
})

// Pago Pago is eleven hours behind UTC, so 18:00 on Monday in Tokyo is 22:00 on Sunday there.
// Monday and Wednesday therefore become Sunday and Tuesday, listed with Sunday last. Monthly rules
// cannot be shifted like this: when the first Monday is the 1st, the Sunday before it belongs to
// the previous month.
test.each<[what: string, change: Partial<CardState['edited']>, sent: Partial<QorcalConfirmPayload>]>([
  [
    'keeps its clock when its hour and days change',
    {
      startLocal: '2024-05-06T18:00',
      endLocal: '2024-05-06T19:00',
      recurrence: { ...WEEKLY, weekdays: ['MO', 'WE'] },
    },
    {
      startTime: '2024-05-05T22:00:00',
      endTime: '2024-05-05T23:00:00',
      timezone: 'Pacific/Pago_Pago',
      recurrence: { ...WEEKLY, weekdays: ['TU', 'SU'] },
    },
  ],
  [
    'gets that of the form for the first Monday of a month, which is no first Sunday there',
    { recurrence: { ...WEEKLY, frequency: 'monthly', index: 'first' } },
    { ...AT_SEVEN, recurrence: { ...WEEKLY, frequency: 'monthly', index: 'first' } },
  ],
  [
    'gets that of the form for a day of the month, which can be the last of another month there',
    { recurrence: { frequency: 'monthly', interval: 1 } },
    { ...AT_SEVEN, recurrence: { frequency: 'monthly', interval: 1 } },
  ],
])('a series that falls on another day in its own zone %s', (_, change, sent) => {
  const changeRule = (state: CardState) => {
    // The seeded card has no repetition, so the old rule is set here for the new one to be
    // compared with.
    state.baseline.recurrence = WEEKLY
    Object.assign(state.edited, change)
  }
  const series = { recurring: true, timeZone: 'Pacific/Pago_Pago' }
  expect(intentOf(changeRule, series, { scope: 'all' })).toMatchObject(sent)
})

test("an Outlook series that fell on another day in its own zone takes over the form's zone once the user chooses the form's day", () => {
  const onDays = (before: readonly WeekdayCode[], now: readonly WeekdayCode[]) =>
    intentOf(
      ({ baseline, edited }) => {
        baseline.recurrence = { ...WEEKLY, weekdays: before }
        edited.recurrence = { ...WEEKLY, weekdays: now }
      },
      { source: 'outlook', recurring: true },
      { scope: 'all' },
    )
  // The form shows a Monday, but the old rule says Sunday. Choosing Monday makes the form's clock
  // the right one, so its times and zone are sent.
  expect(onDays(['SU'], ['MO'])).toMatchObject(AT_SEVEN)
  // Here the form's Monday is not chosen, and in the next case it was already in the rule, so the
  // series keeps its zone.
  expect(onDays(['SU'], ['SU', 'WE'])).not.toHaveProperty('timezone')
  expect(onDays(['MO'], ['MO', 'WE'])).not.toHaveProperty('timezone')
})

test('added and removed guests are sent separately, and only a CalDAV server gets the whole list', () => {
  const changeGuests = (state: CardState) => {
    state.edited.attendees = 'ann@example.com, Cy <CY@example.com>, dee@example.com'
    state.optionalAttendees = new Set(['ann@example.com'])
    // Ann is already invited, but her new role puts her among the additions. Cy has no chosen
    // role, so only the address is sent, in lower case and without the name.
    state.explicitRoles = new Set(['ann@example.com', 'dee@example.com'])
  }
  const ann = { email: 'ann@example.com', optional: true }
  const dee = { email: 'dee@example.com', optional: false }
  expect(intentOf(changeGuests)).toEqual({
    attendeeChanges: { add: [ann, 'cy@example.com', dee], remove: ['ben@example.com'] },
  })
  expect(intentOf(changeGuests, { source: 'caldav' })).toEqual({ attendees: [ann, 'cy@example.com', dee] })
})

test('a guest who was added twice is invited once', () => {
  const attendees = 'Zoe <Zoe@Example.com>, ben@example.com, zoe@example.com, Room 5, ben@example.com'
  // The helper is declared further down, which works because the test's body runs only after the
  // whole module has been evaluated.
  const { build } = proposal({ action: 'create', attendees })
  // The first mention decides the position. An entry without an address, such as the room, is kept
  // as written.
  expect(build().attendees).toEqual(['zoe@example.com', 'ben@example.com', 'Room 5'])
})

/**
 * Goes through the real parser, so that a field missing from the text counts as not stated. The
 * default event id can be replaced by the given values.
 */
const proposal = (values: Readonly<Record<string, string>>, isForm = false) => {
  const text = Object.entries({ 'event-id': 'e1', ...values })
    .map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
    .join('\n')
  const action = parseQorcalFile(text)
  if (!action) throw new Error('no action')
  return openCard(action, isForm)
}

test('a proposal sends only what it states, and can only add guests if it does not name the existing ones', () => {
  const { state, build } = proposal({ action: 'modify', summary: 'Lunch' })
  state.edited.attendees = 'ann@example.com, ben@example.com'
  const request = build()
  expect(request).toMatchObject({
    title: 'Lunch',
    description: null,
    location: null,
    startTime: null,
    endTime: null,
    timezone: null,
    attendeeChanges: { add: ['ann@example.com', 'ben@example.com'], remove: [] },
  })
  // The list must be missing altogether, because a partial list could be taken for the complete
  // one.
  expect(Object.keys(request)).not.toContain('attendees')
  // Markup without any text counts as no description, so it must not overwrite the event's own.
  state.edited.description = '<div><br></div>'
  expect(build().description).toBeNull()
  state.edited.description = '<div>Bring boots</div>'
  expect(build()).toMatchObject({ description: '<div>Bring boots</div>', descriptionContentType: 'html' })
  // Guests that are stated as empty are sent as an empty list, unlike guests that are not
  // mentioned.
  expect(proposal({ action: 'modify', attendees: '' }).build()).toMatchObject({ attendees: [] })
  expect(proposal({ action: 'modify', 'start-time': '2024-05-06T19:00' }).build()).toMatchObject(AT_SEVEN)
})

test('a new event has the same id in every attempt, and sends everything that was chosen', () => {
  const { state, build } = proposal({ action: 'create', summary: 'Lunch' }, true)
  state.reminder.choice = 30
  state.guestPermissions = { ...state.guestPermissions, guestsCanModify: true }
  const request = build({ targetCalendarId: 'team' })
  expect(request).toMatchObject({
    calendarId: 'team',
    recurrence: null,
    colorId: null,
    draftId: expect.stringMatching(/^qorcal-/),
    reminder: { mode: 'custom', minutesBefore: 30 },
    guestPermissions: { guestsCanModify: true },
  })
  // The id is stored in the state and not made anew by each build.
  expect(build().draftId).toBe(request.draftId)
})

test('an all-day absence ends at the start of the next day, and declines nothing by default', () => {
  const { state, build } = proposal({ action: 'create' }, true)
  Object.assign(state.edited, {
    allDay: true,
    startLocal: '2024-06-03T00:00',
    endLocal: '2024-06-04T00:00',
    oooDeclineMessage: ' Away ',
  })
  // The form's event type is still the default, so this rule alone turns the request into an
  // absence. The last day is 4 June, so the end is midnight on 5 June, sent as a timed event with
  // its own all-day mark. The message is held back while declining is off.
  const request = build({ outOfOffice: { canDecline: true } })
  expect(request).toMatchObject({
    eventType: 'out_of_office',
    startTime: '2024-06-03T00:00:00',
    endTime: '2024-06-05T00:00:00',
    isAllDay: false,
    oooAllDay: true,
    oooAutoDecline: 'none',
    oooDeclineMessage: null,
    attendees: [],
  })
  state.edited.oooDeclineOn = true
  expect(build({ outOfOffice: { canDecline: true } })).toMatchObject({
    oooAutoDecline: 'new',
    oooDeclineMessage: 'Away',
  })
  // The switch is still on, but a calendar that cannot decline gets "none".
  expect(build({ outOfOffice: { canDecline: false } }).oooAutoDecline).toBe('none')
})
