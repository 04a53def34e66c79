/*
 * Mounts the event details in a real page and drives them as a user would, with a fake bridge in
 * place of the main process. `openDetails` prepares the bridge, shows the component and returns
 * handles to swap the event, hold back or refuse writes, and read what was emitted, tracked or
 * saved. `openGroup` builds on it for the tests of group chats. Many tests replace the event while
 * a request is pending, to check that a late answer reaches only the event it belongs to.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import { applyConfirmed } from '#renderer/core/preferences/preferences.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarAccount } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent, UpdateEventParams } from '#shared/types/calendar-event.ts'
import type { MeetingGroup } from '#shared/types/meeting-group.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { useEventMemories } from '../event-memories.ts'
import EventDetails from './event-details.vue'

type TeamChat = NonNullable<Parameters<typeof openPageBridge>[0]['nativeAgent']>

const { toasts } = useAppToast()
const toastTexts = () => toasts.value.map(({ text }) => text)
/**
 * The list of toasts has the newest one first.
 */
const newestToast = () => toasts.value[0]
/**
 * Without `exact`, the name "More" would also match a button such as "Show 92 more".
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

const GUESTS = [
  { email: 'ben@example.com', name: 'Ben', optional: false },
  { email: 'cleo@example.com', name: 'Cleo', optional: true },
]

const openDetails = (fields: Partial<CalendarEvent> = {}, teamChat: TeamChat = {}) => {
  // Holds refused updates too, since a change is recorded before it is answered.
  const writes: UpdateEventParams[] = []
  // Tests change these fields while the details are open. Each update waits for `wait` and reads
  // `refusal` only afterwards; a refusal becomes the error code of the answer.
  const server = { refusal: '', wait: Promise.resolve() }
  const usage = recordCalls<[name: string, properties: object]>()
  const { push } = openPageBridge({
    tracking: { event: usage.answer },
    nativeAgent: teamChat,
    calendar: {
      getEvent: async () => ({ success: true, data: null }),
      async updateEvent(change) {
        writes.push(change)
        await server.wait
        return server.refusal
          ? { success: false, error: { message: 'refused', code: server.refusal } }
          : { success: true, data: { eventId: change.eventId, htmlLink: '' } }
      },
    },
  })
  // Only the top level is reactive: tests must replace `event` as a whole, since changing one of
  // its fields would not render the details again.
  const shown = shallowReactive({
    event: exampleEvent({ accountEmail: 'ada@example.com', ...fields }),
    summary: false,
  })
  const raised: unknown[][] = []
  // Makes a listener that records its event under the given name, so that `raised` keeps the order
  // across all events.
  const raise = (name: string) => (value?: unknown) => void raised.push([name, value])
  const listeners = {
    onExpand: raise('expand'),
    onOpenAction: raise('openAction'),
    onComposeEventReply: raise('composeEventReply'),
    onDuplicate: raise('duplicate'),
  }
  showComponent({ render: () => h(EventDetails, { ...shown, ...listeners }) })
  const reconnect = async () => {
    push('mail', 'onOpsNetworkStateChanged', { state: 'offline' })
    // Lets Vue handle the loss of the network before it returns; both in one tick could cancel
    // each other out.
    await nextTick()
    push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  }
  return { shown, writes, server, raised, usage: usage.calls, reconnect }
}

test('the buttons and the menu of an event emit the chosen action', async () => {
  const { shown, raised, usage } = openDetails({
    organizerEmail: 'mira@example.com',
    capabilities: { canDeletePersonal: true, canRecolor: true },
  })
  useCalendar().calendarAccounts = [
    { id: 'gmail-a', eventColorCapability: { status: 'ok' }, calendars: [] } as unknown as CalendarAccount,
  ]
  shown.summary = true
  await button('Reply to the organizer').click()
  await button('Delete').click()
  await button('More').click()
  // Closing the menu must give the focus back to its button. Otherwise the Enter below would not
  // open the menu again.
  await userEvent.keyboard('{Escape}')
  expect(page.getByRole('menu').elements()).toEqual([])
  await userEvent.keyboard('{Enter}')
  await page.getByRole('menuitem', { name: 'Color' }).click()
  // Choosing the colour in the summary emits `expand`. Values that are not strings are compared as
  // an empty text.
  expect(raised.map(([name, value]) => [name, typeof value === 'string' ? value : ''])).toEqual([
    ['composeEventReply', 'reply'],
    ['openAction', 'delete'],
    ['expand', ''],
  ])
  // Opening the menu and expanding the details send no usage event.
  expect(usage.map(([name]) => name)).toEqual([
    'calendar_event_reply_clicked',
    'calendar_event_delete_opened',
  ])

  expect(page.getByText('Reminder').elements()).not.toEqual([])
  // A colleague's event shows whose it is, but neither a reminder nor the out-of-office block,
  // although its type is `out_of_office`.
  const colleague = { isColleagueEvent: true, colleagueEmail: 'cleo@example.com', readOnly: true }
  shown.event = exampleEvent({ ...colleague, eventType: 'out_of_office' })
  await expect.poll(() => page.getByText('Reminder').elements()).toEqual([])
  await expect.element(page.getByText('cleo@example.com')).toBeVisible()
  expect(page.getByTestId('event-out-of-office').elements()).toEqual([])
  shown.event = exampleEvent({ isHolidayEvent: true, readOnly: true })
  await expect.poll(() => button('More').elements()).toEqual([])
})

test('guests have their own reminder, except in calendars that store it in the event', async () => {
  const { shown } = openDetails({ capabilities: { role: 'invitee', canRsvp: true } })
  const reminder = page.getByRole('combobox', { name: 'Reminder' })
  await expect.element(reminder).toBeVisible()
  // The permissions stay the same, so the change of source is what removes the reminder.
  shown.event = { ...shown.event, id: 'other', source: 'caldav' }
  await expect.element(reminder).not.toBeInTheDocument()
})

test('copying the people of an event includes everybody but the user and meeting rooms', async () => {
  // Replaces the real clipboard, which a browser may refuse to write to, and is restored even if
  // the test fails.
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  onTestFinished(() => copied.mockRestore())
  openDetails({
    organizerEmail: 'mira@example.com',
    organizerName: 'Mira',
    attendees: [
      ...GUESTS,
      { email: 'ada@example.com', optional: false },
      { email: 'room4@resource.calendar.google.com', name: 'Room 4', optional: false },
    ],
  })
  await button('Ben <ben@example.com>').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Copy all 3 addresses' }).click()
  const list = 'Mira <mira@example.com>, Ben <ben@example.com>, Cleo <cleo@example.com>'
  await expect.poll(() => copied.mock.calls).toEqual([[list]])
})

test('hundreds of guests are folded, and each group can be unfolded', async () => {
  // The first 100 guests have accepted and the other 400 have no response, which makes two groups.
  const attendees = Array.from({ length: 500 }, (_, index) => ({
    email: `guest${index}@example.com`,
    optional: false,
    ...(index < 100 && { responseStatus: 'accepted' as const }),
  }))
  openDetails({ attendees })
  const chips = () => document.querySelectorAll('.chip-contact').length
  // Each folded group shows 8 guests: 8 + 8 = 16.
  expect(chips()).toBe(16)
  // Unfolds the accepted group alone: its 100 guests and the 8 of the other group make 108.
  await button('Show 92 more').click()
  await expect.poll(chips).toBe(108)
  await button('Show fewer').click()
  await expect.poll(chips).toBe(16)
})

test('the calendar in which an event was created is not listed among its people', async () => {
  // The address is that of a calendar, not of a person, though it is stored as the organizer.
  const organizer = { organizerEmail: 'family@group.calendar.google.com', organizerName: 'Family' }
  const { shown } = openDetails({ ...organizer, attendees: GUESTS })
  const people = page.getByTestId('event-attendees')
  await expect.element(people).toMatchTextContent(/Ben/)
  await expect.element(people).not.toMatchTextContent(/Family/)
  // Without guests, the calendar would be the only entry, so the whole block disappears.
  shown.event = exampleEvent({ ...organizer, id: 'alone' })
  await expect.element(people).not.toBeInTheDocument()
})

test('an online meeting can be added to a whole series, and counts only once the provider has attached it', async () => {
  const series = { recurring: true, recurringEventId: 'weekly', etag: '"1"', attendees: GUESTS }
  const { writes, server } = openDetails(series)
  server.refusal = 'online_meeting_not_attached'
  const addToAll = async () => {
    await button('Add an online meeting').click()
    await page.getByRole('menuitem', { name: 'The whole series' }).click()
  }
  await addToAll()
  await expect
    .poll(toastTexts)
    .toEqual(['The event was saved, but the calendar has added no online meeting.'])
  // The menu that had the focus is gone, so the focus must return to the button for keyboard users
  // to try again.
  await expect.element(button('Add an online meeting')).toHaveFocus()
  // From here on updates succeed, so the same steps now lead to the button for removal.
  server.refusal = ''
  await addToAll()
  await button('Remove the online meeting').click()
  await page.getByRole('menuitem', { name: 'Only this event' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Remove' }).click()
  await expect.element(button('Add an online meeting')).toBeVisible()
  const change = { eventId: 'event', etag: '"1"', notifyAttendees: true }
  // The refused attempt counts as the first write. The answers bring no new etag, so all three
  // writes carry the one the event was opened with.
  expect(writes).toEqual([
    expect.objectContaining({ ...change, addOnlineMeeting: true, editScope: 'all' }),
    expect.objectContaining({ ...change, addOnlineMeeting: true, editScope: 'all' }),
    expect.objectContaining({ ...change, addOnlineMeeting: false, editScope: 'single' }),
  ])
})

test('a meeting that was added to one event is not shown for the next', async () => {
  const { shown, server } = openDetails()
  // Holds back the answer to the update until the test calls `resolve`.
  const { promise, resolve } = Promise.withResolvers<void>()
  server.wait = promise
  await button('Add an online meeting').click()
  await expect.element(button('Add an online meeting')).toHaveAttribute('aria-disabled', 'true')
  shown.event = exampleEvent({ id: 'next' })
  // The pending change belongs to the first event and must not block the button of the next.
  await expect.element(button('Add an online meeting')).toHaveAttribute('aria-disabled', 'false')
  resolve()
  // The result is still announced, although another event is shown by now.
  await expect.poll(toastTexts).toHaveLength(1)
  await expect.element(button('Add an online meeting')).toBeVisible()
  // This fresh copy has no meeting of its own. The button for removal therefore shows that the
  // finished change was remembered for the event's id.
  shown.event = exampleEvent()
  await expect.element(button('Remove the online meeting')).toBeVisible()
})

test('an event that is opened again shows that its meeting is still being added', async () => {
  const { shown, server } = openDetails()
  const { promise, resolve } = Promise.withResolvers<void>()
  server.wait = promise
  await button('Add an online meeting').click()
  // A new `key` makes Vue discard the component and mount another, as closing and opening the
  // details would. The pending state must therefore be kept outside the component.
  Object.assign(shown, { key: 'opened again' })
  await nextTick()
  await expect.element(button('Add an online meeting')).toHaveAttribute('aria-disabled', 'true')
  resolve()
  await expect.element(button('Remove the online meeting')).toHaveAttribute('aria-disabled', 'false')
})

test('if an account lacks the permission to change colours, the user is asked and nothing is changed', async () => {
  const { writes } = openDetails()
  useCalendar().calendarAccounts = [
    {
      id: 'gmail-a',
      eventColorCapability: { status: 'reconnect_required' },
      calendars: [],
    } as unknown as CalendarAccount,
  ]
  await button('Change the color').click()
  await expect.element(page.getByRole('alertdialog', { name: 'Allow colors for events' })).toBeVisible()
  // The dialog takes the place of the list of colours, so nothing can be chosen before permission
  // is given.
  expect(page.getByRole('option', { name: 'Lavender' }).elements()).toEqual([])
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => page.getByRole('alertdialog').elements()).toEqual([])
  expect(writes).toEqual([])
})

test('a notice names the mailbox that could not be reconnected', async () => {
  openDetails({
    eventType: 'out_of_office',
    outOfOffice: {
      autoDecline: 'all',
      declineMessage: null,
      allDay: false,
      declineHandledBy: 'vedovud',
      declinedCount: 2,
      baselineComplete: true,
    },
  })
  const block = page.getByTestId('event-out-of-office').element().textContent
  // The two texts may come from separate elements, whose text content is joined without a space;
  // hence `\s*`.
  expect(block).toMatch(/All invitations are declined\s*2 declined so far/)
  useAccountsStore().accounts = [
    { id: 'gmail-a', email: 'ada@example.com', platform: 'gmail', needsReauth: true } as Account,
  ]
  await button('Sign in again').click()
  await expect.poll(toastTexts).toEqual(['ada@example.com could not be connected. Try again.'])
})

const MEETING = { icalUid: 'planning', organizerEmail: 'mira@example.com', attendees: GUESTS }
/**
 * A server without a `channelId` means that a group can be created but does not exist yet.
 */
const SERVER: MeetingGroup = { available: true, serverId: 'studio' }

const openGroup = (teamChat: TeamChat, fields: Partial<CalendarEvent> = MEETING) => {
  // While this preference is off, the look-up returns before asking the server, and the menu
  // offers no group chat.
  applyConfirmed({ calendarDezarudGroupChatEffective: true })
  const opened = openDetails(fields, teamChat)
  const pick = async (name: string) => {
    await button('More').click()
    await page.getByRole('menuitem', { name }).click()
  }
  return { ...opened, pick }
}

test('a group chat can be created for a meeting, and people who are missing can be invited', async () => {
  const lookUp = vi.fn(async () => ({ success: true, data: SERVER }) as const)
  // Keeps the invitation pending, so that the button can be clicked a second time meanwhile.
  const answer = Promise.withResolvers<void>()
  const invite = vi.fn<NonNullable<TeamChat['dezarudCalendarGroupInvite']>>(async ({ emails }) => {
    await answer.promise
    return {
      success: true,
      data: { invited: [], failed: emails.map(email => ({ email, reason: 'cooldown' })) },
    }
  })
  const create = vi.fn<NonNullable<TeamChat['dezarudCalendarGroupCreate']>>(async () => ({
    success: true,
    data: {
      ...SERVER,
      channelId: 'c1',
      unresolvedAttendees: ['ben@example.com', 'room@resource.calendar.google.com', 'cleo@example.com'],
    },
  }))
  // Used up one by one: the first attempt to open fails for lack of a network, the second because
  // the group is gone.
  const refusals = ['Network offline', 'calendar_group_unavailable']
  const { shown, pick } = openGroup({
    dezarudCalendarGroup: lookUp,
    dezarudCalendarGroupCreate: create,
    dezarudCalendarGroupInvite: invite,
    dezarudCalendarGroupOpen: async () => ({ success: false, error: { message: refusals.shift() ?? '' } }),
  })
  // Applies to the first call only; later calls get the successful answer above.
  create.mockResolvedValueOnce({ success: false, error: { message: 'busy' } })
  await pick('Start a group chat')
  await expect.poll(toastTexts).toContain('The group chat could not be started. Try again.')
  await pick('Start a group chat')
  // Checked one by one, since the first toast can disappear before a slow machine checks the second.
  await expect.poll(newestToast).toMatchObject({ tone: 'success', duration: 8000 })
  const inviteButton = page.getByRole('alertdialog').getByRole('button', { name: 'Invite' })
  await inviteButton.click()
  await expect.element(inviteButton).toHaveAttribute('aria-busy', 'true')
  // This click must have no effect, since invitations are already being sent.
  await inviteButton.click()
  answer.resolve()
  // Both invitations failed, which makes the toast an error rather than a warning. They share one
  // reason, so their addresses form one list; the room was removed before sending.
  await expect.poll(newestToast).toMatchObject({
    tone: 'error',
    duration: 10_000,
    subtext: expect.stringMatching(/: ben@example.com, cleo@example.com$/),
  })
  expect(invite).toHaveBeenCalledOnce()
  // Only the guests are passed as attendees; the organizer has a field of their own.
  expect(create.mock.calls[0]?.[0].event.attendeeEmails).toEqual(['ben@example.com', 'cleo@example.com'])

  shown.event = exampleEvent({ id: 'other' })
  await expect.element(page.getByTestId('event-attendees')).not.toBeInTheDocument()
  shown.event = exampleEvent(MEETING)
  await pick('Open the group chat')
  await expect.poll(toastTexts).toContain('No connection. Check your network and try again.')
  // Still offered after the network failure, which does not prove that the group is gone.
  await pick('Open the group chat')
  await expect.poll(toastTexts).toContain('This group chat no longer exists.')
  // Coming back to the meeting needed no second look-up, because the remembered group already has
  // a channel.
  expect(lookUp).toHaveBeenCalledOnce()
  await pick('Start a group chat')
  // One failed call, one that succeeded, and one after the group had turned out to be gone.
  await expect.poll(() => create.mock.calls).toHaveLength(3)
})

test('the late answer for one meeting does not offer a group chat for the next', async () => {
  // Keeps one open answer per meeting, so that the test decides which arrives first.
  const answers = new Map<string, PromiseWithResolvers<MeetingGroup>>()
  const { shown } = openGroup({
    async dezarudCalendarGroup(icalUid) {
      const answer = Promise.withResolvers<MeetingGroup>()
      answers.set(icalUid, answer)
      return { success: true, data: await answer.promise }
    },
  })
  shown.event = exampleEvent({ ...MEETING, id: 'next', icalUid: 'next' })
  await expect.poll(() => answers.size).toBe(2)
  // Arrives after a newer look-up has started and is ignored, even though it names an existing
  // group.
  answers.get('planning')?.resolve({ ...SERVER, channelId: 'c1' })
  await button('More').click()
  // Proves that the menu is open; otherwise the missing entry below would mean nothing.
  await expect.element(page.getByRole('menuitem', { name: 'Duplicate' })).toBeVisible()
  expect(page.getByRole('menuitem', { name: /group chat/ }).elements()).toEqual([])
  answers.get('next')?.resolve(SERVER)
  await expect.element(page.getByRole('menuitem', { name: 'Start a group chat' })).toBeVisible()
})

test('a group chat can be created only for calendars that its server can read, but opened from every calendar', async () => {
  // Only the meeting `open` has a group; any other gets a server without one.
  const groups: Readonly<Record<string, MeetingGroup>> = { open: { ...SERVER, channelId: 'c1' } }
  const create = vi.fn<NonNullable<TeamChat['dezarudCalendarGroupCreate']>>(async () => ({
    success: true,
    data: { ...SERVER, channelId: 'c2' },
  }))
  const { shown, pick } = openGroup(
    {
      dezarudCalendarGroup: async uid => ({ success: true, data: groups[uid] ?? SERVER }),
      dezarudCalendarGroupCreate: create,
    },
    { ...MEETING, icalUid: 'open', source: 'caldav' },
  )
  await button('More').click()
  await expect.element(page.getByRole('menuitem', { name: 'Open the group chat' })).toBeVisible()
  shown.event = exampleEvent({ ...MEETING, source: 'caldav' })
  // Waits for the answer of the look-up. Before that nothing is offered for any calendar, so the
  // check below would pass too early.
  await expect.poll(() => useEventMemories().meetingGroups.get('planning')).toBeDefined()
  await nextTick()
  expect(page.getByRole('menuitem', { name: /group chat/ }).elements()).toEqual([])
  await userEvent.keyboard('{Escape}')
  shown.event = exampleEvent({ ...MEETING, icalUid: 'untitled', title: ' ' })
  await pick('Start a group chat')
  await expect.poll(() => create.mock.calls[0]?.[0].event.title).toBe('(No title)')
  // The line break becomes a space. "Plan " has 5 characters, so 507 of the 600 remain within the
  // limit of 512.
  shown.event = exampleEvent({ ...MEETING, icalUid: 'long', title: `Plan\n${'x'.repeat(600)}` })
  await pick('Start a group chat')
  await expect.poll(() => create.mock.calls[1]?.[0].event.title).toBe(`Plan ${'x'.repeat(507)}`)
})

test('a group chat is offered once the network is back, even if creating it seemed to fail', async () => {
  const offline = { success: false, error: { message: 'Network offline' } } as const
  const lookUp = vi.fn<NonNullable<TeamChat['dezarudCalendarGroup']>>(async () => ({
    success: true,
    data: { ...SERVER, channelId: 'c1' },
  }))
  // The first look-up fails, the second finds a server without a group, and later ones find the
  // group.
  lookUp.mockResolvedValueOnce(offline).mockResolvedValueOnce({ success: true, data: SERVER })
  const { reconnect } = openGroup({
    dezarudCalendarGroup: lookUp,
    dezarudCalendarGroupCreate: async () => offline,
  })
  await button('More').click()
  await expect.element(page.getByRole('menuitem', { name: 'Duplicate' })).toBeVisible()
  // The menu stays open: its new entry must appear without opening it again.
  await reconnect()
  await page.getByRole('menuitem', { name: 'Start a group chat' }).click()
  await expect.poll(toastTexts).toEqual(['The group chat could not be started. Try again.'])
  // Looks the meeting up a third time, as no channel is known yet. The group exists after all, as
  // if only the answer to its creation had been lost.
  await reconnect()
  await button('More').click()
  await expect.element(page.getByRole('menuitem', { name: 'Open the group chat' })).toBeVisible()
})
