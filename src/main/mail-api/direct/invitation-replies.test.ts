// Tests invitations in an account on Dovecot, with the local backend and an SMTP server.

import { simpleParser } from 'mailparser'
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'

/**
 * The tests add `/record` or `/import` to this route to plan the backend's next answer.
 */
const CALENDAR = 'POST /api/vu-zodar/mailbox/imap-smtp/accounts/{id}/calendar'
/**
 * The result of an answer without an import offer. It is the same when the user is the organizer
 * and no mail goes out.
 */
const BY_MAIL = { message: '', providerUpdated: false, fallback: 'ics_email' }

/**
 * The UID is fixed, so all invitations made here concern one meeting, and an answer to one mail
 * can show up in another. Extra lines land inside the event.
 */
const calendarOf = (...lines: string[]): string =>
  [
    'BEGIN:VCALENDAR',
    'METHOD:REQUEST',
    'BEGIN:VEVENT',
    'UID:review@mail.test',
    'SUMMARY:Design review\\, Köln',
    'SEQUENCE:2',
    'DTSTART;TZID=Europe/Berlin:20270705T100000',
    'DURATION:PT90M',
    ...lines,
    'END:VEVENT',
    'END:VCALENDAR',
  ].join('\r\n')

const ORGANIZER = 'ORGANIZER;CN=Olga:mailto:olga@mail.test'

/**
 * `receive` takes the first row of the inbox listing as the mail it has just appended, so calls
 * must be awaited one after another. The returned functions stay bound to their own mail, which
 * lets a test hold several revisions at once.
 */
const openInvitee = async () => {
  const world = await openDirectMail()
  const { api, accountId, account } = world
  const other = await world.connectOtherClient()
  const receive = async (content: string, type = 'text/calendar') => {
    const headers = `From: olga@mail.test\r\nMessage-ID: <invite@mail.test>\r\nContent-Type: ${type}; charset=utf-8`
    await other.append('INBOX', `${headers}\r\n\r\n${content}\r\n`)
    const [email] = (await api.listEmails({ accountId, folderId: 'INBOX' })).emails
    const target = { accountId, accountEmail: account.address, emailId: email?.id ?? '', platform: 'imap' }
    return {
      target,
      threadId: email?.threadId ?? '',
      read: async () => (await api.readEmail(target)).calendarInvitation,
      accept: (comment?: string) => api.respondCalendarInvite({ ...target, response: 'ACCEPTED', comment }),
    }
  }
  return { ...world, receive }
}

test('an invitation is read and accepted: the organizer gets the reply, and later reads show the answer', async () => {
  const { api, account, smtp, receive } = await openInvitee()
  const guests = [`ATTENDEE:mailto:${account.address}`, 'ATTENDEE;ROLE=OPT-PARTICIPANT:mailto:ben@mail.test']
  const { target, threadId, read, accept } = await receive(
    calendarOf(ORGANIZER, 'RRULE:FREQ=WEEKLY', ...guests),
  )
  // In July 10:00 in Berlin is 08:00 UTC, and the duration of 90 minutes gives the end at 09:30.
  // The backslash before the comma is iCalendar escaping and must not reach the summary.
  expect(await read()).toMatchObject({
    summary: 'Design review, Köln',
    startTime: '2027-07-05T08:00:00.000Z',
    endTime: '2027-07-05T09:30:00.000Z',
    timezone: 'Europe/Berlin',
    recurrence: 'weekly',
    organizer: { name: 'Olga', email: 'olga@mail.test' },
    attendees: [{ status: 'NEEDS-ACTION' }, { isOptional: true }],
    userResponseStatus: null,
  })

  api.setSenderNameResolver(() => 'Ada')
  expect(await accept('Gladly')).toStrictEqual(BY_MAIL)
  expect(smtp.mails).toMatchObject([{ recipients: ['olga@mail.test'] }])
  const content = smtp.mails[0]?.content ?? ''
  // Lists the content types in the order in which they appear in the mail. The calendar is there
  // twice, as `text/calendar` and as `application/ics`.
  expect(content.match(/(?<=^Content-Type: )[\w/]+/gm)).toEqual([
    'multipart/mixed',
    'multipart/alternative',
    'text/plain',
    'text/calendar',
    'application/ics',
  ])
  expect(content).toContain('method=REPLY')
  const reply = await simpleParser(content)
  expect(reply).toMatchObject({ inReplyTo: '<invite@mail.test>', from: { value: [{ name: 'Ada' }] } })
  expect(reply.text?.trim()).toBe('Accepted: Design review, Köln\n\nGladly')
  // iCalendar folds long lines with a line break and a space. Without joining them first, a long
  // ATTENDEE line would be cut in two and the comparison below would fail.
  const lines = reply.attachments[0]?.content.toString().replaceAll('\r\n ', '').split('\r\n') ?? []
  expect(lines).toEqual(expect.arrayContaining(['METHOD:REPLY', 'UID:review@mail.test', 'SEQUENCE:2']))
  // The reply speaks for the answering guest alone, so Ben must not appear in it.
  expect(lines.filter(line => line.startsWith('ATTENDEE'))).toEqual([
    `ATTENDEE;PARTSTAT=ACCEPTED:mailto:${account.address}`,
  ])

  const attendees = [{ status: 'ACCEPTED' }, { status: 'NEEDS-ACTION' }]
  const answered = { calendarInvitation: { userResponseStatus: 'ACCEPTED', attendees } }
  // Reading one mail, a batch and a thread must all add the recorded answer, and Ben's status
  // stays as it was.
  expect(await api.readEmail(target)).toMatchObject(answered)
  expect(await api.readEmailBatch({ ...target, emailIds: [target.emailId] })).toMatchObject([answered])
  expect((await api.getThreadMessages({ ...target, threadId })).messages).toContainEqual(
    await api.readEmail(target),
  )
})

test('a user who is invited under a variant of their address answers as that guest', async () => {
  const { account, smtp, receive } = await openInvitee()
  // The organizer's event lists the guest under this address, so the reply has to repeat it and
  // not the address of the account.
  const invited = account.address.replace('@', '+work@')
  const { read, accept } = await receive(calendarOf(ORGANIZER, `ATTENDEE:mailto:${invited}`))
  await accept()
  const reply = await simpleParser(smtp.mails[0]?.content ?? '')
  const ics = reply.attachments[0]?.content.toString().replaceAll('\r\n ', '')
  expect(ics).toContain(`ATTENDEE;PARTSTAT=ACCEPTED:mailto:${invited}\r\n`)
  expect(await read()).toMatchObject({ attendees: [{ email: invited, status: 'ACCEPTED' }] })
})

test('a meeting waits for a new answer once the organizer has changed its time or place, but not after smaller changes', async () => {
  const { receive } = await openInvitee()
  const first = await receive(calendarOf(ORGANIZER))
  await first.accept()
  // Raises the sequence number for every revision, so a higher number alone cannot be what cancels
  // an answer.
  const later = (...lines: string[]) =>
    receive(calendarOf(ORGANIZER, ...lines).replace('SEQUENCE:2', 'SEQUENCE:3'))
  const described = await later('DESCRIPTION:Bring the plans')
  const placed = await later('LOCATION:Pier 4')
  const longer = await later('RRULE:FREQ=WEEKLY')
  const readAll = async () =>
    (await Promise.all([first, described, placed, longer].map(({ read }) => read()))).map(
      invitation => invitation?.userResponseStatus,
    )
  // The order is first, described, placed, longer. A new description keeps the answer, while a new
  // place or a new recurrence asks for another.
  expect(await readAll()).toEqual(['ACCEPTED', 'ACCEPTED', null, null])
  await placed.accept()
  expect((await readAll())[2]).toBe('ACCEPTED')
})

test('a failed send records nothing, a failed record does not make the answer fail, and mail opens without the backend', async () => {
  const { api, smtp, backend, receive } = await openInvitee()
  const { target, read, accept } = await receive(calendarOf(ORGANIZER))
  // The refusal applies once, so the next `accept` goes through. The read in between shows that
  // the answer is recorded only after the mail has been sent.
  smtp.fail('recipient', { reply: '550 No such user' }, 1)
  await expect(accept()).rejects.toMatchObject({ code: 'provider_rejected' })
  expect(await read()).toMatchObject({ userResponseStatus: null })

  // By the time recording fails the reply is already with the organizer, so an error here would
  // tempt the user to send it twice.
  backend.faults.plan(`${CALENDAR}/record`, { answer: json({}, 500) })
  expect(await accept()).toStrictEqual(BY_MAIL)
  await backend.close()
  const email = await api.readEmail(target)
  // With the backend closed, the mail still opens but carries no invitation.
  expect([email.id, email.calendarInvitation]).toEqual([target.emailId, undefined])
})

test("the user's own meeting is answered without mail, and an occurrence separately from its series and without an import", async () => {
  const { account, smtp, backend, receive } = await openInvitee()
  // Upper case checks that the organizer is compared with the account regardless of letter case.
  const organizer = `ORGANIZER:mailto:${account.address.toUpperCase()}`
  const series = await receive(calendarOf(organizer))
  // Shares its UID with the series, and the RECURRENCE-ID is the 10:00 Berlin start in UTC. The
  // answer must therefore land in `occurrenceResponseStatus` and leave that of the series empty.
  const occurrence = await receive(calendarOf(organizer, 'RECURRENCE-ID:20270705T080000Z'))
  await occurrence.accept()
  expect(await occurrence.read()).toMatchObject({
    occurrenceResponseStatus: 'ACCEPTED',
    userResponseStatus: null,
  })
  expect(smtp.mails).toEqual([])

  const offer = {
    import_available: true,
    import_target: { platform: 'google', account_email: 'ada@post.example' },
  }
  // Both answers below get the same offer from the backend, so it is the client that drops it for
  // the occurrence.
  backend.faults.plan(`${CALENDAR}/record`, { answer: ok(offer) }, 2)
  expect(await occurrence.accept()).toStrictEqual(BY_MAIL)
  expect(await series.accept()).toMatchObject({ importAvailable: true, importTarget: { platform: 'google' } })
})

test('an import counts only when the backend confirms it', async () => {
  const { api, backend, receive } = await openInvitee()
  const { target } = await receive(calendarOf(ORGANIZER))
  const importWith = (answer: object) => {
    backend.faults.plan(`${CALENDAR}/import`, { answer: ok(answer) })
    return api.importCalendarInvite(target)
  }
  // No answer is planned for this call, so it shows what the local backend says by itself.
  expect(await api.importCalendarInvite(target)).toEqual({ imported: false, reason: 'no_calendar' })
  expect(await importWith({ imported: true, event_id: 'e1' })).toEqual({
    imported: true,
    eventId: 'e1',
    importTarget: null,
  })
  // An empty event id is no confirmation, even next to `imported: true`.
  await expect(importWith({ imported: true, event_id: '' })).rejects.toMatchObject({
    code: 'calendar_unavailable',
  })
})

test('an invalid invitation opens, and answering it is refused with a clear text', async () => {
  const { smtp, receive } = await openInvitee()
  // Each case holds the content, its type and the expected error text: no calendar, a truncated
  // one, an end that is no date, two addresses as organizer, and an event without a UID.
  const cases = [
    ['Hello', 'text/plain', 'The message has no calendar invitation'],
    ['BEGIN:VCALENDAR\r\nBEGIN:VEV', 'text/calendar', 'The invitation cannot be read'],
    [calendarOf(ORGANIZER, 'DTEND:soon'), 'text/calendar', 'The invitation cannot be read'],
    [
      calendarOf('ORGANIZER:mailto:a@mail.test,b@mail.test'),
      'text/calendar',
      'The invitation names no organizer',
    ],
    [
      calendarOf(ORGANIZER).replace('UID:', 'X-ID:'),
      'text/calendar',
      'The calendar reply could not be prepared',
    ],
  ] as const
  for (const [content, type, message] of cases) {
    const { read, accept } = await receive(content, type)
    // Has no expectation, since it only must not throw: the mail has to open even though its
    // invitation is invalid.
    await read()
    await expect(accept()).rejects.toMatchObject({ code: 'invalid_request', message })
  }
  // Not even a greeting was sent, so the refusals come before any SMTP traffic.
  expect(smtp.commands).toEqual([])
})
