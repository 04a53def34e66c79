/*
 * Runs the whole mail panel in a real browser page and checks what its invitation card shows and
 * sends. `openInvitation` answers the calls to the main process with prepared results and records
 * what was requested. A test then changes those results or the message, clicks, and waits for the
 * text that follows. Results must be set before the click that needs them. Where a test expects
 * something to be absent, it mostly waits for another sign first, since an empty page would pass
 * as well.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { h, nextTick, shallowReactive } from 'vue'
import { useCalendarZone } from '#renderer/calendar/calendar-zone.ts'
import { useCalendar } from '#renderer/calendar/store/use-calendar.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { useAppToast } from '#renderer/core/toasts.ts'
import type { CalendarMutationResult, UpdateEventParams } from '#shared/types/calendar-event.ts'
import type {
  CalendarInvitation,
  EmailRow,
  InviteAnswer,
  InviteImport,
  InviteResponse,
} from '#shared/types/email.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { exampleEvent } from '#tests/support/example-event.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import MailDetailPanel from '../../mail-detail-panel.vue'

type MoveAnswer = IpcResult<CalendarMutationResult>
type ResponseAnswer = IpcResult<InviteResponse>

const OFFER = { platform: 'google', accountEmail: 'ada@example.com', label: 'Home' } as const

const person = (email: string, fields = {}) =>
  ({ email, name: null, status: 'NEEDS-ACTION', isOrganizer: false, isOptional: false, ...fields }) as const

/**
 * Times are relative to the present, so that the meetings stay in the future whenever the tests
 * run. A negative number gives a time in the past.
 */
const inHours = (hours: number) => new Date(Date.now() + hours * 3_600_000).toISOString()

/**
 * A complete invitation that Ada can answer: another person has organized it, and she has not
 * replied. The time zone is not a real one, so the card has to cope with an unknown name in all
 * tests that keep it.
 */
const invitation = (fields: Partial<CalendarInvitation> = {}): CalendarInvitation => ({
  uid: 'u',
  method: 'REQUEST',
  summary: 'Design review',
  startTime: inHours(50),
  endTime: inHours(51),
  timezone: 'Mars/Base',
  isAllDay: false,
  location: 'Pier 4',
  conferenceUrl: null,
  organizer: person('mira@example.com', { name: 'Mira Okafor' }),
  attendees: [person('ada@example.com')],
  description: null,
  descriptionHtml: null,
  recurrence: 'none',
  recurrenceRule: null,
  sequence: 0,
  status: 'CONFIRMED',
  userResponseStatus: null,
  occurrenceResponseStatus: null,
  eventId: null,
  responder: null,
  originalStartTime: null,
  originalEndTime: null,
  ...fields,
})

/**
 * Opens the panel with one message. The fields of `email` are applied last, so they can replace
 * the account, the text or even the whole invitation.
 */
const openInvitation = (fields: Partial<CalendarInvitation> = {}, email: Partial<EmailRow> = {}) => {
  const answers: InviteAnswer[] = []
  const links: string[] = []
  const moves: UpdateEventParams[] = []
  // The handlers read these at the time of the call, so a test can replace them between two
  // clicks. A promise in place of a result keeps the call waiting.
  const next = {
    move: { success: true, data: { eventId: 'e1', htmlLink: '' } } as MoveAnswer | Promise<MoveAnswer>,
    response: { success: true, data: { message: '', providerUpdated: true } } as
      | ResponseAnswer
      | Promise<ResponseAnswer>,
    import: { success: true, data: { imported: false, reason: 'no_calendar' } } as IpcResult<InviteImport>,
  }
  // The bridge has to exist before the panel is shown, as the panel may call it from then on.
  openPageBridge({
    mail: {
      respondCalendarInvite(answer) {
        answers.push(answer)
        return next.response
      },
      importCalendarInvite: () => next.import,
    },
    calendar: {
      updateEvent(change) {
        moves.push(change)
        return next.move
      },
    },
    shell: {
      openExternal(address) {
        links.push(address)
        return { success: true, data: true }
      },
    },
    tracking: { event: () => ({ success: true, data: true }) },
  })
  const detail = {
    id: 'm1',
    accountId: 'gmail-ada@example.com',
    folderId: 'INBOX',
    threadId: 't1',
    subject: 'Invitation: Design review',
    snippet: '',
    from: 'Mira Okafor <mira@example.com>',
    to: ['ada@example.com'],
    date: inHours(-1),
    unread: false,
    isStarred: false,
    isDraft: false,
    textBody: 'Hello Ada',
    calendarInvitation: invitation(fields),
    ...email,
  }
  // Only the top level is reactive. A test has to assign a new `detail`, because a change inside
  // the present one would not be noticed.
  const props = shallowReactive({ detail })
  // The fixed size makes the checks of the layout independent of the window.
  showComponent(() => h('div', { style: 'width: 620px; height: 700px' }, h(MailDetailPanel, props)))
  return { answers, links, moves, next, props }
}

const card = page.getByTestId('mail-invite-card')
const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * Returns the texts of the frames in their order on the page, so the description comes before the
 * message. A frame that has not loaded yet gives undefined or an empty text, which is why the
 * tests poll this.
 */
const bodyTexts = () =>
  [...document.querySelectorAll<HTMLIFrameElement>('.body-frame')].map(frame =>
    frame.contentDocument?.querySelector('body')?.textContent.trim(),
  )

test('an answer is shown at once; a failed one shows an error and the old answer, until the message has another', async () => {
  const { answers, next, props } = openInvitation()
  await expect.element(card.getByText('Pier 4')).toBeVisible()
  await button('Accept').click()
  await expect.element(button('Accept')).toHaveAttribute('aria-pressed', 'true')
  // The meeting does not repeat, so the click sends the answer at once, without a menu and without
  // a scope.
  expect(answers).toEqual([
    {
      accountId: 'gmail-ada@example.com',
      emailId: 'm1',
      platform: 'gmail',
      response: 'ACCEPTED',
      addToCalendar: true,
    },
  ])

  next.response = { success: false, error: { message: 'fetch failed: ENOTFOUND', code: 'network_error' } }
  await button('Decline').click()
  await expect.element(card.getByText('No connection.', { exact: false })).toBeVisible()
  // The failed answer was never stored as given, so the accepted one is visible again.
  await expect.element(button('Accept')).toHaveAttribute('aria-pressed', 'true')
  await expect.element(button('Decline')).toHaveAttribute('aria-pressed', 'false')

  // Replaces the message as a synchronization would, and waits until the watchers have run and the
  // page is updated.
  const showInMessage = (userResponseStatus: CalendarInvitation['userResponseStatus']) => {
    props.detail = { ...props.detail, calendarInvitation: invitation({ userResponseStatus }) }
    return nextTick()
  }
  // The status changes from null to accepted, so the watcher does run. But the failed answer was
  // “declined”, and this is merely the earlier one arriving, so the error has to stay.
  await showInMessage('ACCEPTED')
  expect(card.getByText('No connection.', { exact: false }).query()).not.toBeNull()
  // The server has received the answer all the same.
  await showInMessage('DECLINED')
  await expect.element(button('Decline')).toHaveAttribute('aria-pressed', 'true')
  expect(card.getByText('No connection.', { exact: false }).query()).toBeNull()
})

type Statuses = readonly [
  ofSeries: CalendarInvitation['userResponseStatus'],
  ofDate: CalendarInvitation['occurrenceResponseStatus'],
]

// Each row gives the statuses before the answer, then some that do not contain it, then some that
// do. Neighbouring pairs differ, as the watcher would not run otherwise. In the second row the
// date is accepted, but the series has no status yet, so an answer for the whole series has not
// arrived.
test.each<[scope: string, before: Statuses, other: Statuses, arrived: Statuses]>([
  ['Only this date', ['ACCEPTED', null], ['ACCEPTED', 'DECLINED'], ['ACCEPTED', 'ACCEPTED']],
  ['The whole series', [null, null], [null, 'ACCEPTED'], ['ACCEPTED', null]],
  ['The whole series', ['ACCEPTED', 'DECLINED'], ['ACCEPTED', 'TENTATIVE'], ['ACCEPTED', null]],
])(
  'the error about a failed answer for “%s” stays until the message contains that answer, and not another one: %j, %j, %j',
  async (scope, before, other, arrived) => {
    const fieldsOf = ([userResponseStatus, occurrenceResponseStatus]: Statuses) =>
      ({ recurrence: 'weekly', userResponseStatus, occurrenceResponseStatus }) as const
    const { next, props } = openInvitation(fieldsOf(before))
    // An error without a code leads to the general text that the notice below looks for.
    next.response = { success: false, error: { message: 'HTTP 500' } }
    await button('Accept').click()
    await page.getByRole('menuitem', { name: scope }).click()
    const notice = card.getByText('Your answer was not sent.', { exact: false })
    await expect.element(notice).toBeVisible()
    const isNoticeShownWith = async (statuses: Statuses) => {
      props.detail = { ...props.detail, calendarInvitation: invitation(fieldsOf(statuses)) }
      await nextTick()
      return notice.query() !== null
    }
    // The elements are awaited one after the other, so the other answer is shown first and the
    // right one second. In the reverse order the error would be gone already.
    expect([await isNoticeShownWith(other), await isNoticeShownWith(arrived)]).toEqual([true, false])
  },
)

test.each<[what: string, answer: ResponseAnswer, notice: object]>([
  [
    'was not sent',
    { success: false, error: { message: 'HTTP 500' } },
    { tone: 'error', text: 'Your answer was not sent. Try again.' },
  ],
  [
    'has not brought the meeting into the calendar',
    { success: true, data: { message: '', providerUpdated: false } },
    { tone: 'warn', text: expect.stringContaining('the meeting is not in your calendar') },
  ],
])(
  'a user who has already opened another message is still told that the answer %s',
  async (_, answer, notice) => {
    const { next, props } = openInvitation()
    // Keeps the call open until the test resolves it, which leaves time to change the message in
    // between.
    const late = Promise.withResolvers<ResponseAnswer>()
    next.response = late.promise
    await button('Accept').click()
    // The next message has no invitation, so the card disappears while its answer is still on the
    // way.
    const { calendarInvitation: _gone, ...plain } = props.detail
    Object.assign(props, { detail: { ...plain, id: 'm2' } })
    await expect.element(card).not.toBeInTheDocument()
    late.resolve(answer)
    // The card can no longer show the result, so a toast does. It names the meeting, because the
    // user is looking at something else by now.
    await expect
      .poll(() => useAppToast().toasts.value[0])
      .toMatchObject({ ...notice, subtext: isolate('Design review') })
  },
)

test('the time is that of the calendar, and named by its zone when the computer has another one', async () => {
  // In New York, five hours behind UTC in January, 03:30 on January 2 is 10:30 PM on January 1. So
  // the day on the leaf must change along with the time.
  const times = { startTime: '2031-01-02T03:30:00Z', endTime: '2031-01-02T04:30:00Z' }
  // The stored value is JSON, hence the quotation marks inside the string. It is set before the
  // panel opens, and removed even if the test fails, so that other tests do not inherit it.
  localStorage.setItem('vedovud.calendar.referenceTimezone', '"America/New_York"')
  onTestFinished(() => localStorage.removeItem('vedovud.calendar.referenceTimezone'))
  openInvitation(times)
  await expect.element(card.getByText('10:30 PM – 11:30 PM EST')).toBeVisible()
  const leaf = () => document.querySelector('.day-leaf')
  expect([leaf()?.textContent.trim(), leaf()?.getAttribute('title')]).toEqual([
    'Wed1Jan 2031',
    'Wed, Jan 1, 2031, 10:30 PM – 11:30 PM EST',
  ])
  // Kathmandu is 5:45 ahead of UTC, so 03:30 becomes 9:15 AM, and the day is Thursday again. The
  // open card has to follow the change.
  useCalendarZone().opened = 'Asia/Kathmandu'
  await expect.element(card.getByText('9:15 AM – 10:15 AM GMT+5:45')).toBeVisible()
  expect(leaf()?.textContent).toContain('Thu')
})

test('one date and the series can be answered separately, also by keyboard', async () => {
  const { answers, next, props } = openInvitation({ recurrence: 'weekly' })
  const answered = { message: '', providerUpdated: true } as const
  next.response = { success: true, data: { ...answered, appliedScope: 'all' } }
  await button('Accept').click()
  await page.getByRole('menuitem', { name: 'The whole series' }).click()
  await expect.element(card.getByText('For the whole series')).toBeVisible()

  next.response = { success: true, data: { ...answered, appliedScope: 'single' } }
  button('Decline').element().focus()
  // Enter opens the menu and Escape closes it. The focus must return to the button, or the next
  // Enter would go nowhere.
  await userEvent.keyboard('{Enter}{Escape}')
  await expect.element(button('Decline')).toHaveFocus()
  // The first Enter opens the menu again, and the second chooses its first entry, the single date.
  await userEvent.keyboard('{Enter}{Enter}')
  await expect.element(card.getByText('For this date only')).toBeVisible()
  await expect.element(button('Decline')).toHaveAttribute('aria-pressed', 'true')
  // Two answers and not three: closing the menu with Escape has sent nothing.
  expect(answers.map(({ response, scope }) => [response, scope])).toEqual([
    ['ACCEPTED', 'all'],
    ['DECLINED', 'single'],
  ])

  // The user has answered the series on another device.
  const calendarInvitation = invitation({ recurrence: 'weekly', userResponseStatus: 'TENTATIVE' })
  // A new status of the series removes both answers stored in the card. If the one for the date
  // remained, “Decline” would still be pressed.
  props.detail = { ...props.detail, calendarInvitation }
  await expect.element(button('Maybe')).toHaveAttribute('aria-pressed', 'true')
})

test('a meeting that was not added to the calendar can be added; a refusal is no error', async () => {
  const { next } = openInvitation()
  // The answer itself succeeds here. Only the calendar was not updated, and the result offers
  // another way to add the meeting.
  const data = { message: '', providerUpdated: false, importAvailable: true, importTarget: OFFER } as const
  next.response = { success: true, data }
  await button('Accept').click()
  await expect.element(card.getByText('the meeting is not in your calendar', { exact: false })).toBeVisible()
  // A failed import keeps its button, so the loop can click it again without a new answer.
  next.import = { success: false, error: { message: 'x' } }
  await button('Add to Home').click()
  await expect.element(card.getByText('The meeting was not added.', { exact: false })).toBeVisible()
  for (const [reason, line] of [
    ['already_on_calendar', 'The meeting is in your calendar already.'],
    ['no_calendar', 'This meeting cannot be added to your calendar.'],
  ] as const) {
    next.import = { success: true, data: { imported: false, reason } }
    await button('Add to Home').click()
    await expect.element(card.getByText(line)).toBeVisible()
    // The error of the failed attempt must be gone too, as a new attempt clears it.
    expect(document.querySelector('.failure')).toBeNull()
    // A new answer clears the outcome and brings the offer back for the next round.
    await button('Accept').click()
  }
  // The result names no calendar, yet the line below still says “Home”, since the card keeps the
  // calendar that was offered.
  next.import = { success: true, data: { imported: true, eventId: 'e', importTarget: null } }
  await button('Add to Home').click()
  await expect.element(card.getByText('Added to Home')).toBeVisible()
})

// The beginning of the account id makes this an IMAP account. The offer is a Google calendar,
// which is not one that such an account may use.
test('on an IMAP account only a calendar of the account is offered, and no scope is asked for', async () => {
  const accountId = 'imap-ada@example.com'
  const { answers, next } = openInvitation(
    { recurrence: 'weekly', recurrenceRule: 'FREQ=WEEKLY' },
    { accountId },
  )
  const data = { message: '', providerUpdated: false, importAvailable: true, importTarget: OFFER } as const
  next.response = { success: true, data }
  await button('Accept').click()
  await expect.element(button('Accept')).toHaveAttribute('aria-pressed', 'true')
  // The meeting repeats, but one click was enough: the scope is set to the series without a menu.
  expect(answers[0]?.scope).toBe('all')
  // Neither the offer nor the notice about a missed calendar appears, although the result contains
  // both.
  expect(document.querySelector('.outcome')?.textContent.trim()).toBe('')
})

test.each([{ organizer: null }, { uid: '' }])(
  'no answer is offered when it has no recipient or no meeting: %j',
  async fields => {
    openInvitation(fields, { accountId: 'imap-ada@example.com' })
    // Waits for the card first. Without this, the missing button would prove nothing, as the page
    // might still be empty.
    await expect.element(card.getByText('Pier 4')).toBeVisible()
    await expect.element(button('Accept')).not.toBeInTheDocument()
  },
)

test('the user’s own meeting can be moved to the time that a guest proposes', async () => {
  // The date 25 hours ahead is at least tomorrow in UTC, so the proposed time lies in the future
  // at whatever hour the test runs.
  const day = inHours(25).slice(0, 10)
  const { moves, next, props } = openInvitation(
    {
      method: 'COUNTER',
      eventId: 'AAMk1',
      startTime: `${day}T11:00:00+02:00`,
      endTime: `${day}T12:00:00+02:00`,
      responder: person('jo@example.com', { status: 'TENTATIVE' }),
    },
    { accountId: 'outlook-ada@example.com' },
  )
  // After a conflict the card shows an error and keeps the button, so the same proposal can be
  // accepted again.
  next.move = { success: false, error: { message: 'Changed meanwhile', code: 'etag_conflict' } }
  await button('Accept this time').click()
  await expect.element(card.getByText('The meeting was not moved. Try again.')).toBeVisible()
  const event = exampleEvent({ id: 'AAMk1', source: 'outlook' })
  // The proposal says 11:00 at an offset of two hours, which is 09:00 in UTC.
  const moved = { ...event, startTime: `${day}T09:00:00.000Z` }
  const calendar = useCalendar()
  // The calendar has to contain the event beforehand, as the test checks that the card replaces it
  // there with the moved one.
  calendar.events = [event]
  next.move = { success: true, data: { eventId: 'AAMk1', htmlLink: '', event: moved } }
  await button('Accept this time').click()
  await expect.element(card.getByText('The meeting now takes place at this time.')).toBeVisible()
  expect(button('Accept this time').query()).toBeNull()
  await expect.poll(() => calendar.events[0]?.startTime).toBe(moved.startTime)
  expect(moves).toHaveLength(2)
  // The times are sent in UTC, together with that zone, and not with the offset of the proposal.
  // The account's address and platform come from the account id.
  expect(moves[1]).toEqual({
    eventId: 'AAMk1',
    platform: 'outlook',
    accountEmail: 'ada@example.com',
    startTime: `${day}T09:00:00.000Z`,
    endTime: `${day}T10:00:00.000Z`,
    timezone: 'UTC',
  })

  // The user reads on before the answer comes.
  calendar.events = [event]
  const answer = Promise.withResolvers<MoveAnswer>()
  next.move = answer.promise
  // Another id makes it a different message, so the card starts anew and offers the button that
  // has disappeared after the success above.
  props.detail = { ...props.detail, id: 'm2' }
  await button('Accept this time').click()
  const { calendarInvitation: _, ...plain } = props.detail
  Object.assign(props, { detail: { ...plain, id: 'm3' } })
  await expect.element(card).not.toBeInTheDocument()
  answer.resolve({ success: true, data: { eventId: 'AAMk1', htmlLink: '', event: moved } })
  // The card is gone by now, but the meeting was moved all the same, so the calendar must still
  // receive the new time.
  await expect.poll(() => calendar.events[0]?.startTime).toBe(moved.startTime)
})

test('sixty people and long texts stay inside the card, and the meeting opens in the browser', async () => {
  // A word of 306 letters without any place to break, which would push a careless layout beyond
  // its box.
  const long = 'Donaudampfschifffahrtsgesellschaft'.repeat(9)
  const people = Array.from({ length: 60 }, (_, index) =>
    person(`p${index}@example.com`, { name: `${long}${index}` }),
  )
  // `P1` differs from `p1` only in case and counts as the same person. The sixty guests and the
  // organizer make 61, and the organizer is the one who counts as accepted.
  const { links } = openInvitation({
    summary: long,
    location: long,
    attendees: [...people, person('P1@example.com')],
    description: 'Join: https://acme.zoom.us/j/123',
  })
  await button('61 invited, 1 accepted').click()
  await expect.element(card.getByText('Mira Okafor')).toBeVisible()
  expect(document.querySelectorAll('.people > li')).toHaveLength(61)
  const box = card.element().getBoundingClientRect()
  expect(box.height).toBeLessThan(480)
  // Checks the sides of all elements within the card, and gives the HTML of the one that sticks
  // out as the message.
  for (const part of card.element().querySelectorAll('*')) {
    const { left, right } = part.getBoundingClientRect()
    expect(left >= box.left && right <= box.right, part.outerHTML).toBe(true)
  }
  // A double click must open the address once, not twice.
  await button('Join the meeting online').dblClick()
  expect(links).toEqual(['https://acme.zoom.us/j/123'])
})

// In the last case the organizer is the account's own address in capitals, so the comparison must
// ignore case.
test.each([
  ['a cancelled meeting', { method: 'CANCEL', status: 'CANCELLED' }, 'This meeting is cancelled.'],
  [
    'another time',
    { method: 'COUNTER', responder: person('jo@example.com', { status: 'TENTATIVE' }) },
    'jo@example.com might come, and proposes another time.',
  ],
  [
    'an answer',
    { method: 'REPLY', responder: person('jo@example.com', { status: 'DECLINED' }) },
    'jo@example.com has declined.',
  ],
  ['an own invitation', { organizer: person('ADA@example.com') }, 'Design review'],
] as const)('no answer is requested for %s', async (_, fields, text) => {
  openInvitation(fields)
  await expect.element(card.getByText(text)).toBeVisible()
  expect(document.querySelector('.answers')).toBeNull()
})

test('an invitation from another account of the user is answered like any other', async () => {
  const { props } = openInvitation()
  // The organizer is now one of the user's own addresses, but not that of the account which
  // received the message. Only the latter would make it an own invitation.
  Object.assign(props, { selfAddresses: ['ada@example.com', 'mira@example.com'] })
  await nextTick()
  expect(document.querySelector('.answers')).not.toBeNull()
})

test('the description shows once: for the body, below the card, or not at all', async () => {
  const description = 'Bring  the samples'
  const { props } = openInvitation({ description }, { textBody: '' })
  // The message has no text, so the description takes its place, and there is one frame instead of
  // two.
  await expect.poll(bodyTexts).toEqual([description])
  const show = (fields: Partial<EmailRow>) => {
    props.detail = { ...props.detail, ...fields } as typeof props.detail
  }
  show({ textBody: 'Hello' })
  await expect.poll(bodyTexts).toEqual([description, 'Hello'])
  // Spaces and line breaks are removed before the comparison. Both texts contain
  // “Bringthesamples”, so the description is not shown again.
  show({ textBody: 'Hello\nBring the\nsamples' })
  await expect.poll(bodyTexts).toEqual(['Hello\nBring the\nsamples'])
  // HTML takes precedence over the plain text. An image named “body” hides the real
  // `document.body`, so code that relies on that property would read the wrong element.
  show({ htmlBody: '<p>Bring the samples</p><img name="body">' })
  await expect.poll(bodyTexts).toEqual(['Bring the samples'])
  // Some programs write the HTML of an invitation as plain text into its description.
  const plain =
    'Bring the samples<https://lab.test/>\n________\n[cid:map@lab]\n  *   Thanks<https://lab.test/a?b&c>'
  const link = '<a href="https://lab.test/">samples</a>'
  // Without the addresses, underscores, bullets and spaces, the description is
  // “BringthesamplesThanks”, like the text of this HTML. The second link has a different address
  // here, which does not matter as long as there are words to compare.
  show({
    htmlBody: `<p>Bring the ${link}</p><hr><img src="cid:map@lab"><ul><li><a href="https://safe.test/s/Ab1">Thanks</a></li></ul>`,
    calendarInvitation: invitation({ description: plain }),
  })
  await expect
    .poll(() => bodyTexts().map(text => text?.replace(/Image/, '')))
    .toEqual(['Bring the samplesThanks'])
  // The message lacks this link, without which nobody would find the meeting.
  const lonely = '<https://meet.lab.test/boats>'
  // Nothing is left of this description once its address is removed, so the address itself is
  // searched in the message. It is not there, and the description is shown.
  show({ htmlBody: '<p>Hello</p>', calendarInvitation: invitation({ description: lonely }) })
  await expect.poll(bodyTexts).toEqual([lonely, 'Hello'])
  // The address is now part of another link, in its encoded form. The search tries that form too,
  // so the description counts as repeated.
  const wrapped = `https://safe.test/?url=${encodeURIComponent('https://meet.lab.test/boats')}`
  show({ htmlBody: `<p>Hello</p><a href="${wrapped}">Join</a>` })
  await expect.poll(bodyTexts).toEqual(['HelloJoin'])
  // With an answer to an invitation the description is not shown at all, not even in place of an
  // empty message.
  show({ textBody: '', htmlBody: '', calendarInvitation: invitation({ description, method: 'REPLY' }) })
  await expect.poll(() => bodyTexts().join('')).toBe('')
})

test('an address in the description begins a message', async () => {
  // Five paragraphs make the description high enough for the check of its height below.
  const descriptionHtml = '<p><a href="mailto:jo@example.com">Ask Jo</a></p>'.repeat(5)
  const { links, props } = openInvitation({ descriptionHtml })
  const onComposeTo = vi.fn()
  // Vue treats a prop of this name as the listener for the panel's event, so the mock receives
  // what the panel emits.
  Object.assign(props, { onComposeTo })
  // The frame gets its height once the listeners for its links are added.
  await expect.poll(() => document.querySelector('.description')?.clientHeight).toBeGreaterThan(60)
  document.querySelector<HTMLIFrameElement>('.body-frame')?.contentDocument?.querySelector('a')?.click()
  // The address arrives without its `mailto:`, and with the account that received the invitation,
  // so that the new message can start from there.
  expect(onComposeTo.mock.calls).toEqual([['jo@example.com', { accountId: 'gmail-ada@example.com' }]])
  // The link must not reach the system's mail program as well.
  expect(links).toEqual([])
})

test('an invitation that cannot be read shows a notice above the message', async () => {
  const { props } = openInvitation()
  const notice = page.getByText('The details of this invitation cannot be shown.', { exact: false })
  await expect.element(card).toBeVisible()
  expect(notice.query()).toBeNull()
  const { calendarInvitation: _, ...plain } = props.detail
  // The message still has the raw calendar data, but no invitation was read from it. That
  // combination brings up the notice in place of the card.
  props.detail = { ...plain, calendarData: 'BEGIN:VCAL' } as typeof props.detail
  await expect.element(notice).toBeVisible()
  expect(card.query()).toBeNull()
})
