/*
 * Runs the dialog for a to-do's quick action in a real browser page, against a bridge whose
 * answers each test chooses. openModal mounts the dialog and returns what it sent for confirmation
 * and which events it raised, and the tests compare these with the visible page and the toasts. A
 * large part is about draftId: repeated attempts at the same event have to send the same id. The
 * rest covers the choice of calendar, the editable card, answers to invitations and the initial
 * focus.
 */
import { expect, onTestFinished, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { type App, h, ref } from 'vue'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import { STORED_NAMES, storeValue } from '#renderer/calendar/stored-values.ts'
import SignatureEditor from '#renderer/compose/signature-editor.vue'
import { QORCAL_AGENT_PORT_KEY } from '#renderer/core/ports/calendar-agent-port.ts'
import { DESCRIPTION_EDITOR_COMPONENT_KEY } from '#renderer/core/ports/provided-components.ts'
import { provideScreenShown } from '#renderer/core/shell-host.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import { parseQorcalFile } from '#shared/agent/calendar-action-file.ts'
import { calendarPrefKey } from '#shared/calendar/event-identity.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarEventResolution } from '#shared/types/agent-home.ts'
import type { TodoScheduleData } from '#shared/types/agent-todo.ts'
import type { CalendarAccount, CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarConfirmResult, QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { exampleTodo } from '#tests/support/example-todo.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { recordCalls } from '#tests/support/page/recorded-calls.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import { createQorcalAgentPort } from '../../calendar-port.ts'
import QuickActionModal from './quick-action-modal.vue'

/**
 * Has a title and a start and is marked ready, so the dialog can offer to add it with one click.
 * Tests spread this object and change single fields to reach the other paths.
 */
const SCHEDULE: TodoScheduleData = {
  schemaVersion: 1,
  type: 'schedule_calendar',
  title: 'Tea with Ben',
  date: '2025-03-04',
  startTime: '2025-03-04T10:00:00+08:00',
  endTime: null,
  timezone: 'Asia/Shanghai',
  location: null,
  description: null,
  attendees: ['ben@example.com'],
  allDay: false,
  calendarReady: true,
}

const account = (id: string, platform: CalendarAccount['platform'], email: string) =>
  ({ id, platform, email, displayName: '', calendars: [] }) as unknown as CalendarAccount
/**
 * The capital letter differs from the address in MAILBOX, so the two have to be matched regardless
 * of case.
 */
const GMAIL = account('gmail-a', 'google', 'Ada@example.com')
const OUTLOOK = account('outlook-b', 'outlook', 'ada@work.example')
/**
 * Neither of these calendars is offered for the event, so a dialog that has just these leaves the
 * user with the editable card.
 */
const OTHERS = [account('dav', 'caldav', 'ada@dav.example'), account('feed', 'ics', 'holidays')]
const MAILBOX = {
  id: 'gmail-a',
  email: 'ada@example.com',
  platform: 'gmail',
  hasCalendarScope: true,
} as Account

const done = <Data>(data: Data) => ({ success: true, data }) as const
/**
 * A call that failed as a whole. It is the default for calendars and invitation, so a test that
 * needs either has to pass its own answer.
 */
const refused = { success: false, error: { message: 'refused' } } as const

/**
 * An answer may be a promise, which lets a test hold an attempt open and look at the dialog while
 * it is busy.
 */
type Confirm = () => IpcResult<CalendarConfirmResult> | Promise<IpcResult<CalendarConfirmResult>>

/**
 * Can be called several times in one test. It does not unmount anything when the dialog asks to
 * close, so earlier dialogs can still be on the page and tests use last() to reach the newest.
 */
const openModal = (
  props: Partial<InstanceType<typeof QuickActionModal>['$props']> = {},
  {
    accounts = [GMAIL],
    calendars = refused,
    confirm = () => done({ eventId: 'new', htmlLink: '' }),
    invitation = refused,
  }: {
    accounts?: readonly CalendarAccount[]
    calendars?: IpcResult<readonly CalendarEntry[]>
    confirm?: Confirm
    invitation?: IpcResult<CalendarEventResolution>
  } = {},
) => {
  const confirmed: QorcalConfirmPayload[] = []
  // Keeps the events in the order they were raised, so a test can check the sequence and not just
  // that each one happened.
  const raised: string[] = []
  openPageBridge({
    tracking: { event: recordCalls().answer },
    log: { forward: recordCalls().answer },
    auth: { getSession: async () => null },
    mail: { listAccounts: () => done([MAILBOX]), searchContacts: () => done([]) },
    calendar: {
      // Without a default account, the preselected calendar has to follow from the to-do's own
      // account.
      listAccounts: () => done({ accounts, defaultAccountId: null, sourcesConnected: false }),
      listCalendars: () => calendars,
      getNotificationSettings: () => done({ defaultReminderMinutes: 10 as const, enabled: true }),
    },
    nativeAgent: {
      homeResolveCalendarEvent: () => invitation,
      calendarConfirm: request => {
        // Recorded before the answer is made, so refused and pending attempts are counted too.
        confirmed.push(request)
        return confirm()
      },
    },
  })
  const listeners = {
    onBusy: (isBusy: boolean) => raised.push(isBusy ? 'busy' : 'free'),
    onSuccess: () => raised.push('success'),
    onClose: () => raised.push('close'),
  }
  const request = { action: 'schedule' as const, todo: exampleTodo(), scheduleCalendar: SCHEDULE }
  const isScreenShown = ref(true)
  // The wrapper provides the visibility of the screen, which a test changes through the returned
  // ref. The props of the test come after the default request and can replace its action, to-do or
  // schedule, while the listeners come last so that recording always works.
  const screen = {
    setup() {
      provideScreenShown(() => isScreenShown.value)
      return () => h(QuickActionModal, { ...request, ...props, ...listeners })
    },
  }
  // The port gets the pinia of the mounted app, so it works on the same stores as the dialog.
  showComponent(screen, {}, (app: App) =>
    app
      .provide(DESCRIPTION_EDITOR_COMPONENT_KEY, SignatureEditor)
      .provide(QORCAL_AGENT_PORT_KEY, createQorcalAgentPort(app.config.globalProperties.$pinia)),
  )
  return { confirmed, raised, isScreenShown }
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const toasts = () => useAppToast().toasts.value.map(({ text }) => text)

test('a second attempt uses the same id, and removes the error of the first', async () => {
  const answers = [refused, done({ eventId: 'new', htmlLink: '' })]
  // Holds back the first answer until the test has pressed Escape during the running attempt.
  const first = Promise.withResolvers<void>()
  const { confirmed, raised } = openModal(
    {},
    {
      confirm: async () => {
        // The answer is taken before waiting, so each attempt has its own: the first is refused
        // and the second succeeds.
        const answer = answers.shift()
        await first.promise
        return answer ?? refused
      },
    },
  )
  // SCHEDULE has no end, so the range ends one hour after the start, at 11:00. The pattern uses \s
  // because the formatter may put a no-break space before AM.
  await expect.element(page.getByText(/^Tue, Mar 4, 10:00\sAM – Tue, Mar 4, 11:00\sAM$/)).toBeVisible()
  await button('Add to calendar').click()
  await userEvent.keyboard('{Escape}')
  // Escape raised no close: the dialog cannot be left while an attempt is running.
  expect(raised).toEqual(['busy'])
  first.resolve()
  await button('Try again').click()
  await expect.poll(() => raised).toEqual(['busy', 'free', 'busy', 'success', 'close'])
  // The success message stands alone, so the error of the first attempt is gone.
  expect(toasts()).toEqual(['The event is in your calendar.'])
  expect(confirmed).toHaveLength(2)
  // The whole payload is compared, which includes draftId.
  expect(confirmed[1]).toEqual(confirmed[0])
  expect(confirmed[0]).toMatchObject({ platform: 'google', account: 'ada@example.com' })
})

test('an event whose answer was lost keeps its id in the card, in the next dialog, and when it is added again', async () => {
  // All dialogs of this test share the two refusals. The first dialog uses one and the first
  // attempt of the second dialog the other, so every later attempt succeeds.
  const answers = [refused, refused]
  const options = { confirm: () => answers.shift() ?? done({ eventId: 'new', htmlLink: '' }) }
  const first = openModal({}, options)
  await button('Add to calendar').click()
  await expect.element(button('Try again')).toBeVisible()
  const second = openModal({}, options)
  await button('Add to calendar').click()
  // The first dialog still shows its own button, so a count of two means that the second attempt
  // has failed as well.
  await expect.poll(() => button('Try again').elements()).toHaveLength(2)
  await button('Edit details').last().click()
  await button('Create event').click()
  await expect.poll(() => second.raised).toContain('success')
  const third = openModal({}, options)
  await button('Add to calendar').click()
  await expect.poll(() => third.raised).toContain('success')
  const later = openModal(
    { scheduleCalendar: { ...SCHEDULE, startTime: '2025-03-05T10:00:00+08:00' } },
    options,
  )
  await button('Add to calendar').click()
  await expect.poll(() => later.raised).toContain('success')

  // Four attempts give four ids: one from the first dialog, two from the second (one click, then
  // the card) and one from the third. The first is the lost one, and the other three must equal
  // it, even the one sent after a success.
  const [lost, ...same] = [first, second, third].flatMap(({ confirmed }) =>
    confirmed.map(({ draftId }) => draftId),
  )
  expect(same).toEqual([lost, lost, lost])
  // The start moved from March 4 to March 5, which makes it another event with an id of its own.
  expect(later.confirmed[0]?.draftId).not.toBe(lost)
})

test('an unchanged event from the card has the same id as with one click, and a changed one has another', async () => {
  const draftIds: (string | undefined)[] = []
  // Null stands for adding with one click. The other rounds go through the card, where 'Tea with
  // Ben' is the title it already has, and 'Coffee with Ben' is entered twice to show that equal
  // changes lead to equal ids.
  for (const title of [null, 'Tea with Ben', 'Coffee with Ben', 'Coffee with Ben']) {
    const { confirmed, raised } = openModal()
    if (title) {
      await button('Edit details').last().click()
      await page.getByRole('textbox', { name: 'Title' }).last().fill(title)
      await button('Create event').last().click()
    } else await button('Add to calendar').click()
    await expect.poll(() => raised).toContain('success')
    draftIds.push(...confirmed.map(({ draftId }) => draftId))
  }
  const [clicked, untouched, changed, changedAgain] = draftIds
  expect(clicked).toMatch(/^qorcal-/)
  expect(untouched).toBe(clicked)
  expect(changed).not.toBe(clicked)
  expect(changedAgain).toBe(changed)
})

test('the error of an event disappears when the card has created it', async () => {
  // The single refusal goes to the one-click attempt, and the attempt from the card then succeeds.
  const answers = [refused]
  const { raised } = openModal(
    {},
    { confirm: () => answers.shift() ?? done({ eventId: 'new', htmlLink: '' }) },
  )
  await button('Add to calendar').click()
  await expect.poll(toasts).toEqual(['The event could not be added to your calendar.'])
  await button('Edit details').click()
  await button('Create event').click()
  await expect.poll(() => raised).toContain('success')
  // The error is gone, and unlike after one click no success message takes its place.
  expect(toasts()).toEqual([])
})

test("only calendars that support the event are offered, starting with the one of the message's account", async () => {
  const { confirmed } = openModal({}, { accounts: [...OTHERS, OUTLOOK, GMAIL] })
  const calendars = page.getByRole('combobox', { name: 'Calendar' })
  // This is the second option in the list, so the selection follows the message's account and not
  // the order.
  await expect.element(calendars).toHaveValue('gmail-a')
  expect([...calendars.element().children].map(({ textContent }) => textContent.trim())).toEqual([
    'ada@work.example',
    'Ada@example.com',
  ])
  await calendars.selectOptions('ada@work.example')
  await button('Add to calendar').click()
  await expect.poll(() => confirmed).toMatchObject([{ platform: 'outlook', account: 'ada@work.example' }])
})

test('a to-do without a provider uses the calendar of the one that contains its message', async () => {
  // Replaces meta as a whole, so no platform is left in it to name the provider.
  const meta = { accountEmail: 'ada@work.example', messageId: 'A'.repeat(80) }
  const { confirmed } = openModal({ todo: { ...exampleTodo(), meta } }, { accounts: [OUTLOOK] })
  await button('Add to calendar').click()
  await expect.poll(() => confirmed).toMatchObject([{ platform: 'outlook', account: 'ada@work.example' }])
})

test("of two calendars with the same address, the one of the message's account is selected", async () => {
  // The other calendar comes first and its address differs only in case, so neither position nor
  // address is enough to choose the right one.
  openModal({}, { accounts: [account('outlook-a', 'outlook', 'ada@example.com'), GMAIL] })
  await expect.element(page.getByRole('combobox', { name: 'Calendar' })).toHaveValue('gmail-a')
})

test('an event that was created with one click shows, even in a calendar that was hidden', async () => {
  const [accountId, id] = [GMAIL.id, 'ada@example.com']
  // Stored before the dialog opens, so the calendar starts out hidden. It is cleared afterwards,
  // because other tests would otherwise find the calendar hidden too.
  storeValue(STORED_NAMES.visibility, { [calendarPrefKey(accountId, id)]: false })
  onTestFinished(() => localStorage.clear())
  const calendar = { id, accountId, name: 'Ada', isPrimary: true, isOwner: true, platform: 'google' } as const
  // The event calls its calendar 'primary', while the list and the stored visibility use the
  // address. The check below asks for the address.
  const event = exampleEvent({ accountId, calendarId: 'primary' })
  openModal(
    {},
    {
      calendars: done([{ ...calendar, canInvite: true, canReply: true }]),
      confirm: () => done({ eventId: event.id, htmlLink: '', event }),
    },
  )
  await button('Add to calendar').click()
  await expect.poll(() => useCalendar().isCalendarShown(accountId, id)).toBe(true)
  // The provider's lists can lack a new event for a while, and only a confirmed event shows without them.
  expect(useCalendar().resolveMutationEvent({ ...event, title: 'Older' }).title).toBe(event.title)
})

test('the details can be edited in the card, including the selected online meeting', async () => {
  const { raised } = openModal({}, { accounts: OTHERS })
  await page.getByRole('switch', { name: 'Online meeting' }).click()
  await button('Edit details').click()
  await expect.element(page.getByRole('textbox', { name: 'Title' })).toHaveValue('Tea with Ben')
  // The switch was set before the card opened, so its value has to be carried over into the form.
  await expect.element(page.getByRole('checkbox', { name: 'Online meeting' })).toBeChecked()
  await button('Cancel').click()
  // Cancel in the card closes the whole dialog and does not lead back to the first view.
  expect(raised).toEqual(['close'])
})

test('Escape closes the card, even with changes', async () => {
  const { raised } = openModal()
  await button('Edit details').click()
  await page.getByRole('textbox', { name: 'Title' }).fill('Tea with Ben and his sister')
  await userEvent.keyboard('{Escape}')
  expect(raised).toEqual(['close'])
})

test('an unfinished card does not cover another screen, and waits for the user', async () => {
  const { isScreenShown, raised } = openModal({}, { accounts: OTHERS })
  await button('Edit details').click()
  const title = page.getByRole('textbox', { name: 'Title' })
  await title.fill('Tea with Ada')
  // Hiding the screen must take the dialog off the page without closing it: the typed title and
  // the focus return with the screen, and no event is raised.
  isScreenShown.value = false
  await expect.element(title).not.toBeInTheDocument()
  expect(document.querySelector('[aria-modal="true"]')).toBeNull()
  isScreenShown.value = true
  await expect.element(title).toHaveFocus()
  await expect.element(title).toHaveValue('Tea with Ada')
  expect(raised).toEqual([])
})

test.for([
  ['an event without a time', { scheduleCalendar: { ...SCHEDULE, title: null, calendarReady: false } }],
  ['a mailbox without a calendar', { todo: exampleTodo({ meta: { platform: 'imap' } }) }],
] as const)('the card opens at once for %s', async ([, props]) => {
  openModal(props)
  // The second row keeps SCHEDULE and so shows its title. The first has no title in its schedule
  // and shows 'Answer Ben' instead.
  await expect
    .element(page.getByRole('textbox', { name: 'Title' }))
    .toHaveValue('todo' in props ? 'Tea with Ben' : 'Answer Ben')
})

const FOUND: CalendarEventResolution = {
  found: true,
  reason: '',
  eventId: 'e',
  account: '',
  provider: 'google',
  summary: 'Review',
  startTime: '',
  endTime: '',
}
/**
 * The call itself succeeds here and reports that nothing was found, unlike refused, where the
 * lookup failed. The dialog words the two differently.
 */
const notFound = (reason: string) => done<CalendarEventResolution>({ found: false, reason })

test.for([
  ['of an event that is there', done(FOUND), 'Your answer'],
  ['of no event', notFound(''), 'The event of this invitation is not in your calendar.'],
  ['that is none', notFound('no_invitation'), 'The message of this to-do holds no invitation.'],
  ['that cannot be asked for', refused, 'The invitation could not be looked up. Try again later.'],
] as const)('an invitation %s is answered, or the reason told', async ([, invitation, shown]) => {
  openModal({ action: 'rsvp' }, { invitation })
  await expect.element(page.getByText(shown, { exact: true })).toBeVisible()
})

test('a confirmation shows after an invitation was answered, because its to-do stays', async () => {
  const { raised } = openModal({ action: 'rsvp' }, { invitation: done(FOUND) })
  await page.getByRole('radio', { name: 'Accept' }).click()
  await button('Send answer').click()
  // Other events come before it, so just the last one is compared.
  await expect.poll(() => raised.at(-1)).toBe('close')
  expect(toasts()).toEqual(['Your answer was sent.'])
})

test('when adding guests or forwarding an event, the focus is in the field for guests if there is one', async () => {
  const event = parseQorcalFile(
    '<qorcal-action>modify</qorcal-action><qorcal-event-id>e</qorcal-event-id><qorcal-provider>google</qorcal-provider>',
  )
  if (!event) throw new Error('The event cannot be read')
  // A function, because each dialog opened below adds another field and the newest one is meant.
  const guests = () => page.getByRole('combobox', { name: 'Add guests' }).last()
  openModal({ action: 'event', event, startsWithGuests: true })
  await expect.element(guests()).toHaveFocus()
  // A forwarded copy puts the focus on the guests without startsWithGuests.
  openModal({ action: 'event', event: { ...event, action: 'create', forwardCopy: true } })
  await expect.element(guests()).toHaveFocus()
  // This type of event offers no field for guests, so the focus goes to the title although guests
  // were asked for.
  openModal({ action: 'event', event: { ...event, eventType: 'out_of_office' }, startsWithGuests: true })
  await expect.element(page.getByRole('textbox', { name: 'Title' }).last()).toHaveFocus()
})
