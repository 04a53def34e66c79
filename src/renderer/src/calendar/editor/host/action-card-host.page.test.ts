/*
 * Mounts the action card host in a browser page and checks how the card reacts to edits, saves,
 * newer versions and keys. `openHost` connects the host to a bridge whose calendar answers come
 * from the mutable `server` object. A test opens a card through `host.open` or `host.openSeed`,
 * and simulates a change made elsewhere with `change`, which updates the server and the list
 * before it pushes `onEventsChanged`. Saves are recorded in `server.confirmed` and reminders in
 * `server.reminders`, so the payload can be checked as well as the screen. The card reacts
 * asynchronously, so most results are awaited or polled.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type App, h, nextTick, ref } from 'vue'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import SignatureEditor from '#renderer/compose/signature-editor.vue'
import { DESCRIPTION_EDITOR_COMPONENT_KEY } from '#renderer/core/ports/provided-components.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { CalendarConfirmResult, QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import type {
  CalendarAttendee,
  CalendarEvent,
  GetEventParams,
  UpdateEventParams,
} from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { CALENDARS } from '#tests/support/page/calendar-card.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { calendarEventToQorcal, createSeed, seedForAddGuests } from '../seeds.ts'
import ActionCardHost from './action-card-host.vue'

/**
 * The first version of the event. Tests make a newer version by copying it with another etag, and
 * `getEvent` finds the copy as long as the id stays the same.
 */
const EVENT = exampleEvent({ etag: '1', accountEmail: 'ada@example.com', isOrganizer: true })
/** The same meeting in the calendar of another account. */
const INVITATION = { ...EVENT, accountId: 'gmail-b', accountEmail: 'ben@example.com' }

/**
 * `as const` keeps `success` as the literal `true`, which `IpcResult` needs to tell a success from
 * a failure.
 */
const done = <Data>(data: Data) => ({ success: true, data }) as const

/** Shows the host, and a button below it. */
const openHost = () => {
  // Read anew at each call, so a test can replace `event` or `confirm` while the card is open.
  const server = {
    event: EVENT as CalendarEvent | null,
    confirmed: [] as QorcalConfirmPayload[],
    reminders: [] as UpdateEventParams['reminder'][],
    // The wide return type lets tests put a refusal or a pending promise in place of this
    // immediate success.
    confirm: (): IpcResult<CalendarConfirmResult> | Promise<IpcResult<CalendarConfirmResult>> =>
      done({ eventId: EVENT.id, htmlLink: '' }),
  }
  // Looks at the id alone. With `event` set to null, or to an occurrence with a new id, the old id
  // gets a 404, which the card treats as an event that has disappeared.
  const getEvent = ({ eventId }: GetEventParams) =>
    server.event?.id === eventId
      ? done(server.event)
      : { success: false as const, error: { message: eventId, status: 404 } }
  const { push } = openPageBridge({
    tracking: { event: recordCalls().answer },
    log: { forward: recordCalls().answer },
    auth: { getSession: async () => null },
    mail: { listAccounts: () => done([]), searchContacts: () => done([]) },
    calendar: {
      getEvent,
      listAccounts: () => done({ accounts: [CALENDARS], defaultAccountId: null, sourcesConnected: false }),
      // The list of calendars is refused in all these tests, so nothing here may depend on it.
      listCalendars: () => ({ success: false, error: { message: 'refused' } }),
      getNotificationSettings: () => done({ defaultReminderMinutes: 10 as const, enabled: true }),
      // Reminders arrive through this call and not with the rest of the edits in
      // `calendarConfirm`, so they are recorded separately.
      updateEvent: ({ reminder }) => {
        server.reminders.push(reminder)
        return done({ eventId: EVENT.id, htmlLink: '' })
      },
    },
    nativeAgent: {
      // The request is recorded before `confirm` runs, so a replaced `confirm` can decide by
      // `server.confirmed.at(-1)`.
      calendarConfirm: request => {
        server.confirmed.push(request)
        return server.confirm()
      },
    },
  })
  const host = ref<InstanceType<typeof ActionCardHost>>()
  // The button gives the page something focusable outside the dialog, to check where the focus
  // goes after closing.
  const draw = () => [h('button', 'Below'), h(ActionCardHost, { ref: host })]
  showComponent({ render: draw }, {}, (app: App) =>
    app.provide(DESCRIPTION_EDITOR_COMPONENT_KEY, SignatureEditor),
  )
  const calendar = useCalendar()
  // Both entries have the same id, and the invitation comes first. Code that searched by id alone
  // would find the event of the wrong account.
  calendar.events = [INVITATION, EVENT]
  // The server has to hold the new version before the push, since the push makes the card read
  // again. With null the list stays as it was, so only the single read reports that the event is
  // gone.
  const change = (event: CalendarEvent | null) => {
    server.event = event
    if (event) calendar.events = [INVITATION, event]
    push('calendar', 'onEventsChanged', { action: 'updated' } as never)
  }
  if (!host.value) throw new Error('The host is not there')
  return { host: host.value, server, calendar, change }
}

const dialog = page.getByRole('dialog')
const title = page.getByRole('textbox', { name: 'Title' })
const save = page.getByRole('button', { name: 'Save', exact: true })
const toasts = () => useAppToast().toasts.value.map(({ text }) => text)

test('"Add guests" focuses the guest field, even after the event was loaded again', async () => {
  const { host, change } = openHost()
  host.open(EVENT, 'modify', { startsWithGuests: true })
  const guests = page.getByRole('combobox', { name: 'Add guests' })
  await expect.element(guests).toHaveFocus()
  change({ ...EVENT, etag: '2', title: 'Second' })
  await expect.element(title).toHaveValue('Second')
  await expect.element(guests).toHaveFocus()

  // In this form, the scope of the series comes before the guest field.
  host.openSeed(seedForAddGuests({ ...EVENT, recurring: true }, 'UTC', { inPlace: true }))
  // The guest field of the first card already had the focus. Waiting for the radio buttons makes
  // sure that the next line looks at the second card.
  await expect.element(page.getByRole('radio').first()).toBeVisible()
  await expect.element(guests).toHaveFocus()
})

test('an event changed elsewhere is replaced at once, but with unsaved edits the new version is only offered', async () => {
  const { host, change } = openHost()
  host.open(EVENT, 'modify')
  await expect.element(title).toHaveFocus()
  change({ ...EVENT, etag: '2', title: 'Second' })
  await expect.element(title).toHaveValue('Second')
  await expect.element(title).toHaveFocus()

  // From here on the card holds an unsaved edit, so version 3 may not replace it until the user
  // asks for it.
  await title.fill('Mine')
  change({ ...EVENT, etag: '3', title: 'Third' })
  const reload = page.getByRole('button', { name: 'Show the newest version' })
  await expect.element(reload).toBeVisible()
  await expect.element(title).toHaveValue('Mine')
  await reload.click()
  await expect.element(title).toHaveValue('Third')
  expect(reload.elements()).toEqual([])
})

test('the focus stays in the same field when a newer version replaces the card', async () => {
  const { host, change } = openHost()
  const event = { ...EVENT, location: 'Old shed', description: 'Bring cups' }
  // The server must know the place and the description before the card opens, or the first read
  // would return `EVENT` without them.
  change(event)
  host.open(event, 'modify')
  const place = page.getByRole('combobox', { name: 'Location' })
  const description = page.getByRole('textbox', { name: 'Add a description' })
  await expect.element(description).toHaveTextContent('Bring cups')
  // Puts the caret after the third character, lets a newer version arrive and then types. The
  // position of the "!" shows whether both the field and the caret survived: "Old shed" becomes
  // "Old! shed". The title doubles as the etag, so each call makes a distinct version.
  const writeAfterNews = async (field: typeof place, newTitle: string) => {
    await field.click()
    await userEvent.keyboard('{Home}{ArrowRight}{ArrowRight}{ArrowRight}')
    change({ ...event, etag: newTitle, title: newTitle })
    await expect.element(title).toHaveValue(newTitle)
    await userEvent.keyboard('!')
  }
  await writeAfterNews(place, 'Second')
  await expect.element(place).toHaveValue('Old! shed')
  // Takes the "!" back, so that the card holds no edit any more. Otherwise the third version would
  // only be offered and the title would not change.
  await userEvent.keyboard('{Backspace}')
  await writeAfterNews(description, 'Third')
  await expect.element(description).toHaveTextContent('Bri!ng cups')
})

test("a newer version waits while a time or an input method's word is unfinished", async () => {
  const { host, change } = openHost()
  const reload = page.getByRole('button', { name: 'Show the newest version' })
  host.open(EVENT, 'modify')
  const start = page.getByRole('combobox', { name: 'Start time' })
  // A single digit is left in the field without confirming it, so the time is still being typed
  // when the new version arrives.
  await start.fill('1')
  change({ ...EVENT, etag: '2', title: 'Second' })
  await expect.element(reload).toBeVisible()
  await expect.element(start).toHaveValue('1')
  await reload.click()
  await expect.element(title).toHaveValue('Second')

  await title.click()
  const field = title.element() as HTMLInputElement
  // Starts a composition that is never ended, as if the user were still choosing a character.
  // Events made by a script do not change the text of a field, so the value is set by hand before
  // the input event announces it.
  field.dispatchEvent(new CompositionEvent('compositionstart', { bubbles: true }))
  field.value = 'に'
  field.dispatchEvent(new InputEvent('input', { bubbles: true, isComposing: true }))
  change({ ...EVENT, etag: '3', title: 'Third' })
  await expect.element(reload).toBeVisible()
  await expect.element(title).toHaveValue('に')
})

test("a newer version keeps the user's edits in fields that nobody else has changed", async () => {
  const { host, server, change } = openHost()
  // `map` returns an array of unknown length. The cast to a tuple makes each of the three guests
  // defined for the type checker.
  const [cleo, dan, eve] = ['cleo', 'dan', 'eve'].map(name => ({
    email: `${name}@example.com`,
    optional: false,
  })) as [CalendarAttendee, CalendarAttendee, CalendarAttendee]
  const series = { ...EVENT, recurring: true, location: 'Shed', attendees: [cleo] }
  change(series)
  host.open(series, 'modify')
  await title.fill('Mine')
  await page.getByRole('combobox', { name: 'Add guests' }).fill(dan.email)
  await userEvent.keyboard('{Enter}')
  await page.getByRole('radio', { name: 'The whole series' }).click()
  await page.getByRole('option', { name: 'Tomato' }).click()
  await page.getByRole('combobox', { name: /^Reminder/ }).click()
  await page.getByRole('option', { name: '30 minutes before' }).click()
  const place = page.getByRole('combobox', { name: 'Location' })
  await place.fill('My shed')
  // The other side moves the meeting and invites Eve. Both sides have changed the location, so
  // there the newer version wins, while the title, Dan, the scope, the colour and the reminder
  // were changed only by the user and are kept.
  change({ ...series, etag: '2', location: 'Pier 4', attendees: [cleo, eve] })
  await page.getByRole('button', { name: 'Show the newest version' }).click()
  await expect.element(place).toHaveValue('Pier 4')
  await expect.element(title).toHaveValue('Mine')
  await save.click()
  // Guests are sent as a difference from the loaded version. Eve came with version 2, so only Dan
  // is listed as added.
  await expect
    .poll(() => server.confirmed)
    .toMatchObject([
      {
        etag: '2',
        title: 'Mine',
        scope: 'all',
        colorId: '11',
        attendeeChanges: { add: [dan.email], remove: [] },
      },
    ])
  expect(server.reminders).toEqual([{ mode: 'custom', minutesBefore: 30 }])
})

test('edits can still be saved after a guest has answered', async () => {
  const { host, server, change } = openHost()
  // Accepts a save only if it is based on version 2, and answers any other with a conflict, as a
  // server does that compares etags.
  server.confirm = () =>
    server.confirmed.at(-1)?.etag === '2'
      ? done({ eventId: EVENT.id, htmlLink: '' })
      : { success: false, error: { message: 'HTTP 409', code: 'conflict' } }
  host.open(EVENT, 'modify')
  await title.fill('Mine')
  change({ ...EVENT, etag: '2' })
  // A click can come before the card has adopted version 2. That save is refused and the card
  // stays open, so the next round clicks again. Once the card is closed there is no button left,
  // hence the check of `isOpen` before the click.
  await expect
    .poll(async () => {
      if (host.isOpen) await save.click()
      return host.isOpen
    })
    .toBe(false)
  expect(server.confirmed.at(-1)?.title).toBe('Mine')
})

test('a saved card reports success even if the saved event has been loaded before', async () => {
  const { host, server, change } = openHost()
  const confirming = Promise.withResolvers<IpcResult<CalendarConfirmResult>>()
  // Keeps the save pending, so that the saved event can arrive before the answer to the save.
  server.confirm = () => confirming.promise
  host.open(EVENT, 'modify')
  await title.fill('Mine')
  await save.click()
  await expect.poll(() => server.confirmed).toHaveLength(1)
  // Escape must not close the card while the save is under way; the notice below is still visible
  // after it.
  await userEvent.keyboard('{Escape}')
  change({ ...EVENT, etag: '2', title: 'Mine' })
  await expect.element(page.getByText('This event has changed in the meantime.')).toBeVisible()
  confirming.resolve(done({ eventId: EVENT.id, htmlLink: '' }))
  await expect.poll(() => host.isOpen).toBe(false)
  // Exactly one message: the early arrival of the saved event may not add a second one or turn the
  // success into a conflict.
  expect(toasts()).toEqual(['Your calendar has been updated.'])
})

test('an event that has disappeared can be searched for again', async () => {
  const { host, server, change } = openHost()
  const below = page.getByRole('button', { name: 'Below' })
  // Gives the button the focus before the card opens, so that the last line can check that it gets
  // it back.
  await below.click()
  host.open(EVENT, 'modify')
  await expect.element(dialog).toHaveAccessibleName('Planning the garden')
  change(null)
  const notice = page.getByText('This event can no longer be found. It may have been deleted.')
  await expect.element(notice).toBeVisible()
  // Set directly and not through `change`, so no push announces the return and the card learns of
  // it from "Try again".
  server.event = EVENT
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => notice.elements()).toEqual([])
  await expect.element(title).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  expect(host.isOpen).toBe(false)
  await expect.element(below).toHaveFocus()
})

test('the views show a deletion or an answer at once, in the right calendar', async () => {
  const { host, calendar, change } = openHost()
  host.openSeed({ ...calendarEventToQorcal(EVENT, 'respond', 'UTC'), response: 'accepted' })
  await page.getByRole('button', { name: 'Send answer' }).click()
  await expect.poll(() => host.isOpen).toBe(false)
  // The order is that of `calendar.events`: the invitation has no pending answer, and only the
  // entry of the answering account shows "accepted".
  const answers = calendar.events.map(event => calendar.pendingResponseStatus(event))
  expect(answers).toEqual([undefined, 'accepted'])

  host.open(EVENT, 'modify')
  // An event that was read singly can name its calendar differently than the list does.
  change({ ...EVENT, etag: '2', title: 'Second', calendarId: 'primary' })
  await expect.element(title).toHaveValue('Second')
  // Restores the list's own calendar id after `change` put "primary" there too. The card still
  // holds "primary", so the deletion must find the entry although the two names differ.
  calendar.events = [INVITATION, EVENT]
  await title.fill('Mine')
  const askDeletion = page.getByRole('button', { name: 'Delete', exact: true })
  await askDeletion.click()
  // The harmless choice has the focus, so a hasty Enter keeps the event and the unsaved title.
  await expect.element(page.getByRole('button', { name: 'Keep it' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(title).toHaveValue('Mine')
  await askDeletion.click()
  await page.getByRole('button', { name: 'Delete event' }).click()
  await expect.poll(() => host.isOpen).toBe(false)
  expect(calendar.events).toEqual([])
})

test.each(['html', 'text'] as const)(
  'a description that takes no further letter says why: %s',
  async descriptionFormat => {
    const { host } = openHost()
    const seed = { ...createSeed('2024-05-06T10:00', '2024-05-06T10:30', 'UTC', null), descriptionFormat }
    const full = page.getByText('8,000 / 8,000')
    // One character below the limit of 8,000. The counter is still hidden, and the single "b"
    // fills the last place and makes it appear.
    host.openSeed({ ...seed, description: 'a'.repeat(7999) })
    const text = page.getByRole('textbox', { name: /description/i })
    await text.click()
    await expect.element(full).not.toBeInTheDocument()
    await userEvent.keyboard('b')
    await expect.element(full).toBeVisible()
  },
)

test('the card of a forwarded copy has its own title', async () => {
  const { host } = openHost()
  const seed = createSeed('2024-05-06T10:00', '2024-05-06T10:30', 'UTC', null)
  host.openSeed({ ...seed, forwardCopy: true })
  await expect.element(page.getByRole('heading', { name: 'Forward a copy' })).toBeVisible()
})

test('Escape closes an open menu first, and then the dialog', async () => {
  const { host } = openHost()
  host.openSeed(createSeed('2024-05-06T10:00', '2024-05-06T10:30', 'UTC', null))
  await page.getByRole('button', { name: /^Change the time zone/ }).click()
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => dialog.elements()).toHaveLength(1)
  await page.getByRole('combobox', { name: 'Add guests' }).fill('ada')
  await userEvent.keyboard('{Escape}')
  // Gives Vue time to react to the key. Without it, `isOpen` could still be true only because the
  // closing had not happened yet.
  await nextTick()
  expect(host.isOpen).toBe(true)
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => host.isOpen).toBe(false)
})

test('edits of an occurrence are saved although its series was just moved and its occurrences have new ids', async () => {
  const { host, server, calendar, change } = openHost()
  const date = { ...EVENT, id: 'at-ten', recurring: true, recurringEventId: 'series' }
  const startTime = '2024-05-06T12:00:00Z'
  const moved = { ...date, id: 'at-noon', etag: '2', startTime, endTime: '2024-05-06T13:00:00Z' }
  change(date)
  const move = Promise.withResolvers<IpcResult<CalendarConfirmResult>>()
  // The move is still under way when the card opens with the old id. It is not awaited, because it
  // ends only when the test resolves `move`.
  void calendar.changeInOrder(date, { startTime, etag: date.etag }, () => move.promise)
  host.open(date, 'modify')
  await title.fill('Harvest')
  move.resolve(done({ eventId: moved.id, htmlLink: '', event: moved }))
  await move.promise
  // From now on the server knows only "at-noon", and a request for "at-ten" gets a 404. The save
  // has to use the id and etag from the answer to the move.
  change(moved)
  await save.click()
  await expect
    .poll(() => server.confirmed)
    .toMatchObject([{ eventId: moved.id, etag: '2', title: 'Harvest' }])
})

test('edits of an occurrence are kept when somebody else moves the series', async () => {
  const { host, server, change } = openHost()
  const date = { ...EVENT, id: 'at-ten', recurring: true, recurringEventId: 'series' }
  const [startTime, endTime] = ['2024-05-06T12:00:00Z', '2024-05-06T13:00:00Z']
  change(date)
  host.open(date, 'modify')
  await title.fill('Harvest')
  // Here no answer of an own move tells the card the new id. Its read of "at-ten" fails, and "Try
  // again" has to find the occurrence under "at-noon" without losing the typed title.
  change({ ...date, id: 'at-noon', etag: '2', startTime, endTime })
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => page.getByText('This event can no longer be found').elements()).toEqual([])
  await expect.element(title).toHaveValue('Harvest')
  await save.click()
  await expect
    .poll(() => server.confirmed)
    .toMatchObject([{ eventId: 'at-noon', etag: '2', title: 'Harvest' }])
  // The new time came from somebody else, so it may not be sent as if the user had changed it.
  expect(server.confirmed[0]).not.toHaveProperty('startTime')
})
