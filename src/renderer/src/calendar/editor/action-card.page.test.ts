/*
 * Drives the action card as a user would, against a simulated server. `openCard` takes either a
 * ready event or the text of a qorcal file, and as its second argument what the server has stored
 * and how it misbehaves. The server then lists the confirmed requests in `confirmed` and the
 * smaller changes, such as reminders, in `updates`, while `results` receives the actions that the
 * card reports as done. Tests steer it while the card is open: `refusal` makes confirmations fail,
 * and a `background` promise holds back what the card loads after it has opened.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { nextTick } from 'vue'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { parseQorcalFile } from '#shared/agent/calendar-action-file.ts'
import type { CalendarSubscription } from '#shared/types/calendar-accounts.ts'
import type { CalendarMutationResult } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { ACCOUNT, edit, openCard, ZONE } from '#tests/support/page/calendar-card.ts'
import { useAutoOnlineMeeting } from '../auto-online-meeting.ts'
import { openForward } from './forward-routes.ts'
import { calendarEventToQorcal, createSeed, seedForAddGuests } from './seeds.ts'

/**
 * Half an hour on a Monday. The weekday matters where a custom weekly series is expected to repeat
 * on MO.
 */
const CREATE = createSeed('2024-05-06T10:00', '2024-05-06T10:30', ZONE, 'gmail-a')

/**
 * A locator searches the page anew at each use, so these can be shared by all tests. When several
 * cards are open, an action on more than one match throws, hence `first()` and `last()` below.
 */
const title = page.getByRole('textbox', { name: 'Title' })
const save = page.getByRole('button', { name: 'Save', exact: true })
const create = page.getByRole('button', { name: 'Create event' })
const failure = page.getByRole('alert')
const lastDate = page.getByRole('button', { name: /^Last date/ })
/**
 * The accessible name of the field goes on after "Reminder", so it is matched by its beginning.
 * The option needs the exact name, since one label can be part of another, as "5 minutes before"
 * is of "15 minutes before".
 */
const chooseReminder = async (name: string) => {
  await page.getByRole('combobox', { name: /^Reminder/ }).click()
  await page.getByRole('option', { name, exact: true }).click()
}

test('what could not be loaded without a network appears once the server answers', async () => {
  const values = { action: 'delete', provider: 'caldav', 'event-id': 'event', summary: 'Spam' }
  const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
  const stored = {
    title: 'Board meeting',
    source: 'caldav',
    calendarId: 'team',
    description: 'Read the plan',
    descriptionHtml: '<p>Read the <b>plan</b></p>',
    recurrenceRule: { frequency: 'daily', interval: 1 },
  } as const
  // The file calls the event "Spam" while the server has "Board meeting". The title found at the
  // end therefore shows that the event was really loaded and not just taken from the file.
  const deletion = await openCard({ content: tags.join('\n') }, { ...stored, isOut: true })
  await expect.element(failure).toBeVisible()
  await openCard({ event: CREATE }, { ...stored, isOut: true })
  const reminder = page.getByRole('combobox', { name: /^Reminder/ })
  await expect.element(reminder).toBeDisabled()
  // The server opened last answers for all cards.
  const { description } = stored
  const change = await openCard({ event: edit({ description, recurring: true }) }, { ...stored, isOut: true })
  const text = page.getByRole('textbox', { name: 'Add a description' }).last()
  await expect.element(text).toHaveTextContent(description)
  // If the text could be edited now, it would be saved without its formatting.
  await expect.element(text).toHaveAttribute('aria-disabled', 'true')
  // The system is online again, but no server has answered yet.
  deletion.reconnect('recovering')
  // Gives Vue the chance to render the change of state. Without this, the attribute would still
  // have its old value whatever the card does, and the check would prove nothing.
  await nextTick()
  expect(text.element().getAttribute('aria-disabled')).toBe('true')
  change.reconnect()
  deletion.reconnect()
  await expect.element(reminder.first()).toBeEnabled()
  // An exact match needs an element whose whole text is "plan". That is the bold part of the HTML
  // description; the plain text "Read the plan" would not match.
  await expect.element(page.getByText('plan', { exact: true })).toBeVisible()
  await expect.element(text).toHaveAttribute('aria-disabled', 'false')
  await expect.element(page.getByRole('radio', { name: 'Daily' }).last()).toBeChecked()
  await expect.element(page.getByText('Board meeting')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Delete event' })).toBeEnabled()
  expect(failure.elements()).toEqual([])
})

test("only the user's changes are sent, and nothing if there are none", async () => {
  // Some providers omit the weekday when it is that of the first occurrence.
  const weekly = { recurring: true, recurrenceRule: { frequency: 'weekly', interval: 1 } } as const
  // The rule has no weekdays, yet the form has to show it as weekly on the day of the event.
  // Filling in that day must not count as a change by the user, as the next check confirms.
  const { server, results, card } = await openCard({ event: edit({ location: 'Garden', ...weekly }) })
  await expect.element(page.getByRole('radio', { name: /^Weekly on/ })).toBeChecked()
  expect(card.value?.hasUnsavedChanges()).toBe(false)
  await title.fill('Lunch')
  expect(card.value?.hasUnsavedChanges()).toBe(true)
  // An emptied field has to be sent as an empty text. If it were left out like an untouched one,
  // the server would keep "Garden".
  await page.getByRole('combobox', { name: 'Location' }).fill('')
  await save.click()
  await expect.poll(() => results).toMatchObject([{ eventId: 'event', action: 'modify' }])
  const { title: sent, location, ...others } = server.confirmed[0] ?? {}
  expect([sent, location]).toEqual(['Lunch', ''])
  // The request may name only what was edited. These fields are filled in the form too, so they
  // would show up here if the card sent its whole state.
  for (const name of ['startTime', 'timezone', 'attendees', 'colorId', 'recurrence', 'addOnlineMeeting'])
    expect(others).not.toHaveProperty(name)
  expect(card.value?.hasUnsavedChanges()).toBe(false)
})

// Without a choice, the edit applies to the one occurrence and says nothing about recurrence.
// "Does not repeat" concerns the series as a whole, so the scope becomes `all` and the rule is
// sent as null, which differs from leaving it out.
test.each<[choice: string | null, sent: object]>([
  [null, { title: 'Lunch', scope: 'single' }],
  ['Does not repeat', { title: 'Lunch', scope: 'all', recurrence: null }],
])(
  'a recurrence rule that loads late does not change the series (chosen before: %s)',
  async (choice, sent) => {
    const late = Promise.withResolvers<void>()
    const series = {
      recurring: true,
      recurringEventId: 'series',
      supportedEditScopes: ['single', 'all'],
    } as const
    const { server } = await openCard(
      { event: { ...edit(series), supportedEditScopes: ['single', 'all'] } },
      { ...series, recurrenceRule: { frequency: 'daily', interval: 1 }, background: late.promise },
    )
    await expect.element(page.getByText(/belongs to a series/)).toBeVisible()
    await title.fill('Lunch')
    if (choice) await page.getByRole('radio', { name: choice }).click()
    // The first attempt has to fail so that the card stays open. The same edits are then sent once
    // before and once after the rule has loaded, and both requests must agree.
    server.refusal = 'timeout'
    await save.click()
    await expect.element(failure).toBeVisible()
    late.resolve()
    // The loaded rule fills the form only where the user has chosen nothing: "Daily" appears in
    // the first case, while "Does not repeat" stays in the second.
    await expect.element(page.getByRole('radio', { name: choice ?? 'Daily' })).toBeChecked()
    await save.click()
    await expect.poll(() => server.confirmed).toHaveLength(2)
    for (const request of server.confirmed) {
      expect(request).toMatchObject(sent)
      // The card now shows "Daily", but that came from the server. Sent along, it would turn an
      // edit of one occurrence into a change of the rule.
      if (!choice) expect(request).not.toHaveProperty('recurrence')
    }
  },
)

// The event begins on Sunday at 22:00 in Berlin, which is already Monday for the user. Weekdays
// and last date thus move one day forward for display and one day back for saving: SU shows as
// Monday, June 30 as July 1, and the chosen Wednesday is sent as TU.
test("a series shows weekdays in the user's time zone and is saved with those of its own", async () => {
  const night = {
    startTime: '2024-05-05T20:00:00Z',
    endTime: '2024-05-05T21:00:00Z',
    timeZone: 'Europe/Berlin',
  }
  const rule = { frequency: 'weekly', interval: 1, weekdays: ['SU'], until: '2024-06-30' } as const
  const { server } = await openCard({ event: edit({ ...night, recurring: true, recurrenceRule: rule }) })
  await expect.element(page.getByRole('button', { name: 'Monday' })).toHaveAttribute('aria-pressed', 'true')
  await expect.element(lastDate).toHaveTextContent('Mon, Jul 1, 2024')
  await page.getByRole('button', { name: 'Wednesday' }).click()
  await save.click()
  await expect
    .poll(() => server.confirmed)
    .toMatchObject([{ recurrence: { weekdays: ['TU', 'SU'], until: '2024-06-30' } }])
  // The series keeps its own zone. Sending the user's zone would give the weekdays above another
  // meaning.
  expect(server.confirmed[0]).not.toHaveProperty('timezone')
})

// The zone's identifier has no accent. A label made from it by replacing the underscore would read
// "Sao Paulo" and fail here.
test('the time zone has the same city name as in the rest of the calendar', async () => {
  await openCard({
    event: createSeed('2024-05-06T10:00', '2024-05-06T10:30', 'America/Sao_Paulo', 'gmail-a'),
  })
  await expect
    .element(page.getByRole('button', { name: /^Change the time zone/ }))
    .toHaveTextContent('São Paulo')
})

test('a series that would end before it starts is not saved, and the card says why', async () => {
  const { server, results, tracked } = await openCard({ event: CREATE })
  await page.getByRole('radio', { name: 'Custom' }).click()
  await page.getByRole('combobox', { name: 'Ends' }).selectOptions('On a date')
  await lastDate.click()
  // Presses PageUp twelve times, far beyond the start of the series. The picker stops at the start
  // day, which is why the request below has 2024-05-06 as its last date.
  await userEvent.keyboard('{PageUp>12/}{Enter}')
  const startDate = page.getByRole('button', { name: /^Start date/ })
  await startDate.click()
  // Moves the start to May 7, one day after the last date. Moving it back makes both the same day,
  // which is allowed: the series then ends on the day it starts.
  await userEvent.keyboard('{ArrowRight}{Enter}')
  await expect.element(page.getByText(/would end before it starts/)).toBeVisible()
  await expect.element(create).toBeDisabled()
  await startDate.click()
  await userEvent.keyboard('{ArrowLeft}{Enter}')
  await create.click()
  await expect
    .poll(() => server.confirmed)
    .toMatchObject([{ recurrence: { frequency: 'weekly', weekdays: ['MO'], until: '2024-05-06' } }])
  await expect.poll(() => results).toHaveLength(1)
  // The usage data may say what kind of recurrence was set, but must not contain dates from the
  // user's calendar.
  const counted = JSON.stringify(tracked.filter(call => JSON.stringify(call).includes('recurrence_set')))
  expect(counted).toContain('"type":"weekly"')
  expect(counted).not.toContain('2024-05-06')
})

// The card still reports a result, so whoever opened it can close it as after a real save.
test('an unchanged event closes without a request', async () => {
  const { server, results } = await openCard({ event: edit() })
  await save.click()
  await expect.poll(() => results).toHaveLength(1)
  expect([server.confirmed, server.updates]).toEqual([[], []])
})

// Saving the reminder raises the event's version from "1" to "2", and the title follows in a
// second request. If the stored title is still the one the card was opened with, that request may
// use "2". If it is "Dinner" by now, it has to keep "1", so that the server can notice the
// conflict.
test.each([
  ['meets no conflict', exampleEvent().title, '"2"'],
  ['does not take the place of what somebody else has written since', 'Dinner', '"1"'],
])('a reminder is saved in its own request, and a title saved with it %s', async (_, titleNow, etag) => {
  const { server, results, tracked } = await openCard(
    { event: edit({ reminder: { mode: 'none' } }) },
    { title: titleNow },
  )
  // The calendar also holds the event, still in the version with which the card was opened.
  useCalendar().events = [exampleEvent({ etag: '"1"', accountEmail: ACCOUNT.email })]
  await chooseReminder('15 minutes before')
  await title.fill('Lunch')
  await save.click()
  await expect.poll(() => results).toHaveLength(1)
  expect(tracked.find(([name]) => name === 'calendar_reminder_set')?.[1]).toMatchObject({
    mode: 'custom',
    minutes_before: 15,
    scope: 'event',
  })
  expect(server.updates.map(({ reminder }) => reminder)).toEqual([{ mode: 'custom', minutesBefore: 15 }])
  // One confirmation is expected in both cases. The version it states is the whole difference
  // between them.
  expect(server.confirmed.map(({ etag, title: sent }) => [etag, sent])).toEqual([[etag, 'Lunch']])
})

test('an event is saved without a conflict although the server has not answered its move yet', async () => {
  const { server, results } = await openCard({ event: edit() })
  const calendar = useCalendar()
  const event = exampleEvent({ etag: '"1"', accountEmail: ACCOUNT.email })
  calendar.events = [event]
  const move = Promise.withResolvers<IpcResult<CalendarMutationResult>>()
  // This change stays unanswered until `move` is resolved. Changes to the same event wait for each
  // other, so the card's requests have to queue behind it.
  void calendar.changeInOrder(event, {}, () => move.promise)
  await chooseReminder('15 minutes before')
  await title.fill('Lunch')
  await save.click()
  // Shows that the click has taken effect. Otherwise the empty lists below could just mean that
  // saving had not begun.
  await expect.element(page.getByRole('button', { name: 'Saving…' })).toBeVisible()
  expect([server.updates, server.confirmed]).toEqual([[], []])
  // The answer to the move brings version "2". The waiting save has to take it over, as "1" would
  // now be refused.
  move.resolve({
    success: true,
    data: { eventId: event.id, htmlLink: '', event: { ...event, etag: '"2"' } },
  })
  await expect.poll(() => results).toHaveLength(1)
  expect(server.confirmed).toMatchObject([{ etag: '"2"', title: 'Lunch' }])
})

// The reminder goes through although the confirmation times out, so from then on "15 minutes
// before" is the saved state. If the card still compared with the state at opening, "No reminder"
// would look unchanged and would not be sent.
test('a reminder can be changed back after it was saved but the rest of the form was refused', async () => {
  const { server, results } = await openCard({ event: edit({ reminder: { mode: 'none' } }) })
  server.refusal = 'timeout'
  await chooseReminder('15 minutes before')
  await title.fill('Lunch')
  await save.click()
  await expect.element(failure).toBeVisible()
  server.refusal = ''
  await chooseReminder('No reminder')
  await save.click()
  await expect.poll(() => results).toHaveLength(1)
  expect(server.updates.map(({ reminder }) => reminder?.mode)).toEqual(['custom', 'none'])
})

// A known reason gets its own message, and an unknown one the general message. All three attempts
// carry the same draft id, by which they can be recognised as one event instead of three.
test('a refusal shows a message, the edits stay, and the next attempt creates the same event', async () => {
  const { server, results } = await openCard({ event: CREATE })
  server.refusal = 'forbidden'
  await title.fill('Lunch')
  await create.click()
  await expect.element(failure).toHaveTextContent('You can only read this calendar.')
  server.refusal = 'never heard of'
  await create.click()
  await expect.element(failure).toHaveTextContent('The change could not be made. Try again.')
  server.refusal = ''
  await expect.element(title).toHaveValue('Lunch')
  await create.click()
  await expect.poll(() => results).toMatchObject([{ eventId: 'new', action: 'create' }])
  expect(new Set(server.confirmed.map(({ draftId }) => draftId)).size).toBe(1)
  expect(server.confirmed).toHaveLength(3)
})

// In both cases the server refuses version "1" because it has "2". Once the current event is
// loaded, the card compares it with the one it was opened with. If the title is the same, it sends
// the edit again with "2"; if it has become "Dinner", it stops after the first request.
test.each([
  ['whose guests have answered meanwhile is saved all the same', exampleEvent().title, ['"1"', '"2"']],
  ['that somebody else has changed meanwhile is not written over', 'Dinner', ['"1"']],
])('an event %s', async (_, titleNow, etags) => {
  const late = Promise.withResolvers<void>()
  const { server } = await openCard(
    { event: edit() },
    { title: titleNow, etag: '"2"', background: late.promise },
  )
  await title.fill('Lunch')
  server.refusal = 'conflict'
  await save.click()
  // The first request has to arrive before the refusal is lifted; otherwise it would be accepted
  // and there would be nothing to repeat.
  await expect.poll(() => server.confirmed).toHaveLength(1)
  server.refusal = ''
  late.resolve()
  // Waits for the end of the whole attempt. In the second case no further request follows, and
  // that can be checked only when the card has finished.
  await expect.poll(() => page.getByRole('button', { name: 'Saving…' }).elements()).toEqual([])
  expect(server.confirmed.map(({ etag }) => etag)).toEqual(etags)
})

// The stored title is unchanged, so the card would normally repeat the request with version "2".
// The sign-out during the wait has to prevent this, as the request would otherwise be made in the
// next user's session.
test('a change refused for an outdated version is not sent again after another user has signed in', async () => {
  const late = Promise.withResolvers<void>()
  const { server, signOut } = await openCard({ event: edit() }, { etag: '"2"', background: late.promise })
  await title.fill('Lunch')
  server.refusal = 'conflict'
  await save.click()
  await expect.poll(() => server.confirmed).toHaveLength(1)
  signOut()
  late.resolve()
  await expect.poll(() => page.getByRole('button', { name: 'Saving…' }).elements()).toEqual([])
  expect(server.confirmed).toHaveLength(1)
})

test("a guest's proposed time can be accepted after another guest has answered", async () => {
  const proposed = { proposedStart: '2024-05-07T10:00:00Z', proposedEnd: '2024-05-07T11:00:00Z' }
  const attendees = [{ email: 'ben@example.com', optional: false, ...proposed }]
  // The card opens with version "1" while the server already has "2", because another guest has
  // answered in between.
  const { server } = await openCard({ event: edit({ attendees }) }, { attendees, etag: '"2"' })
  const accept = page.getByRole('button', { name: 'Accept this time' })
  await accept.click()
  await expect.element(accept).not.toBeInTheDocument()
  // The first attempt states the outdated version and is refused; the second one succeeds with the
  // version loaded since.
  expect(server.updates.map(({ etag }) => etag)).toEqual(['"1"', '"2"'])
  // Guests have answered for the new time, so the event has a newer version.
  server.newestEtag = '"3"'
  await title.fill('Lunch')
  await save.click()
  // The same happens when the form is saved: the card has kept "2" from accepting the time, is
  // refused, and repeats the request with "3".
  await expect.poll(() => server.confirmed.map(({ etag }) => etag)).toEqual(['"2"', '"3"'])
})

test('a user who saves before everything is loaded loses nothing, and the right account is used', async () => {
  const late = Promise.withResolvers<void>()
  const text = { description: 'Old', descriptionHtml: '<b>Old</b>' }
  const { server } = await openCard(
    { event: edit({ description: 'Old' }) },
    { ...text, background: late.promise },
  )
  // The plain description can be edited at once here, before its formatted version has arrived.
  // What arrives later must not replace the new text.
  const description = page.getByRole('textbox', { name: 'Add a description' })
  await title.fill('Lunch')
  await description.fill('New text')
  // The refusal keeps the card open, so that the late data meets a form with unsaved edits.
  server.refusal = 'timeout'
  await save.click()
  // The account has to come from the event itself, since the rest is still loading, as the status
  // below shows.
  await expect.poll(() => server.confirmed).toMatchObject([{ account: ACCOUNT.email, title: 'Lunch' }])
  await expect.element(page.getByRole('status', { name: 'Loading…' })).toBeVisible()
  late.resolve()
  await expect.poll(() => page.getByRole('status', { name: 'Loading…' }).elements()).toEqual([])
  await expect.element(description).toHaveTextContent('New text')
  await expect.element(title).toHaveValue('Lunch')
})

// The mailbox of the message and the account of the event differ: the message is Ben's, but the
// event is in Ada's calendar. A change sent for Ben's mailbox would not find the event there.
test("an event created from another mailbox's message is saved in the account that has the event", async () => {
  const ben = { ...ACCOUNT, id: 'outlook-b', email: 'ben@example.com', platform: 'outlook' } as const
  const event = edit({ sourceEmailAccountId: ben.id })
  const { server } = await openCard({ event }, { accounts: [ACCOUNT, ben] })
  // The accounts are loaded by now.
  await expect.element(page.getByRole('combobox', { name: /^Reminder/ })).toBeEnabled()
  await title.fill('Lunch')
  await save.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ account: ACCOUNT.email, platform: 'google' }])
})

// Ben's address belongs to a Google and an Outlook account. Without a stated provider the first of
// them is used, otherwise the one that fits.
test.each([
  [null, 'google'],
  ['outlook', 'outlook'],
])(
  'a new event for an address that two providers have goes into no third calendar: %s',
  async (provider, platform) => {
    const ben = { ...ACCOUNT, email: 'ben@example.com' }
    // Ada's account comes first in the list, so falling back to the first account would show up as
    // a wrong address in the request.
    const accounts = [
      ACCOUNT,
      { ...ben, id: 'gmail-b' },
      { ...ben, id: 'outlook-b', platform: 'outlook' } as const,
    ]
    const { server } = await openCard({ event: { ...CREATE, account: ben.email, provider } }, { accounts })
    await create.click()
    await expect.poll(() => server.confirmed).toMatchObject([{ account: ben.email, platform }])
  },
)

// The proposed calendar "team" is in no list, so its id serves as its name, followed by the
// address. Choosing the address itself means the account's main calendar, which is sent as a null
// id.
test('a new event can choose a calendar even if no calendars could be listed', async () => {
  const { server } = await openCard({ event: { ...CREATE, calendarId: 'team' } })
  const calendar = page.getByRole('button', { name: 'Calendar', exact: true })
  await expect.element(calendar).toHaveTextContent('team (ada@example.com)')
  await calendar.click()
  await page.getByRole('menuitemradio', { name: ACCOUNT.email }).click()
  await create.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ platform: 'google', calendarId: null }])
})

test('a user with only a CalDAV calendar creates events there, with a link instead of a proposed online meeting', async () => {
  const event = { ...CREATE, account: null, onlineMeeting: true }
  const { server } = await openCard({ event }, { accounts: [] })
  // Without an account or a calendar there is no place for the event yet.
  await expect.element(create).toBeDisabled()
  // Assigned after the card has opened: it has to pick up a calendar that becomes known later,
  // without being opened again. The cast allows a source with just the fields needed here.
  useCalendar().calendarSources = [
    {
      sourceId: 'home',
      kind: 'caldav',
      status: 'active',
      displayName: 'Home',
      calendars: [
        { calendarId: 'family', name: 'Family', enabled: true, supportsEvents: true, canCreate: true },
      ],
    } as unknown as CalendarSubscription,
  ]
  await expect.element(page.getByText('Family (Home)')).toBeVisible()
  const location = 'https://zoom.us/j/1'
  await page.getByRole('textbox', { name: 'Meeting link' }).fill(location)
  await create.click()
  const target = { platform: 'caldav', calendarId: 'family' }
  // The proposal asks for an online meeting, but the request must not: the link takes its place
  // and is sent as the location.
  await expect.poll(() => server.confirmed).toMatchObject([{ ...target, location, addOnlineMeeting: false }])
})

/**
 * Switches on online meetings for events with guests. The setting is undone when the test ends, so
 * that it does not carry over into the tests that follow.
 */
const addMeetingsByThemselves = () => {
  const { setAutoOnlineMeeting } = useAutoOnlineMeeting()
  setAutoOnlineMeeting(true)
  onTestFinished(() => setAutoOnlineMeeting(false))
}

test('a new event that starts with guests gets an online meeting, even after it was an absence for a moment', async () => {
  addMeetingsByThemselves()
  const { server } = await openCard({ event: { ...CREATE, attendees: ['zoe@example.com'] } })
  const meeting = page.getByRole('checkbox', { name: 'Online meeting' })
  await expect.element(meeting).toBeChecked()
  // An absence has no online meeting, so the checkbox goes away. Going back to an event has to
  // bring back the automatic choice and not an unchecked box.
  await page.getByRole('button', { name: 'Out of office' }).click()
  await expect.element(meeting).not.toBeInTheDocument()
  await page.getByRole('button', { name: 'Event', exact: true }).click()
  await expect.element(meeting).toBeChecked()
  await create.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ addOnlineMeeting: true }])
})

// With the link entered first, adding a guest must not switch a meeting on. With the guest added
// first, the meeting is already on, and the link has to switch it off again. In both orders the
// event gets one link and not two.
test.for([
  ['textbox', 'Meeting link', 'before'],
  ['combobox', 'Location', 'before'],
  ['combobox', 'Location', 'after'],
] as const)(
  'no meeting joins the link that the user enters in the %s "%s" %s the guests',
  async ([role, name, order]) => {
    addMeetingsByThemselves()
    const { server } = await openCard({ event: CREATE })
    const meeting = page.getByRole('checkbox', { name: 'Online meeting' })
    // The form must be able to offer a meeting at all; otherwise the `false` expected at the end
    // would hold for the wrong reason.
    await expect.element(meeting).toBeVisible()
    const location = 'https://zoom.us/j/123456789'
    const enterLink = () => page.getByRole(role, { name }).fill(location)
    if (order === 'before') await enterLink()
    await page.getByRole('combobox', { name: 'Add guests' }).fill('zoe@example.com')
    await userEvent.keyboard('{Enter}')
    if (order === 'after') {
      // Makes sure that the guest has switched the meeting on before the link is entered. Without
      // this wait the link could come first, as in the other cases.
      await expect.element(meeting).toBeChecked()
      await enterLink()
    }
    await create.click()
    await expect.poll(() => server.confirmed).toMatchObject([{ location, addOnlineMeeting: false }])
  },
)

test('the guests of a forwarded copy get the link of the original meeting, even from an unknown provider', async () => {
  addMeetingsByThemselves()
  const location = 'https://calls.example/planning'
  const meetingInfo = { isOnlineMeeting: true, meetingUrl: location } as const
  const original = exampleEvent({ location, meetingInfo })
  // With `inPlaceEnabled` off, the forward becomes a new event in the given account, for which the
  // card gets a seed.
  const forward = openForward(original, { inPlaceEnabled: false, copyAccountId: 'gmail-a' })
  const { server } = await openCard(forward?.kind === 'seed' ? { event: forward.seed } : {})
  await page.getByRole('combobox', { name: 'Add guests' }).fill('zoe@example.com')
  await userEvent.keyboard('{Enter}')
  await create.click()
  // The address belongs to no known meeting service, but the original event states it as its
  // meeting link. That is enough to keep a second meeting from being added.
  await expect.poll(() => server.confirmed).toMatchObject([{ location, addOnlineMeeting: false }])
})

test('an event is not saved with its old time while a typed time is invalid', async () => {
  const { server } = await openCard({ event: edit() })
  const end = page.getByRole('combobox', { name: 'End time' })
  // There is no hour 25. The form still holds the last valid end time, and saving must not quietly
  // fall back on that.
  await end.fill('25')
  await save.click()
  await expect.element(failure).toHaveTextContent('Enter a time such as 9:30')
  await end.fill('23:30')
  await save.click()
  // A single entry shows that the first click sent nothing. `slice(11)` drops the date and the
  // "T", which leaves "23:30:00".
  await expect.poll(() => server.confirmed.map(({ endTime }) => endTime?.slice(11))).toEqual(['23:30:00'])
})

test('a file with an unreadable scope asks for it, and a file without an event has no action', async () => {
  // Turns a line such as "action modify" into a tag with the first word as its name and the rest
  // as its content.
  const file = (lines: readonly string[]) =>
    lines.map(line => line.replace(/^(\S+) (.*)$/, '<qorcal-$1>$2</qorcal-$1>')).join('\n')
  // "every" is not a scope the card knows. For a recurring event it must not guess between one
  // occurrence and the series, so saving waits for the user's choice.
  const change = ['action modify', 'provider google', 'event-id event', 'summary Lunch', 'scope every']
  const { server } = await openCard({ content: file(change) }, { recurring: true })
  await expect.element(save).toBeDisabled()
  await page.getByRole('radio', { name: 'The whole series' }).click()
  await save.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ scope: 'all', title: 'Lunch' }])
})

// Each case has a value that is empty, does not fit the action or is spelled differently: an empty
// scope, the scope "none", and "Gmail" instead of "google". None of them may block the action, and
// all lead to the platform `google`.
test.for([
  ['create', { scope: '' }, create],
  ['respond', { response: 'accepted', scope: 'none' }, page.getByRole('button', { name: 'Send answer' })],
  ['modify', { provider: 'Gmail' }, save],
] as const)(
  'a file that should %s an event also works with the values %j',
  async ([action, values, confirm]) => {
    const stated = { action, provider: 'google', 'event-id': 'event', summary: 'Lunch', ...values }
    const tags = Object.entries(stated).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
    const { server } = await openCard({ content: tags.join('\n') })
    await confirm.click()
    await expect.poll(() => server.confirmed).toMatchObject([{ action, platform: 'google' }])
  },
)

// The summary in a file can be wrong, while the action goes by the id. The user therefore sees the
// stored title, and cannot confirm until it has been loaded.
test.for(['delete', 'respond'])(
  'a file to %s shows the event that its id stands for, whatever it calls that',
  async action => {
    const late = Promise.withResolvers<void>()
    const values = { action, provider: 'google', 'event-id': 'event', summary: 'Spam', response: 'declined' }
    const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
    await openCard({ content: tags.join('\n') }, { title: 'Board meeting', background: late.promise })
    const confirm = page.getByTestId('calendar-action-card').getByRole('button').first()
    await expect.element(confirm).toBeDisabled()
    late.resolve()
    await expect.element(page.getByText('Board meeting')).toBeVisible()
    await expect.element(confirm).toBeEnabled()
    expect(page.getByText('Spam').elements()).toEqual([])
  },
)

// Nine failed reads are more than the card retries by itself, whereas two are not, as a test
// further down shows. The reasons differ: one is a missing connection, the other an event that
// cannot be found.
test.for([
  ['modify', save, { isOut: true }, /No connection/],
  ['delete', page.getByRole('button', { name: 'Delete event' }), { failedReads: 9 }, /cannot be found/],
] as const)('a file that should %s an event does nothing while the event cannot be loaded', async row => {
  const [action, confirm, trouble, reason] = row
  const values = { action, provider: 'google', 'event-id': 'event', summary: 'Spam' }
  const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
  const { server, reopen } = await openCard({ content: tags.join('\n') }, trouble)
  await expect.element(failure).toMatchTextContent(reason)
  await expect.element(confirm).toBeDisabled()
  Object.assign(server, { isOut: false, failedReads: 0 })
  // A card that is opened again makes a fresh attempt, and the earlier failure leaves no trace.
  await reopen()
  await expect.element(confirm).toBeEnabled()
  expect(failure.elements()).toEqual([])
})

test("an event proposed for a mailbox's calendar goes into its main calendar", async () => {
  const ben = { ...ACCOUNT, id: 'outlook-b', email: 'ben@example.com', platform: 'outlook' } as const
  // The calendar id is the address of the mailbox itself. The card takes that as the main calendar
  // and sends a null id, in the second account and not in the first.
  const values = { action: 'create', summary: 'Lunch', account: ben.email, 'calendar-id': ben.email }
  const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
  const { server } = await openCard({ content: tags.join('\n') }, { accounts: [ACCOUNT, ben] })
  await create.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ account: ben.email, calendarId: null }])
})

// The file names a CalDAV calendar that does not exist any more. Choosing another calendar has to
// replace the provider as well, or the request would still go to CalDAV.
test("a proposal for a deleted CalDAV calendar can be saved in a mailbox's calendar", async () => {
  const values = { action: 'create', provider: 'caldav', 'calendar-id': 'gone', summary: 'Lunch' }
  const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
  const { server } = await openCard({ content: tags.join('\n') })
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('menuitemradio', { name: ACCOUNT.email }).click()
  await create.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ platform: 'google', account: ACCOUNT.email }])
})

test("guests are notified when the assistant proposes to delete the user's meeting", async () => {
  const values = { action: 'delete', provider: 'google', 'event-id': 'event' }
  const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
  // The right to cancel for everybody turns the deletion into a cancellation. The file says
  // nothing about notifying guests, so `notifyAttendees` has to be true by default.
  const { server } = await openCard({ content: tags.join('\n') }, { capabilities: { canCancelForAll: true } })
  await page.getByRole('button', { name: 'Cancel meeting' }).click()
  await expect
    .poll(() => server.confirmed)
    .toMatchObject([{ deleteMode: 'cancel-for-all', notifyAttendees: true }])
})

test('a file can delete its event although the first requests for the event failed', async () => {
  const values = { action: 'delete', provider: 'caldav', 'event-id': 'event', summary: 'Spam' }
  const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
  const stored = { title: 'Board meeting', source: 'caldav', calendarId: 'team' } as const
  // Two reads fail before the third succeeds. The card has to repeat them by itself, as nothing
  // reopens it here.
  await openCard({ content: tags.join('\n') }, { ...stored, failedReads: 2 })
  await expect.element(page.getByText('Board meeting')).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Delete event' })).toBeEnabled()
  expect(failure.elements()).toEqual([])
})

// The stored event lasts from 10:00 to 11:30. A new start at 15:00 moves the end to 16:30, which
// keeps the 90 minutes; a new end at 12:00 leaves the start alone. February 30 does not exist and
// counts as not stated. Null means that the request leaves the time unchanged.
test.each<[stated: string, times: readonly (string | null)[]]>([
  ['', [null, null]],
  ['<qorcal-start-time>2024-05-06T15:00</qorcal-start-time>', ['2024-05-06T15:00', '2024-05-06T16:30']],
  ['<qorcal-end-time>2024-05-06T12:00</qorcal-end-time>', ['2024-05-06T10:00', '2024-05-06T12:00']],
  ['<qorcal-start-time>2024-02-30T15:00</qorcal-start-time>', [null, null]],
])('a proposal that states the times "%s" leaves the others unchanged', async (stated, times) => {
  const tags = ['action>modify', 'event-id>event', 'provider>google', `time-zone-name>${ZONE}`]
  // "action>modify" is the inside of a tag: the opening bracket goes before it, and the part
  // before ">" is used again as the closing name.
  const named = tags.map(tag => `<qorcal-${tag}</qorcal-${tag.split('>')[0]}>`)
  const { server, results } = await openCard(
    { content: [...named, stated].join('\n'), projectId: 'project', path: 'move.qorcal' },
    { startTime: '2024-05-06T10:00:00', endTime: '2024-05-06T11:30:00' },
  )
  await save.click()
  await expect.poll(() => results).toHaveLength(1)
  // The file has times to the minute and the request to the second, so ":00" is added. Null stays
  // null.
  const sent = times.map(time => time && `${time}:00`)
  expect(server.confirmed).toMatchObject([{ startTime: sent[0], endTime: sent[1] }])
  // The file is written after the result has been reported, so it needs a wait of its own.
  await expect.poll(() => server.files.size).toBe(1)
  const { startTime, endTime } = parseQorcalFile(server.files.get('move.qorcal') ?? '') ?? {}
  expect([startTime, endTime]).toEqual(times)
})

// A time can be impossible or plain prose, with or without the mark for a whole day. The card then
// has to propose a time of its own.
test.each([
  ['2024-02-30T15:00:00', '2024-02-30T16:00:00', ''],
  ['next Tuesday, 3 pm', 'an hour later', ''],
  ['next Tuesday', 'next Tuesday', 'true'],
])('a new event can be created although its proposed time is unreadable (%s)', async (start, end, allDay) => {
  const values = {
    action: 'create',
    summary: 'Lunch',
    'start-time': start,
    'end-time': end,
    'all-day': allDay,
  }
  const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
  const { server } = await openCard({ content: tags.join('\n') })
  await create.click()
  await expect.poll(() => server.confirmed).toHaveLength(1)
  // A missing or unreadable time gives NaN, which is not greater than 0, so this also fails if the
  // proposed text was passed on as it was.
  expect(Date.parse(server.confirmed[0]?.startTime ?? '')).toBeGreaterThan(0)
})

test("the file of a confirmed action contains the result, with the user's changes", async () => {
  const { server, results } = await openCard({
    content: [
      '<qorcal-action>create</qorcal-action>',
      '<qorcal-start-time>2024-05-06T10:00</qorcal-start-time>',
      '<qorcal-description>Fish & chips</qorcal-description>',
    ].join('\n'),
    projectId: 'project',
    path: 'lunch.qorcal',
  })
  await title.fill('Lunch')
  await create.click()
  await expect.poll(() => results).toHaveLength(1)
  await expect.poll(() => server.files.size).toBe(1)
  // The time of confirmation depends on the clock, so it is taken out and checked just for being
  // there.
  const { confirmedAt, ...done } = parseQorcalFile(server.files.get('lunch.qorcal') ?? '') ?? {}
  expect(confirmedAt).toBeTruthy()
  // The file had a plain description; the result has it as HTML, with the ampersand escaped. The
  // title is the one the user typed, which the file did not have at first.
  expect(done).toMatchObject({ eventId: 'new', summary: 'Lunch', descriptionHtml: 'Fish &amp; chips' })
})

test('a confirmed action is not offered again while the project still has the old file', async () => {
  const file = {
    content: '<qorcal-action>create</qorcal-action>\n<qorcal-summary>Lunch</qorcal-summary>',
    projectId: 'project',
    path: 'late.qorcal',
  }
  const { results } = await openCard(file)
  await create.click()
  await expect.poll(() => results).toHaveLength(1)
  // The same text is opened again, without any mark of the confirmation. The card has to remember
  // by itself that this proposal is done, or a second click would create a second event.
  await openCard(file)
  await expect
    .poll(() => page.getByRole('button', { name: 'Open in the calendar' }).elements())
    .toHaveLength(2)
  // Another proposal in its place counts as new.
  await openCard({ ...file, content: file.content.replace('Lunch', 'Dinner') })
  await expect.element(create).toBeEnabled()
})

test('a proposal that is shown in two places is carried out once', async () => {
  const content = '<qorcal-action>create</qorcal-action>\n<qorcal-summary>Lunch</qorcal-summary>'
  const file = { content, projectId: 'project', path: 'twice.qorcal' }
  await openCard(file)
  await openCard(file)
  // The second card has not been touched, but it has to learn of the confirmation and withdraw its
  // button.
  await create.first().click()
  await expect
    .poll(() => page.getByRole('button', { name: 'Open in the calendar' }).elements())
    .toHaveLength(2)
  expect(create.elements()).toEqual([])
})

test('a proposal that is confirmed in two places at the same time creates one event', async () => {
  const content = '<qorcal-action>create</qorcal-action>\n<qorcal-summary>Lunch</qorcal-summary>'
  const file = { content, projectId: 'project', path: 'at-once.qorcal' }
  const first = await openCard(file)
  const late = Promise.withResolvers<void>()
  // Both answers are held back, so neither card can learn from the other that the event exists
  // already. Both requests go out, and the shared draft id is what makes them one event.
  first.server.whileConfirming = late.promise
  const second = await openCard(file)
  second.server.whileConfirming = late.promise
  await create.first().click()
  await create.last().click()
  // Joins the lists of both servers, since a request may arrive at either of them, whichever card
  // sent it.
  const listSent = () => [...first.server.confirmed, ...second.server.confirmed]
  await expect.poll(listSent).toHaveLength(2)
  late.resolve()
  expect(new Set(listSent().map(({ draftId }) => draftId)).size).toBe(1)
})

// After a timeout it is unknown whether the event was created. The file's next card therefore has
// to use the same draft id again; with a new one, the server could not tell the repetition from a
// second event.
test("if the answer to a create was lost, the file's next card creates the same event", async () => {
  const content = '<qorcal-action>create</qorcal-action>\n<qorcal-summary>Lunch</qorcal-summary>'
  const file = { content, projectId: 'project', path: 'lost.qorcal' }
  const first = await openCard(file)
  first.server.refusal = 'timeout'
  await create.click()
  await expect.element(failure).toBeVisible()
  const { server, results } = await openCard(file)
  // The first card is still open with its own button, so the last one belongs to the new card.
  await create.last().click()
  await expect.poll(() => results).toHaveLength(1)
  expect(server.confirmed[0]?.draftId).toBe(first.server.confirmed[0]?.draftId)
})

test('changes to a proposal are kept when its card opens again, unless the user has cancelled it', async () => {
  const content = '<qorcal-action>create</qorcal-action>\n<qorcal-summary>Lunch</qorcal-summary>'
  const file = { content, projectId: 'project', path: 'lunch.qorcal' }
  const { server, results, reopen } = await openCard(file)
  await title.fill('Dinner')
  // Cancelling discards the edits, so the next card starts from the file again. A failed attempt,
  // as further down, has to keep them.
  await page.getByRole('button', { name: 'Cancel' }).click()
  await reopen()
  await expect.element(title).toHaveValue('Lunch')

  await title.fill('Supper')
  server.refusal = 'timeout'
  await create.click()
  await expect.element(failure).toBeVisible()
  await reopen()
  await expect.element(title).toHaveValue('Supper')
  server.refusal = ''
  await create.click()
  await expect.poll(() => results).toHaveLength(1)
  expect(server.confirmed.map(request => request.title)).toEqual(['Supper', 'Supper'])
  // The draft id survives the reopening together with the edits, so the second attempt is still
  // for the same event.
  expect(new Set(server.confirmed.map(({ draftId }) => draftId)).size).toBe(1)
})

test('a failure is reported after the card was closed, even if another lunch was proposed since', async () => {
  const content = '<qorcal-action>create</qorcal-action>\n<qorcal-summary>Lunch</qorcal-summary>'
  const { server, results, reopen } = await openCard({
    content,
    projectId: 'project',
    path: 'closed.qorcal',
  })
  const late = Promise.withResolvers<void>()
  // The answer is held back and will be a refusal, so that the card can be closed while its
  // request is still under way.
  Object.assign(server, { refusal: 'timeout', whileConfirming: late.promise })
  await create.click()
  await expect.poll(() => server.confirmed).toHaveLength(1)
  // "Cancel" would suggest that no event will be created.
  await expect.element(page.getByRole('button', { name: 'Cancel' })).toBeDisabled()
  await reopen()
  late.resolve()
  // The card that sent the request is gone, so a toast has to report the failure, with the title
  // to say which event is meant. The message itself just has to be non-empty.
  await expect
    .poll(() => useAppToast().toasts.value[0])
    .toMatchObject({ tone: 'error', text: expect.stringMatching(/./), subtext: isolate('Lunch') })

  // An event at another time is another event.
  server.refusal = ''
  await page.getByRole('combobox', { name: 'Start time' }).fill('22:10')
  await create.click()
  await expect.poll(() => results).toHaveLength(1)
  // The second lunch, at 22:10, was created, but that does not settle the failure of the first.
  // Its toast has to stay, and no other may join it.
  expect(useAppToast().toasts.value).toMatchObject([{ tone: 'error', subtext: isolate('Lunch') }])
})

// Edits to a proposal are kept across reopening, but they belong to the user who made them. After
// a sign-out the card has to start from the file.
test("the next user sees a proposal without the previous user's changes", async () => {
  const content = '<qorcal-action>create</qorcal-action>\n<qorcal-summary>Lunch</qorcal-summary>'
  const { signOut, reopen } = await openCard({ content, projectId: 'project', path: 'next.qorcal' })
  await title.fill('Dinner')
  signOut()
  await reopen()
  await expect.element(title).toHaveValue('Lunch')
})

test('an invitation answered in a file of the assistant shows the answer in the calendar at once', async () => {
  const values = { action: 'respond', provider: 'google', 'event-id': 'event', response: 'accepted' }
  const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
  const { results } = await openCard({ content: tags.join('\n') })
  const calendar = useCalendar()
  const invitation = exampleEvent({ myResponseStatus: 'needsAction' })
  calendar.events = [invitation]
  await page.getByRole('button', { name: 'Send answer' }).click()
  await expect.poll(() => results).toHaveLength(1)
  // The event in the store still says that an answer is needed. The pending answer covers the time
  // until the calendar is loaded again.
  expect(calendar.pendingResponseStatus(invitation)).toBe('accepted')
})

// The time of confirmation in the file is enough to make the card a record of what was done: its
// fields are locked, and the button to create is gone.
test('an action that was already confirmed is read-only', async () => {
  const values = {
    action: 'create',
    summary: 'Lunch',
    'event-id': 'new',
    'confirmed-at': '2024-05-05T10:00:00Z',
  }
  const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
  await openCard({ content: tags.join('\n') })
  await expect.element(page.getByRole('button', { name: 'Open in the calendar' })).toBeVisible()
  await expect.element(title).toBeDisabled()
  expect(create.elements()).toEqual([])
})

test("a guest's answer is shown beside the address, and a message to the guest is sent from the event's account", async () => {
  const attendees = [{ email: 'ben@example.com', responseStatus: 'tentative', optional: false }] as const
  const { intents } = await openCard({ event: edit({ attendees }) }, { attendees })
  const readDot = () => document.querySelector<HTMLElement>('[title="ben@example.com"] .dot')?.dataset.status
  await expect.poll(readDot).toBe('tentative')
  await page.getByRole('button', { name: 'ben@example.com', exact: true }).click()
  await page.getByTitle('Write to ben@example.com').click()
  // The event knows its account by address, while the mail view needs the account's id, so the
  // card has to look it up.
  const payload = { address: 'ben@example.com', accountId: ACCOUNT.id }
  expect(intents).toEqual([{ kind: 'mail.composeTo', target: 'mail', payload }])
})

test("all guests' addresses can be copied at once", async () => {
  const attendees = ['ben@example.com', 'cleo@example.com'].map(email => ({ email, optional: false }))
  await openCard({ event: edit({ attendees }) }, { attendees })
  await page.getByRole('button', { name: 'ben@example.com', exact: true }).click({ button: 'right' })
  await expect.element(page.getByRole('menuitem', { name: 'Copy all 2 addresses' })).toBeVisible()
})

// Here the user can add guests but not change the meeting, so the card sends a forward. It names
// the new guest alone, without Ben, who is invited already.
test("guests can be added to somebody else's meeting, even if the last address is still being typed", async () => {
  const attendees = [{ email: 'ben@example.com', optional: false }]
  const seed = seedForAddGuests(exampleEvent({ attendees }), ZONE, { inPlace: false })
  const { server, results } = await openCard({ event: seed })
  await expect.element(save).toBeDisabled()
  await page.getByRole('combobox', { name: 'Add guests' }).fill('zoe@example.com')
  // The address was typed but not confirmed with Enter. Saving has to take it as a guest, or it
  // would be lost.
  await save.click()
  await expect.poll(() => results).toMatchObject([{ action: 'forward' }])
  expect(server.confirmed).toMatchObject([{ attendees: ['zoe@example.com'] }])
})

test("an event is not saved while a guest's name is unfinished", async () => {
  const { server } = await openCard({ event: CREATE })
  const guests = page.getByRole('combobox', { name: 'Add guests' })
  await guests.fill('Zoe')
  // "Zoe" is no address, and no single match was found for it. Saving stops here instead of
  // leaving her out; the one request at the end shows that this click sent nothing.
  await create.click()
  await expect.element(failure).toHaveTextContent('No single address was found for Zoe. Complete it by hand.')
  await guests.fill('zoe@example.com')
  await create.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ attendees: ['zoe@example.com'] }])
})

test('a forward by the assistant shows only the guest field, and links to its event when done', async () => {
  const values = { action: 'forward', provider: 'google', 'event-id': 'event', attendees: 'zoe@example.com' }
  const tags = Object.entries(values).map(([name, value]) => `<qorcal-${name}>${value}</qorcal-${name}>`)
  const { server } = await openCard({ content: tags.join('\n') }, { title: 'Board meeting' })
  // The guest from the file already counts, so the forward can be sent at once. Backspace in the
  // empty field removes that guest, and without any guest there is nothing to send.
  await expect.element(save).toBeEnabled()
  const guests = page.getByRole('combobox', { name: 'Add guests' })
  await guests.click()
  await userEvent.keyboard('{Backspace}')
  await expect.element(save).toBeDisabled()
  await guests.fill('zoe@example.com')
  await save.click()
  await expect.poll(() => server.confirmed).toMatchObject([{ attendees: ['zoe@example.com'] }])
  await expect.element(page.getByRole('button', { name: 'Open in the calendar' })).toBeVisible()
  await expect.element(page.getByText('Board meeting')).toBeVisible()
  // A forward cannot change the event itself, so neither of these fields may appear.
  expect(title.or(page.getByRole('combobox', { name: 'Location' })).elements()).toEqual([])
})

test('adding a file does not make the next save a conflict', async () => {
  const event = exampleEvent({
    source: 'outlook',
    accountEmail: ACCOUNT.email,
    etag: '"1"',
    capabilities: { canManageAttachments: true },
  })
  const props = { event: calendarEventToQorcal(event, 'modify', ZONE), calendarEvent: event }
  const { server } = await openCard(props, event)
  await title.fill('Lunch')
  await userEvent.upload(page.getByLabelText('Attach a file'), new File(['soup'], 'Menu.txt'))
  // The upload gives the event version "2". Saving before it has finished would race with it, so
  // the test waits for the notice first.
  await expect.element(page.getByText('The file is attached.')).toBeVisible()
  await save.click()
  // The card has to take over the version from the upload. With "1", from its opening, its own
  // attachment would look like somebody else's change.
  await expect.poll(() => server.confirmed).toMatchObject([{ title: 'Lunch', etag: '"2"' }])
})
