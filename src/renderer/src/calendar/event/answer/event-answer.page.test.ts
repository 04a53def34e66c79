/*
 * Mounts the answer area of an invitation in a browser page, next to the toasts, and compares what
 * the user sees with what reaches the main process. `showInvitation` puts a small server behind
 * the bridge, whose fields a test changes as it runs: the next reply, an outage, or a promise that
 * holds replies back. Assigning `host.event` opens another event in the same component. Requests
 * are recorded before any waiting, so a test can inspect them while the reply is still due.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import ToastHost from '#renderer/components/toast-host.vue'
import type {
  CalendarEvent,
  CalendarProposal,
  ProposeNewTimeParams,
  RespondEventParams,
  RsvpResult,
  UpdateEventParams,
} from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import EventAnswer from './event-answer.vue'

const FAILURE = { success: false, error: { message: 'HTTP 500' } } as const
/**
 * Has no `appliedScope`; tests of a series add it where the message depends on it.
 */
const ANSWERED: RsvpResult = { eventId: 'event', htmlLink: '', providerUpdated: true }

/**
 * The account's address differs from the organiser's, so the user is a guest. The etag is there to
 * show which requests pass it on.
 */
const invitation = (fields: Partial<CalendarEvent> = {}): CalendarEvent =>
  exampleEvent({
    accountEmail: 'ada@example.com',
    organizerEmail: 'mira@example.com',
    role: 'invitee',
    etag: '"1"',
    ...fields,
  })

const proposal = (eventId: string): CalendarProposal => ({
  id: `of ${eventId}`,
  eventId,
  platform: 'google',
  proposedStart: '2024-05-07T10:00:00Z',
  proposedEnd: '2024-05-07T11:00:00Z',
  originalStart: '2024-05-06T10:00:00Z',
  originalEnd: '2024-05-06T11:00:00Z',
  message: null,
  proposerName: null,
  createdAt: null,
})

const showInvitation = (fields: Partial<CalendarEvent> = {}) => {
  // The handlers read these fields at the time of each call, so a change applies to the next
  // request without mounting again.
  const server = {
    answers: [] as RespondEventParams[],
    proposals: [] as ProposeNewTimeParams[],
    moves: [] as UpdateEventParams[],
    answer: { success: true, data: ANSWERED } as IpcResult<RsvpResult>,
    isDown: false,
    wait: Promise.resolve(),
    list: async (_eventId: string): Promise<readonly CalendarProposal[]> => [],
  }
  const { push } = openPageBridge({
    calendar: {
      respondEvent: async answer => {
        server.answers.push(answer)
        // `server.answer` is read after this wait, so a reply that is held back can still be
        // changed.
        await server.wait
        return server.answer
      },
      getEvent: () => ({ success: true, data: null }),
      listProposals: async ({ eventId }) => ({ success: true, data: await server.list(eventId) }),
      proposeNewTime: async sent => {
        server.proposals.push(sent)
        await server.wait
        return server.isDown ? FAILURE : { success: true, data: { eventId: sent.eventId, htmlLink: '' } }
      },
      updateEvent: change => {
        server.moves.push(change)
        return server.isDown ? FAILURE : { success: true, data: { eventId: change.eventId, htmlLink: '' } }
      },
    },
  })
  // Rendering reads `event` from this object, so a new event reaches the mounted component as a
  // changed prop, and the component's state is put to the test.
  const host = shallowReactive({ event: invitation(fields) })
  let calendar: ReturnType<typeof useCalendar> | undefined
  showComponent({
    setup() {
      calendar = useCalendar()
      // Fixed, so that the expected texts do not depend on the computer: 10:00 UTC in May is 6:00
      // AM in New York.
      calendar.referenceTz = 'America/New_York'
      return () => [h(EventAnswer, host), h(ToastHost)]
    },
  })
  if (!calendar) throw new Error('The calendar was not set up')
  return { server, host, calendar, push }
}

/**
 * Without `exact`, "Accept" would also match "Accept this time".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const menuItem = (name: string) => page.getByRole('menuitem', { name, exact: true })
const choose = async (name: string) => {
  await button('More answers').click()
  await menuItem(name).click()
}
/**
 * The part that requests for the default invitation have in common.
 */
const ANSWER = { eventId: 'event', platform: 'google', accountEmail: 'ada@example.com' }

test('a proposal that seemed not to be sent is listed once the servers answer', async () => {
  const { server, push } = showInvitation()
  await expect.element(page.getByText('You have not answered yet')).toBeVisible()
  push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
  // Lets the page notice the offline state first; two changes in the same tick could merge into
  // none.
  await nextTick()
  // Replaced before the connection returns. The event stays the same, so the proposal can appear
  // only if the list is requested again.
  server.list = async id => [proposal(id)]
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.element(page.getByText(/^You proposed/)).toBeVisible()
})

test('an answer shows as pressed once the server has it, and a series asks for the scope', async () => {
  const { server, host } = showInvitation()
  await button('Accept').click()
  await expect.element(page.getByText('Your answer was sent.')).toBeVisible()
  await expect.element(button('Accept')).toHaveAttribute('aria-pressed', 'true')
  await expect.element(page.getByText('You have accepted')).toBeVisible()

  // A new id makes this a different event, so the acceptance above does not carry over.
  host.event = invitation({ id: 'date', recurring: true, recurringEventId: 'series' })
  server.answer = { success: true, data: { ...ANSWERED, appliedScope: 'all' } }
  await button('Decline').click()
  await menuItem('The whole series').click()
  await expect.element(page.getByText('Your answer to the whole series was sent.')).toBeVisible()

  // For a CalDAV series the menu offers no single date, but the user must still confirm that the
  // whole series is meant.
  host.event = invitation({ id: 'dav', source: 'caldav', recurring: true, capabilities: { canRsvp: true } })
  await button('Maybe').click()
  await expect.element(menuItem('Only this event')).not.toBeInTheDocument()
  await menuItem('The whole series').click()
  // No text on the page is awaited for the third answer, so the number of requests is polled.
  await expect.poll(() => server.answers.length).toBe(3)
  // The single event is sent without a scope. All three events have an etag, but only the CalDAV
  // request carries it.
  expect(server.answers).toEqual([
    { ...ANSWER, response: 'accepted' },
    { ...ANSWER, eventId: 'date', response: 'declined', scope: 'all' },
    { ...ANSWER, eventId: 'dav', platform: 'caldav', response: 'tentative', scope: 'all', etag: '"1"' },
  ])
})

test('a note is sent with the answer, and is kept with its event until it has reached the organiser', async () => {
  const { server, host } = showInvitation()
  await choose('Add a note')
  // The keys go to whatever has the focus, so this also requires that the note field takes it on
  // opening. The spaces at both ends matter below.
  await userEvent.keyboard(' I am late ')
  // While a note is open this only selects the answer; "Send answer" sends it.
  await button('Decline').click()
  server.answer = FAILURE
  await button('Send answer').click()
  await expect.element(page.getByText('Your answer was not sent. Try again.')).toBeVisible()
  await expect.element(page.getByText('You have not answered yet')).toBeVisible()

  const note = page.getByRole('textbox', { name: 'Note to the organizer' })
  // The same object is put back later, to show that the draft belongs to its event and survives a
  // visit to another one.
  const first = host.event
  host.event = invitation({ id: 'other' })
  await expect.element(note).not.toBeInTheDocument()
  host.event = first
  await expect.element(note).toHaveValue(' I am late ')
  // The answer itself succeeds here, but the note did not get through, so the text must stay for
  // another attempt.
  server.answer = { success: true, data: { ...ANSWERED, providerUpdated: false } }
  await button('Send answer').click()
  await expect.element(page.getByText(/your note did not reach the organizer/)).toBeVisible()
  await expect.element(note).toHaveValue(' I am late ')
  server.answer = { success: true, data: ANSWERED }
  await button('Send answer').click()
  await expect.element(note).not.toBeInTheDocument()
  // The second request is the one after the failure. The note is trimmed when sent, while the
  // field kept its spaces.
  expect(server.answers[1]).toEqual({ ...ANSWER, response: 'declined', comment: 'I am late' })
})

test('a note written while an answer is being sent is kept for the next answer', async () => {
  const { server } = showInvitation()
  const late = Promise.withResolvers<void>()
  // Holds the reply to "Accept" back until the note has been typed. That answer left without the
  // note, so its success must not clear the field.
  server.wait = late.promise
  await button('Accept').click()
  await choose('Add a note')
  await userEvent.keyboard('I am late')
  late.resolve()
  await expect.element(page.getByText('Your answer was sent.')).toBeVisible()
  await expect.element(page.getByRole('textbox', { name: 'Note to the organizer' })).toHaveValue('I am late')
})

test('each event sends only one answer at a time, and none is shown to the next user', async () => {
  const { server, host, push } = showInvitation()
  const late = Promise.withResolvers<void>()
  server.wait = late.promise
  await button('Accept').click()
  // `force` clicks without waiting for the button to become enabled, which it does not while the
  // first answer is under way.
  await button('Decline').click({ force: true })
  await expect.element(button('Accept')).toHaveAttribute('aria-busy', 'true')
  host.event = invitation({ id: 'other' })
  // The lock belongs to one event: another can be answered meanwhile.
  await expect.element(button('Accept')).toHaveAttribute('aria-disabled', 'false')
  host.event = invitation()
  // The click on "Decline" has sent nothing.
  expect(server.answers.map(({ response }) => response)).toEqual(['accepted'])
  // The user logs out before the reply arrives. The reply must then neither mark the event as
  // answered nor show a message.
  push('auth', 'onLoggedOut', { reason: 'user_initiated' })
  late.resolve()
  await expect.element(button('Accept')).toHaveAttribute('aria-disabled', 'false')
  await expect.element(page.getByText('You have not answered yet')).toBeVisible()
  await expect.element(page.getByText('Your answer was sent.')).not.toBeInTheDocument()
})

test("a proposed time is in the calendar's zone, whatever the computer's zone is", async () => {
  const { server, host, calendar } = showInvitation()
  await choose('Propose another time')
  await expect.element(page.getByRole('button', { name: /^Start date/ })).toHaveFocus()
  const start = page.getByRole('combobox', { name: 'Start time' })
  await expect.element(start).toHaveValue('6:00 AM')
  // The form opens with the event's present time, which is no proposal yet.
  await expect.element(button('Send proposal')).toBeDisabled()
  await page.getByRole('button', { name: /^Start date/ }).click()
  await page.getByRole('dialog', { name: 'Start date' }).getByText('7', { exact: true }).first().click()
  // Typed without "AM" or "PM", it stays in the morning, like the 6:00 AM it replaces.
  await start.fill('9:30')
  await userEvent.keyboard('{Enter}')
  // The event keeps its length of one hour, so the end follows the start.
  await expect.element(page.getByRole('combobox', { name: 'End time' })).toHaveValue('10:30 AM')
  server.isDown = true
  await button('Send proposal').click()
  await expect.element(page.getByText('Your proposal was not sent. Try again.')).toBeVisible()
  // The form keeps its content while another event is open.
  host.event = invitation({ id: 'other' })
  await expect.element(start).not.toBeInTheDocument()
  host.event = invitation()
  await expect.element(start).toHaveValue('9:30 AM')
  // It is still the same instant when the calendar follows the computer into another zone.
  calendar.setReferenceTz('America/Chicago')
  // 9:30 AM in New York and 8:30 AM in Chicago are both 13:30 UTC.
  await expect.element(start).toHaveValue('8:30 AM')
  server.isDown = false
  const slow = Promise.withResolvers<void>()
  server.wait = slow.promise
  // The first Enter only ends the typing.
  await start.click()
  await userEvent.keyboard('{Enter}{Enter}')
  // Text written now would not be sent, and would be lost with the form.
  await expect
    .element(page.getByRole('textbox', { name: 'Note to the organizer' }))
    .toHaveAttribute('readonly')
  await expect.element(button('Send proposal')).toHaveFocus()
  slow.resolve()
  await expect.element(page.getByText(/^You proposed Tue, May 7 · 8:30/)).toBeVisible()
  // The original 10:00 UTC is 5:00 AM in Chicago, so both times follow the new zone.
  await expect.element(page.getByText(/^Instead of Mon, May 6 · 5:00/)).toBeVisible()
  // Proposing another time also shows the user's answer as tentative.
  await expect.element(page.getByText('You might come')).toBeVisible()
  await expect.element(start).not.toBeInTheDocument()
  // The focused button disappears with the form; the focus has to move to another element instead
  // of falling back to the body.
  await expect.poll(() => document.activeElement).not.toBe(document.body)
  const sent = { proposedStart: '2024-05-07T13:30:00.000Z', proposedEnd: '2024-05-07T14:30:00.000Z' }
  // The failed attempt and the repeated one must send the same instants, although the zone changed
  // in between. An empty note is sent as null.
  expect(server.proposals).toEqual([1, 2].map(() => ({ ...ANSWER, ...sent, message: null })))

  const late = Promise.withResolvers<void>()
  // Only the list for "slow" is held back, so it arrives when "next" is already open.
  server.list = async id => {
    if (id === 'slow') await late.promise
    return id === 'slow' ? [proposal(id)] : []
  }
  host.event = invitation({ id: 'slow' })
  // Gives the component time to request the list for "slow" before the event changes again.
  await nextTick()
  host.event = invitation({ id: 'next' })
  late.resolve()
  // Answers arrive in microtasks: by now the late list has arrived and would be rendered.
  await new Promise(resolve => setTimeout(resolve))
  // `query` looks once without waiting, which is right here because the late list has had its
  // chance.
  expect(page.getByText(/^You proposed/).query()).toBeNull()
})

test("the user's own proposal is not listed as a guest's, whatever spelling of the address Gmail uses", async () => {
  const proposed = {
    optional: false,
    proposedStart: '2024-05-07T10:00:00Z',
    proposedEnd: '2024-05-07T11:00:00Z',
  }
  // The two spellings differ in the dot, the capitals and the domain, but Gmail delivers both to
  // the same mailbox.
  showInvitation({
    accountEmail: 'ada.king@gmail.com',
    attendees: [
      { ...proposed, email: 'AdaKing@googlemail.com', name: 'Ada' },
      { ...proposed, email: 'jo@example.com', name: 'Jo' },
    ],
  })
  // Waiting for Jo first proves that the proposals are rendered, so the missing Ada below means
  // something.
  await expect.element(page.getByText(/^Jo proposes/)).toBeVisible()
  expect(page.getByText(/^Ada proposes/).query()).toBeNull()
})

test("a guest's proposed time can be accepted even for an event that no view shows", async () => {
  const guest = { email: 'jo@example.com', name: 'Jo', optional: false }
  // The event reaches the component only as a prop; it is in no loaded view, and `getEvent` finds
  // nothing. Of the three guests, Ed proposes no time at all.
  const { server } = showInvitation({
    role: 'organizer',
    calendarId: 'team',
    attendees: [
      { ...guest, proposedStart: '2024-05-07T10:00:00Z', proposedEnd: '2024-05-07T11:00:00Z' },
      { ...guest, email: 'ed@example.com' },
      { ...guest, name: 'Ann', proposedStart: '2024-05-06T10:00:00Z', proposedEnd: '2024-05-06T11:00:00Z' },
    ],
  })
  await expect.element(page.getByText(/^Jo proposes Tue, May 7 · 6:00/)).toBeVisible()
  // The meeting already has that time.
  expect(page.getByText(/^Ann proposes/).query()).toBeNull()
  server.isDown = true
  await button('Accept this time').click()
  await expect.element(page.getByText('The event was not moved. Try again.')).toBeVisible()
  server.isDown = false
  await button('Accept this time').click()
  await expect.element(page.getByText('The event now takes place at the proposed time.')).toBeVisible()
  await expect.element(page.getByText(/^Jo proposes/)).not.toBeInTheDocument()
  // The second request is the successful one. It names the calendar and the etag, and gives the
  // times in UTC although the page shows New York time.
  expect(server.moves[1]).toEqual({
    eventId: 'event',
    platform: 'google',
    calendarId: 'team',
    accountEmail: 'ada@example.com',
    etag: '"1"',
    startTime: '2024-05-07T10:00:00.000Z',
    endTime: '2024-05-07T11:00:00.000Z',
    timezone: 'UTC',
  })
})
