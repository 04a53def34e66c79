/*
 * Runs the calendar panes in a browser page and checks how clicks, keys, reloads and removed
 * events affect an event's details, its editor, its menu and the focus. `openPane` prepares the
 * page for the tests, mostly through `openWeek`: it installs a bridge that answers from memory,
 * mounts one pane and waits until the events are loaded. A test then acts through the mouse and
 * keyboard, or changes the store or the server's answers, and polls `eventLayer` until it names
 * the expected layer: 'nothing', 'card', 'editor' or 'dialog'.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type Component, h, nextTick, shallowReactive } from 'vue'
import { SHELL_INTENT_BUS_KEY, type ShellIntent } from '#renderer/core/ports/shell-intents.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { CalendarAccount } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent, UpdateEventParams } from '#shared/types/calendar-event.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { boxAtRest } from '#tests/support/page/box-at-rest.ts'
import { eventLayer } from '#tests/support/page/event-layer.ts'
import { mouse } from '#tests/support/page/mouse.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import CalendarAgendaPane from '../../agenda/calendar-agenda-pane.vue'
import CalendarPane from '../../grid/calendar-pane.vue'
import CalendarMonthPane from '../../month/calendar-month-pane.vue'
import type { CalendarViewMode } from '../../store/settings.ts'
import { useCalendar } from '../../store/use-calendar.ts'

const { toasts } = useAppToast()
const toastTexts = () => toasts.value.map(({ text }) => text)

const OWN = exampleEvent({ id: 'own', title: 'Own', accountEmail: 'ada@example.com' })
/**
 * The account's own address is among the guests and somebody else is the organizer. This makes it
 * a meeting to answer, and a double click on it leads to the dialog instead of the editor.
 */
const INVITATION = exampleEvent({
  id: 'invitation',
  title: 'Invitation',
  startTime: '2024-05-07T10:00:00Z',
  endTime: '2024-05-07T11:00:00Z',
  accountEmail: 'ada@example.com',
  organizerEmail: 'ben@example.com',
  attendees: [
    { email: 'ada@example.com', optional: false },
    { email: 'cleo@example.com', optional: false },
  ],
})

beforeEach(async () => {
  // Only `Date` is faked. Timers keep running, so polling still works. The fixed day is a
  // Wednesday, and the invitation on the 7th falls in the same week.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2024-05-08T10:40:00Z') })
  localStorage.clear()
  await page.viewport(1100, 700)
  // Vitest runs the returned function after the test, which brings the real clock back.
  return () => vi.useRealTimers()
})

type Mode = Readonly<{ mode: CalendarViewMode; Pane: Component }>

const openWeek = (...events: readonly CalendarEvent[]) =>
  openPane({ mode: 'week', Pane: CalendarPane }, events)

const openPane = async ({ mode, Pane }: Mode, events: readonly CalendarEvent[]) => {
  const writes: UpdateEventParams[] = []
  // Tests change this object while the pane is open: `events` decides what the next load brings,
  // and a text in `refusal` makes updates fail with that message.
  const server = { refusal: '', events }
  const tracking = recordCalls<[string, ...unknown[]]>()
  openPageBridge({
    tracking: { event: tracking.answer },
    calendar: {
      // The events can be loaded again at any time, and must then stay on screen.
      listEventsCached: () => ({ success: true, data: { events } }),
      // Reads `server.events` at the time of the call, whereas the cached list above stays at the
      // events the pane was opened with.
      listEvents: () => ({ success: true, data: { events: server.events } }),
      getEvent: () => ({ success: true, data: null }),
      updateEvent(change) {
        // Recorded before the answer is chosen, so `writes` also contains refused changes.
        writes.push(change)
        return server.refusal
          ? { success: false, error: { message: server.refusal } }
          : { success: true, data: { eventId: change.eventId, htmlLink: '' } }
      },
    },
  })
  const intents: ShellIntent[] = []
  // Intents are only recorded and never carried out. A test that needs their effect, such as
  // leaving the calendar, must produce it itself.
  const bus = { post: (intent: ShellIntent) => void intents.push(intent), register: () => () => {} }
  // Reactive, so that setting `active` after mounting renders the pane again with the new value.
  const shown = shallowReactive({ active: true })
  showComponent(
    () => h('div', { style: 'display: flex; height: 700px' }, h(Pane, shown)),
    {},
    app => app.provide(SHELL_INTENT_BUS_KEY, bus),
  )
  const calendar = useCalendar()
  // Fixes the zone, so that the places of the events do not depend on the machine's own time zone.
  calendar.setReferenceTz('UTC')
  calendar.setViewMode(mode)
  await expect.poll(() => calendar.events.length).toBe(events.length)
  const tracked = () => tracking.calls.map(([name]) => name)
  return { calendar, shown, intents, writes, server, tracked }
}

/**
 * The name must start with the title and a comma, which excludes other buttons that merely mention
 * it. The title goes into the pattern unescaped, so it must not contain special characters.
 */
const chip = (title: string) => page.getByRole('button', { name: new RegExp(`^${title}, `) })

/** Uses the real mouse: the first click covers the event, so that the next one hits another element. */
const clickOn = async (title: string, atMs?: number, clickCount = 1): Promise<void> => {
  const { left, top } = await boxAtRest(() => chip(title).element())
  // The point lies 20 px from the left and 10 px from the top of the event. `atMs` sets the time
  // of the click, so the gap between two clicks does not depend on how fast the page is.
  await mouse('press', left + 20, top + 10, { atMs, clickCount })
  await mouse('release', left + 20, top + 10, { atMs, clickCount })
}

test('a click opens an event, a double click edits it, and a later second click closes it', async () => {
  const { tracked } = await openWeek(OWN, INVITATION)
  await clickOn('Own', 1000)
  await expect.poll(eventLayer).toBe('card')
  // 300 ms after the first click, within the limit of 400 ms. The card already covers the event,
  // so this is the case that `clickCoveredEvent` handles.
  await clickOn('Own', 1300, 2)
  await expect.poll(eventLayer).toBe('editor')
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('nothing')
  await expect.element(chip('Own')).toHaveFocus()

  await clickOn('Own', 2000)
  await expect.poll(eventLayer).toBe('card')
  // 500 ms after the click that opened the card, which is too late for a double click, so it only
  // closes the card. It then counts as a first click itself, and the one at 2800 follows it by 300
  // ms.
  await clickOn('Own', 2500)
  await expect.poll(eventLayer).toBe('nothing')
  // This click pairs with the one that has just closed the details.
  await clickOn('Own', 2800, 2)
  await expect.poll(eventLayer).toBe('editor')
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('nothing')

  await clickOn('Invitation', 3000)
  await expect.poll(eventLayer).toBe('card')
  await clickOn('Invitation', 3300, 2)
  await expect.poll(eventLayer).toBe('dialog')
  // Two and not three, because the double click on the invitation opens its dialog and is not
  // reported as an edit.
  expect(tracked().filter(name => name === 'calendar_event_edit_opened')).toHaveLength(2)
})

test('the details of a meeting stay open when a new list shows it from another mailbox', async () => {
  // The same meeting in a second mailbox: only the account differs.
  const copy = { ...INVITATION, accountId: 'gmail-b' }
  const { calendar, server } = await openWeek(INVITATION, copy)
  const readAgain = async (...events: readonly CalendarEvent[]) => {
    server.events = events
    await calendar.fetchEvents({ quiet: true })
    // Lets the components take in the new list before the layer is read.
    await nextTick()
    return eventLayer()
  }
  await clickOn('Invitation')
  await expect.poll(eventLayer).toBe('card')
  expect(await readAgain(copy, INVITATION)).toBe('card')
  // The entry that was clicked is now gone, and the details must carry on with the copy.
  expect(await readAgain(copy)).toBe('card')
  await expect.element(chip('Invitation')).toHaveAttribute('aria-expanded', 'true')
  // Only the entry from the first mailbox is declined and the copy is unchanged, yet the details
  // must close.
  await readAgain(copy, { ...INVITATION, myResponseStatus: 'declined' })
  await expect.poll(eventLayer).toBe('nothing')
})

test.each<Mode>([
  { mode: 'week', Pane: CalendarPane },
  { mode: 'month', Pane: CalendarMonthPane },
  { mode: 'agenda', Pane: CalendarAgendaPane },
])(
  'in the $mode, the focus moves to the next event after a meeting was declined in its details',
  async view => {
    // A day after the invitation, so this is the event that follows it and should receive the
    // focus.
    const times = { startTime: '2024-05-08T10:00:00Z', endTime: '2024-05-08T11:00:00Z' }
    const later = { ...OWN, id: 'later', title: 'Later', ...times }
    const { calendar, server } = await openPane(view, [OWN, INVITATION, later])
    // The clock stands on 8 May, so the pane is first taken back to a day before the invitation.
    calendar.goToDay(2024, 5, 6)
    // Accepts the title anywhere in the name, unlike `chip`, because the same lookup has to work
    // in all three panes.
    const button = (title: string) => page.getByRole('button', { name: RegExp(title) })
    await expect.element(button('Invitation')).toBeVisible()
    button('Invitation').element().focus()
    await userEvent.keyboard('{Enter}')
    await expect.poll(eventLayer).toBe('card')
    // The decline is not clicked here. It arrives with the next load, while the details are open.
    server.events = [OWN, { ...INVITATION, myResponseStatus: 'declined' }, later]
    await calendar.fetchEvents({ quiet: true })
    await expect.element(button('Later')).toHaveFocus()
  },
)

test("writing to a guest opens the mail and closes the event's details", async () => {
  const { shown, intents } = await openWeek(INVITATION)
  await clickOn('Invitation')
  await page.getByRole('button', { name: 'cleo@example.com' }).click()
  await page.getByTitle('Write to cleo@example.com').click()
  // The payload carries the account of the event, so the mail is tied to the mailbox in which the
  // meeting was found.
  expect(intents).toEqual([
    {
      kind: 'mail.composeTo',
      target: 'mail',
      payload: { address: 'cleo@example.com', accountId: 'gmail-a' },
    },
  ])
  // The bus does not switch the view, so the test does what follows when the mail opens: the pane
  // becomes inactive, and this closes the details.
  shown.active = false
  await expect.poll(eventLayer).toBe('nothing')
})

test('a card with unsaved edits is hidden while the mail is open, and is still there afterwards', async () => {
  const { shown } = await openWeek(OWN)
  ;(chip('Own').element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  const title = page.getByRole('textbox', { name: 'Title' })
  await title.fill('Mine')
  shown.active = false
  await expect.element(title).not.toBeInTheDocument()
  // A modal layer left behind would block the mail, so none may remain while the pane is inactive.
  expect(document.querySelector('[aria-modal="true"]')).toBeNull()
  shown.active = true
  // The same edit comes back with its focus and its unsaved text, not a fresh card.
  await expect.element(title).toHaveFocus()
  await expect.element(title).toHaveValue('Mine')
})

test('the focus stays in an open card, and no event below it opens', async () => {
  await openWeek(OWN, { ...OWN, id: 'other', title: 'Other' })
  ;(chip('Own').element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  const title = page.getByRole('textbox', { name: 'Title' })
  await title.fill('Mine')
  ;(chip('Other').element() as HTMLElement).focus()
  // The focus was put on an event below the card by script, and the card has to take it back.
  await expect.element(title).toHaveFocus()
  // Typed at wherever the focus is. It completes the title only if the field really has the focus
  // again.
  await userEvent.keyboard('!')
  await expect.element(title).toHaveValue('Mine!')
})

test('when an event disappears, the focus stays near its place, even while its card is open', async () => {
  const { calendar } = await openWeek(OWN, INVITATION, { ...OWN, id: 'earlier', title: 'Earlier' })
  // Removes the event from the store alone, without a new load from the server.
  const remove = ({ source, id }: CalendarEvent) => calendar.removeEvent(source, id)
  ;(chip('Own').element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  await expect.poll(eventLayer).toBe('editor')
  // The editor is still open at this point. Its event is gone, so on Escape the focus cannot
  // return there and goes to a neighbour.
  remove(OWN)
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('nothing')
  await expect.element(chip('Invitation')).toHaveFocus()
  // This time the focused event itself disappears with no card open, and only one event is left to
  // take the focus.
  remove(INVITATION)
  await expect.element(chip('Earlier')).toHaveFocus()
})

test('the focus stays in the details after the last proposed time was accepted', async () => {
  // This is the only proposal, so accepting it removes the very button that has the focus.
  const proposed = { proposedStart: '2024-05-07T10:00:00Z', proposedEnd: '2024-05-07T11:00:00Z' }
  await openWeek({ ...OWN, attendees: [{ email: 'cleo@example.com', optional: false, ...proposed }] })
  ;(chip('Own').element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  const accept = page.getByRole('button', { name: 'Accept this time' })
  await expect.element(accept).toBeVisible()
  ;(accept.element() as HTMLElement).focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(accept).not.toBeInTheDocument()
  // A browser drops the focus to the page's body when the focused element is removed. `closest`
  // would then give null, and the keyboard user would have lost the dialog.
  await expect.poll(() => document.activeElement?.closest('[role="dialog"]')).not.toBeNull()
})

// The last value of a row is the expected direction of scrolling: 0 for no movement, 1 for
// upwards.
test.each([
  ['the mouse leaves the hours where they are', () => page.getByRole('button', { name: 'Close' }).click(), 0],
  ['the keyboard brings the next event into view', () => userEvent.keyboard('{Escape}'), 1],
] as const)('after an event has disappeared, %s', async (_what, close, moves) => {
  const [startTime, endTime] = ['2024-05-06T21:00:00Z', '2024-05-06T22:00:00Z']
  const { calendar } = await openWeek({ ...OWN, title: 'Evening', startTime, endTime }, INVITATION)
  const hours = document.querySelector('.week-scroll') ?? expect.unreachable()
  // Scrolled to the end of the day, so that the evening event is in view and the invitation at
  // 10:00 lies further up.
  hours.scrollTop = hours.scrollHeight
  await clickOn('Evening')
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  await expect.poll(eventLayer).toBe('editor')
  await expect.element(page.getByTestId('event-details')).not.toBeInTheDocument()
  calendar.removeEvent(OWN.source, OWN.id)
  // Read after the removal but before closing, so that only the scrolling caused by closing is
  // measured.
  const { scrollTop } = hours
  await close()
  // The focus goes to the same event in both cases. Only the scrolling differs.
  await expect.element(chip('Invitation')).toHaveFocus()
  // A position that falls from 600 to 400 gives the sign of 200, which is 1. An unchanged position
  // gives 0.
  expect(Math.sign(scrollTop - hours.scrollTop)).toBe(moves)
})

test('by keyboard, an event opens and expands, and each Escape goes one step back', async () => {
  const { calendar } = await openWeek(INVITATION)
  const opener = chip('Invitation').element() as HTMLElement
  opener.focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(eventLayer).toBe('card')
  // Opening by keyboard puts the focus on this button, so the next Enter expands the card.
  await expect.element(page.getByRole('button', { name: 'Expand' })).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(eventLayer).toBe('dialog')
  await expect.poll(() => document.activeElement?.closest('[role="dialog"]')).not.toBeNull()
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('card')
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('nothing')
  await expect.element(chip('Invitation')).toHaveFocus()

  calendar.requestEventFocus({ eventId: 'invitation', startTimeIso: INVITATION.startTime, openDetails: true })
  await expect.poll(eventLayer).toBe('card')
  // An empty list takes the event away, which closes its details.
  calendar.events = []
  await expect.poll(eventLayer).toBe('nothing')
  calendar.events = [INVITATION]
  await expect.element(chip('Invitation')).toBeVisible()
  // The details must have been given up, not just hidden, so the returning event stays closed.
  // This is read only once the event is visible again, since before that it would prove nothing.
  expect(eventLayer()).toBe('nothing')
})

test('the details of an event close when a notification opens another event', async () => {
  const { calendar } = await openWeek(OWN, INVITATION)
  // Without `openDetails`, the request only leads to the event and marks it. Waiting for the mark
  // ensures that the request has been handled before the layer is checked.
  const leadTo = async ({ id: eventId, startTime: startTimeIso, title }: CalendarEvent) => {
    calendar.requestEventFocus({ eventId, startTimeIso })
    await expect.element(chip(title)).toHaveClass(/is-located/)
  }
  await clickOn('Invitation')
  await userEvent.click(page.getByRole('button', { name: 'More answers' }))
  await userEvent.click(page.getByRole('menuitem', { name: 'Add a note' }))
  await userEvent.keyboard('Running late')
  // A notification about the event that is already open must leave its details alone.
  await leadTo(INVITATION)
  expect(eventLayer()).toBe('card')
  await leadTo(OWN)
  await expect.poll(eventLayer).toBe('nothing')
  await clickOn('Invitation')
  // The unsent note outlives the closing of the details and is there when the same event is opened
  // again.
  await expect.element(page.getByRole('textbox')).toHaveValue('Running late')
})

test('the menu of an event can answer it, write to its people and change its colour', async () => {
  const { calendar, intents, writes, server } = await openWeek(OWN, INVITATION)
  // The menu looks up the colour capability by account, so the events' account must be known here.
  // The cast allows a partial account.
  calendar.calendarAccounts = [
    { id: 'gmail-a', eventColorCapability: { status: 'ok' }, calendars: [] } as unknown as CalendarAccount,
  ]
  const pick = async (title: string, item: string): Promise<void> => {
    await chip(title).click({ button: 'right' })
    await page.getByRole('menuitem', { name: item, exact: true }).click()
  }
  await pick('Invitation', 'Maybe')
  // Picking an answer in the menu leads to the details, with that answer selected.
  await expect.element(page.getByRole('radio', { name: 'Maybe' })).toBeChecked()
  await userEvent.keyboard('{Escape}')
  await expect.poll(eventLayer).toBe('nothing')

  await pick('Invitation', 'Reply to all')
  // The organizer and the other guest are addressed, but not the account's own address, although
  // it is among the guests.
  expect(intents).toMatchObject([
    {
      kind: 'mail.composeEventReply',
      payload: { to: ['ben@example.com', 'cleo@example.com'], accountId: 'gmail-a' },
    },
  ])

  // Visible only while the colours are open, so its absence below shows that the menu has closed.
  const basil = page.getByRole('menuitemradio', { name: 'Basil' })
  await pick('Own', 'Color')
  await basil.click()
  await expect.poll(() => writes).toMatchObject([{ eventId: 'own', colorId: '10' }])
  await expect.element(basil).not.toBeInTheDocument()
  expect(toastTexts()).toEqual([])

  // From here on the server refuses updates. The menu must still close, and a toast tells the user
  // that the colour was not changed.
  server.refusal = 'refused'
  await pick('Own', 'Color')
  await page.getByRole('menuitemradio', { name: 'No color' }).click()
  await expect.poll(toastTexts).toEqual(['The color could not be changed. Try again.'])
  await expect.element(basil).not.toBeInTheDocument()
})
