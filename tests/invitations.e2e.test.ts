/*
 * Takes meeting invitations through the whole application, from the arriving mail to the card in
 * the reading pane, and compares the card with the backend's store, the calendar or the
 * organizer's inbox. A test opens a screen with openScreen, delivers its mail, signs in and then
 * works on the card, where a pressed button stands for the current answer. The tests build on the
 * same MEETING, whose times are worked out once when the module loads.
 */
import { expect, test } from 'vitest'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { startReminders } from '#local-backend/calendar/reminders.ts'
import { attachCalendarFile, readAttachedInvitation } from '#local-backend/mail/invitation-file.ts'
import { toInvitationFile } from '#local-backend/sample/attachments.ts'
import { listEvents } from './support/app/list-events.ts'
import { createMailScreen } from './support/app/mail-screen.ts'
import { startNoticeService } from './support/desktop/notice-service.ts'
import { openImap } from './support/mail-servers/open-imap.ts'
import { waitFor } from './support/wait-for.ts'

const HOUR_MS = 3_600_000
/** In whole seconds, as calendars store them. */
const IN_TWO_DAYS = Math.ceil(Date.now() / HOUR_MS + 49) * HOUR_MS
/**
 * Starts on a full hour, at least 49 and less than 50 hours ahead. Loaded at 10:20, the sum is
 * 59.33 hours from midnight, rounded up to 60, which is 12:00 two days later. Even two hours
 * before the start is then still in the future.
 */
const MEETING = {
  uid: 'review@mail.test',
  summary: 'Design review',
  startsAt: IN_TWO_DAYS,
  endsAt: IN_TWO_DAYS + HOUR_MS,
  location: 'Pier 4',
}

const SENDER = { name: 'Jo', address: 'jo@theirs.example' }

/**
 * The added helpers look up the card at each call instead of keeping it, because a restart of the
 * application replaces the page. expectAnswer polls, since a click shows its result only after the
 * backend has replied.
 */
const openScreen = async () => {
  const screen = await createMailScreen({ messagesPerMailbox: 3 })
  const card = () => screen.readingPane().getByTestId('mail-invite-card')
  const answer = (name: string) => card().getByRole('button', { name, exact: true })
  const expectAnswer = (name: string) =>
    expect.poll(() => answer(name).getAttribute('aria-pressed')).toBe('true')
  return { ...screen, card, answer, expectAnswer }
}

test('an invitation on an IMAP server is answered once by mail, and keeps its answer', async () => {
  const screen = await openScreen()
  const { app, answer, expectAnswer } = screen
  const { address, smtp, otherClient } = await screen.addDovecotAccount()
  const { account: organizer, other: organizersClient } = await openImap()
  // Passes what the SMTP server receives on to the organizer's account, so the reply can be
  // counted where a real organizer would see it.
  smtp.deliverTo(organizer)
  const people = { from: { name: 'Jo', address: organizer.address }, to: [{ name: '', address }] }
  const file = { id: 'invite', filename: 'invite.ics', mimeType: 'text/calendar', size: 0 }
  const { text } = toInvitationFile(file, MEETING, { ...people, date: Date.now() })
  const headers = [
    `From: Jo <${organizer.address}>`,
    `To: ${address}`,
    'Subject: Please come',
    `Date: ${new Date().toUTCString()}`,
    'Message-ID: <invite@mail.test>',
    'Content-Type: text/calendar; method=REQUEST; charset=utf-8',
  ]
  // Another client puts the mail straight into the inbox. It doesn't pass through the SMTP server,
  // whose list therefore holds replies alone. The empty line separates the headers from the
  // calendar text.
  await otherClient.append('INBOX', `${headers.join('\r\n')}\r\n\r\n${text}`)
  await screen.signIn()
  await screen.folder('Inbox', address).click()
  await screen.line('Please come').click()
  await answer('Accept').click()
  await expectAnswer('Accept')

  // A status that is false becomes an empty object. That doesn't match, so the poll simply asks
  // again.
  const countReplies = async () => (await organizersClient.status('INBOX', { messages: true })) || {}
  await expect.poll(countReplies).toMatchObject({ messages: 1 })
  await expect.poll(() => smtp.mails).toHaveLength(1)
  expect(smtp.mails[0]?.content).toContain('Subject: Accepted: Design review')

  // After the restart the window has no memory of the click, so the pressed button has to come
  // from stored data.
  await app.process().quit()
  await app.startAgain()
  await screen.folder('Inbox', address).click()
  await screen.line('Please come').click()
  await expectAnswer('Accept')
})

test('one date and the whole series can be answered separately; without a connection the old answer stays', async () => {
  const screen = await openScreen()
  const { app, gmail, card, answer, expectAnswer } = screen
  const message = gmail.deliver({
    subject: 'Every week',
    to: [gmail.owner],
    invitation: { ...MEETING, isOccurrence: true },
  })
  await screen.signIn()
  await screen.line('Every week').click()
  // The series is answered first and the single date second, with different answers, so that one
  // overwriting the other would show.
  for (const [name, scope] of [
    ['Accept', 'The whole series'],
    ['Decline', 'Only this date'],
  ] as const) {
    await answer(name).click()
    await app.page().getByRole('menuitem', { name: scope }).click()
    await expectAnswer(name)
  }
  // Both answers stand side by side in fields of their own: declining one date leaves the series
  // accepted.
  const answers = { response: 'ACCEPTED', occurrenceResponse: 'DECLINED' }
  expect(gmail.find(message.id)?.invitation).toMatchObject(answers)

  // The connection breaks before the request takes effect, so the store must keep both earlier
  // answers.
  app.backend.faults.plan('POST /api/vu-zodar/respond-calendar-invite', { drop: 'before-effect' }, 9)
  await answer('Maybe').click()
  await app.page().getByRole('menuitem', { name: 'Only this date' }).click()
  // The message has to come first. Decline was pressed before the click as well, so checking the
  // button at once could pass before the attempt has failed.
  await card().getByText('No connection.').waitFor()
  await expectAnswer('Decline')
  expect(gmail.find(message.id)?.invitation).toMatchObject(answers)
})

test('an invitation through a mailing list is copied into the calendar once, also from two devices', async () => {
  const { app, gmail, card, answer, ...screen } = await openScreen()
  const list = { name: 'Project team', address: 'team@mail.test' }
  // The mails are addressed to a list and not to the owner. Each subject doubles as the uid, which
  // makes them two separate meetings; with a shared uid, the second would count as the first.
  const [first, second] = ['First list', 'Second list'].map(subject =>
    gmail.deliver({ subject, to: [list], invitation: { ...MEETING, uid: subject } }),
  )
  await screen.signIn()
  const importFrom = async (subject: string) => {
    await screen.line(subject).click()
    await answer('Accept').click()
    await card().getByText('the meeting is not in your calendar').waitFor()
    // Plays the second device: after the card has said that the meeting is missing, and before the
    // click, the same meeting gets into the calendar by another way. The click then meets an
    // existing copy.
    if (subject === 'Second list' && second?.invitation)
      (await openCalendar(app.backend.store)).importMeeting(gmail, second, second.invitation)
    await card().getByRole('button', { name: 'Add to' }).click()
  }
  await importFrom('First list')
  await card().getByText('Added to').waitFor()
  expect(gmail.find(first?.id ?? '')?.invitation?.copyEventId).toBeTruthy()
  await importFrom('Second list')
  await card().getByText('The meeting is in your calendar already.').waitFor()
  // A meeting that is there already is a normal result, so the card must not show it as a failure.
  expect(await app.page().locator('.invite .failure').count()).toBe(0)
})

test('a meeting that is answered and moved on a card changes in the calendar, which reminds of it once', async () => {
  const { app, gmail, outlook, card, answer, expectAnswer, ...screen } = await openScreen()
  gmail.deliver({ subject: 'Please come', to: [gmail.owner], invitation: MEETING })
  // A counterproposal for the user's own meeting: startsAt is the proposed time, and the meeting
  // stands two hours earlier until the proposal is accepted.
  outlook.deliver({
    subject: 'Rather later',
    to: [outlook.owner],
    invitation: {
      ...MEETING,
      uid: 'own@mail.test',
      summary: 'Own meeting',
      method: 'COUNTER',
      originalStartsAt: MEETING.startsAt - 2 * HOUR_MS,
    },
  })
  const desktop = await startNoticeService(`${app.environment.DBUS_SESSION_BUS_ADDRESS}`)
  await screen.signIn()
  // Reaches a day beyond the meeting on both sides, so it covers the own meeting before and after
  // its move.
  const span = {
    start: new Date(MEETING.startsAt - 24 * HOUR_MS).toISOString(),
    end: new Date(MEETING.endsAt + 24 * HOUR_MS).toISOString(),
    timezone: 'UTC',
  }
  const findEvent = async (title: string) =>
    (await listEvents(app.page(), span)).find(event => event.title === title)
  const timeOf = (ms: number) => new Date(ms).toISOString()

  expect(await findEvent(MEETING.summary)).toMatchObject({ myResponseStatus: 'needsAction' })
  await screen.line('Please come').click()
  await answer('Accept').click()
  await expectAnswer('Accept')
  expect(await findEvent(MEETING.summary)).toMatchObject({ myResponseStatus: 'accepted' })

  const proposed = MEETING.startsAt
  expect(await findEvent('Own meeting')).toMatchObject({ startTime: timeOf(proposed - 2 * HOUR_MS) })
  await screen.folder('Inbox', outlook.owner.address).click()
  await screen.line('Rather later').click()
  await card().getByRole('button', { name: 'Accept this time' }).click()
  await card().getByText('The meeting now takes place at this time.').waitFor()
  expect(await findEvent('Own meeting')).toMatchObject({
    startTime: timeOf(proposed),
    endTime: timeOf(MEETING.endsAt),
  })

  // Each time the clock is read, it is a second later. The fourth time is 15 minutes before both meetings.
  let looks = -3
  // looks starts at -3 and grows after each reading, so the first gives 15 minutes and 3 seconds
  // before the start, and the fourth exactly 15 minutes.
  const now = () => MEETING.startsAt - HOUR_MS / 4 + looks++ * 1000
  startReminders(app.backend.store, { checkEveryMs: 500, now })
  const titles = [MEETING.summary, 'Own meeting']
  for (const title of titles) await desktop.waitForNotice(title)
  // From -3, looks passes 6 with the tenth reading. Several readings thus follow the due moment,
  // in which a repeated reminder would appear.
  await waitFor('further looks', () => looks > 6)
  const reminders = desktop.notices.filter(({ title }) => titles.includes(title))
  // The notices may come in either order, so they are sorted; titles is in alphabetical order
  // already. A second reminder of a meeting would be an extra entry.
  expect(reminders.map(({ title }) => title).toSorted()).toEqual(titles)
})

test('an open invitation shows the changes from a newer one, and that the meeting was cancelled', async () => {
  const { gmail, card, ...screen } = await openScreen()
  // The UID is the same in every mail, which ties them to one meeting, and the sequence number
  // tells which is newer. The invitation is read from the attached file, and a file that can't be
  // read fails the test here.
  const receive = (sequence: number, summary: string, method = 'REQUEST') => {
    const event = [
      'UID:odd',
      `SEQUENCE:${sequence}`,
      `SUMMARY:${summary}`,
      `ATTENDEE:mailto:${gmail.owner.address}`,
      'DTSTART:20270503T090000Z',
    ]
    const file = [
      'BEGIN:VCALENDAR',
      `METHOD:${method}`,
      'BEGIN:VEVENT',
      ...event,
      'END:VEVENT',
      'END:VCALENDAR',
    ]
    const attachments = [attachCalendarFile(file.join('\r\n'))]
    const invitation = readAttachedInvitation(attachments) ?? expect.unreachable()
    gmail.deliver({ subject: `Mail ${sequence}`, to: [gmail.owner], from: SENDER, attachments, invitation })
  }
  receive(0, 'Tea at nine')
  await screen.signIn()
  await screen.line('Mail 0').click()
  await card().getByText('Tea at nine').waitFor()
  receive(1, 'Tea at ten')
  await card().getByText('Tea at ten').waitFor()
  // Has the same sequence number as the change before it, so a cancellation has to count without a
  // higher one. The test stays on Mail 0 throughout: its open card must change by itself.
  receive(1, 'Tea at ten', 'CANCEL')
  await card().getByText('This meeting is cancelled.').waitFor()
})
