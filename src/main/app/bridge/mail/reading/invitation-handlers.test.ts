/*
 * Tests answering and importing calendar invitations against a local backend. Each test calls
 * openInvitation, which delivers and opens one message with an invitation, and then checks three
 * places: the result of the call, the cached message and the events pushed to windows. Planned
 * faults replace a reply of the server or hold it back until a promise is resolved, which fixes
 * the order of events that would otherwise race. Pushes pile up in one shared list, so a test
 * empties it with takePushes before the step it wants to observe.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { json, ok } from '#local-backend/answers.ts'
import { emailRecord } from '#local-backend/mail/email-record.ts'
import type { CalendarInvitation, InviteAnswer } from '#shared/types/email.ts'
import { createTestWindow } from '#tests/support/app/test-window.ts'
import { OPEN, openReading } from '#tests/support/mailbox/open-reading.ts'
import { invitationHandlers } from './invitation-handlers.ts'

const RESPOND = 'POST /api/vu-zodar/respond-calendar-invite'
const IMPORT = 'POST /api/vu-zodar/calendar-invite/import'
const DAY = { uid: 'u', summary: 'Review', startsAt: 0, endsAt: 3_600_000, location: '' }

/**
 * The message is opened once before it is returned, so that the cache holds the invitation that
 * the answers will change.
 */
const openInvitation = async () => {
  const reading = await openReading()
  const { accountId, accountEmail, server, service, storage } = reading
  service.markSessionRestoreComplete()
  const handlers = invitationHandlers({ mailService: service, emailApi: reading.api })
  const { window } = createTestWindow()
  // The invitation is for one date of a series, so that answers with the scope "single" and "all"
  // can be told apart.
  const message = server.deliver({ to: [server.owner], invitation: { ...DAY, isOccurrence: true } })
  await reading.openEmail(message)
  const target = { accountId, emailId: message.id, platform: 'gmail' }
  return {
    ...reading,
    window,
    message,
    target,
    // Accepts unless told otherwise. The given fields come last, so a test can replace the
    // response as well as a field of the target.
    respond: (answer: Partial<InviteAnswer>) =>
      handlers.respondCalendarInvite(window, { ...target, response: 'ACCEPTED', ...answer }),
    importInvite: () => handlers.importCalendarInvite(window, target),
    // Reads the answer for the series, the answer for this date, and the status of the owner in
    // the list of attendees, in this order.
    cachedAnswers: async () => {
      const invitation = (await storage.getEmail(message.id))?.calendarInvitation as CalendarInvitation
      const own = invitation.attendees.find(({ email }) => email === accountEmail)
      return [invitation.userResponseStatus, invitation.occurrenceResponseStatus, own?.status]
    },
    // Empties the list while reading it, so each call returns only what was pushed since the last
    // one. Account updates are left out, as they do not come from the invitation.
    takePushes: () => reading.pushes.splice(0).filter(({ name }) => name !== 'onAccountsUpdated'),
  }
}

test('an answer is shown in the cached message at once, for the series or for one of its dates', async () => {
  const { accountId, accountEmail, message, respond, cachedAnswers, takePushes } = await openInvitation()
  takePushes()
  expect(await respond({ response: 'DECLINED', scope: 'single' })).toMatchObject({
    data: { appliedScope: 'single', providerUpdated: true },
  })
  // An answer for one date leaves the series and the attendee entry as they were.
  expect(await cachedAnswers()).toEqual([null, 'DECLINED', 'NEEDS-ACTION'])
  expect(takePushes()).toEqual([
    { name: 'onEmailDetailUpdated', payload: { emailId: message.id, accountId } },
    {
      name: 'onEventsChanged',
      payload: { action: 'rsvp', platform: 'google', accountEmail, icalUid: message.invitation?.uid },
    },
  ])
  await respond({ scope: 'all' })
  // An answer for the series also clears the earlier DECLINED of the single date; otherwise the
  // two would contradict each other.
  expect(await cachedAnswers()).toEqual(['ACCEPTED', null, 'ACCEPTED'])
})

test('a refresh that was requested before the answer does not undo it', async () => {
  const { backend, mail, message, openEmail, refresh, respond, cachedAnswers } = await openInvitation()
  // This record is built before the answer is given, so it still shows the invitation as
  // unanswered. Delivering it late imitates a slow refresh.
  const record = emailRecord(message, mail.of('gmail'), true)
  const before = ok({ email: record, is_thread: false, thread_messages: [record] })
  const held = Promise.withResolvers<void>()
  backend.faults.plan(OPEN, { heldUntil: held.promise, answer: before })
  await openEmail(message)
  const refreshed = refresh()
  // The answer may be sent only after the second open request has arrived. Sent earlier, it might
  // precede the refresh, and the test would not cover the race.
  await backend.requests.waitFor(OPEN, 2)
  await respond({ scope: 'all' })
  held.resolve()
  await refreshed
  expect(await cachedAnswers()).toEqual(['ACCEPTED', null, 'ACCEPTED'])
})

test('recording an answer moves no mail and changes no flag', async () => {
  const { accountId, backend, message, storage, respond, cachedAnswers } = await openInvitation()
  // The folder is set in the cache alone, so a step that took the folders from the server again
  // would show up as a difference.
  await storage.setEmailFolders(message.id, accountId, ['IMPORTANT'])
  const held = Promise.withResolvers<void>()
  backend.faults.plan(RESPOND, { heldUntil: held.promise })
  const answer = respond({})
  // The flags change while the answer is still held, so writing back a copy of the message read
  // before that moment would undo them.
  await storage.patchEmailMeta(message.id, { isStarred: true, unread: false })
  held.resolve()
  await answer
  expect(await cachedAnswers()).toContain('ACCEPTED')
  expect(await storage.getFoldersForEmail(message.id)).toEqual(['IMPORTANT'])
  expect(await storage.getEmail(message.id)).toMatchObject({ isStarred: true, unread: false })
})

test('a refused answer changes nothing, and one that did not reach the calendar announces no event', async () => {
  const { backend, target, respond, cachedAnswers, takePushes } = await openInvitation()
  const before = await cachedAnswers()
  takePushes()
  backend.faults.plan(RESPOND, { answer: json({}, 500) })
  expect(await respond({})).toMatchObject({ success: false, error: { code: 'HTTP_500' } })
  // After status 500 the cached answers are the same as before and no window is told anything.
  expect([await cachedAnswers(), takePushes()]).toEqual([before, []])

  // The server has taken the answer but did not pass it on to the calendar. The message changes,
  // and onEventsChanged is not pushed.
  backend.faults.plan(RESPOND, { answer: ok({ provider_updated: false }) })
  await respond({ response: 'TENTATIVE' })
  expect(await cachedAnswers()).toEqual(['TENTATIVE', null, 'TENTATIVE'])
  backend.faults.plan(RESPOND, { answer: ok({}) })
  // A message that is missing from the cache can still be answered, since the server does the
  // work.
  expect(await respond({ emailId: 'not-cached' })).toMatchObject({ success: true })
  // The first name comes from the TENTATIVE answer, the other two from the answer to the message
  // that is not cached.
  expect(takePushes().map(({ name }) => name)).toEqual([
    'onEmailDetailUpdated',
    'onEmailDetailUpdated',
    'onEventsChanged',
  ])
  // An unknown word, an empty id and a missing account are each refused with the same message.
  for (const wrong of [{ response: 'MAYBE' as never }, { emailId: '' }, { accountId: undefined as never }])
    expect(await respond({ ...target, ...wrong })).toEqual({
      success: false,
      error: { message: 'invalid_args' },
    })
})

test('the main window reports a refused answer if the other window was closed', async () => {
  const { backend, window, message, respond, takePushes } = await openInvitation()
  takePushes()
  const held = Promise.withResolvers<void>()
  backend.faults.plan(RESPOND, { heldUntil: held.promise, answer: json({}, 500) })
  const answer = respond({})
  // The window must be closed while the reply is held. Only then is the failure pushed as
  // onLateFailure, with the subject to tell the user which message is meant.
  await window.close()
  held.resolve()
  await answer
  const { subject } = message
  expect(takePushes()).toEqual([
    { name: 'onLateFailure', payload: { logKey: 'mail.invite.responseFailed', subject } },
  ])
})

test('an import updates the calendar, and a refused one does not', async () => {
  const { accountEmail, backend, message, importInvite, takePushes } = await openInvitation()
  takePushes()
  // An event that is on the calendar already is a success without an import, so no change is
  // announced.
  expect(await importInvite()).toEqual({
    success: true,
    data: { imported: false, reason: 'already_on_calendar' },
  })
  expect(takePushes()).toEqual([])
  const target = { platform: 'caldav', account_email: 'other@example.com', calendar_id: 'home' }
  // With a target, the pushed event names the calendar that the server chose. With null, it falls
  // back to the account of the mailbox, and its platform is "google".
  for (const import_target of [target, null]) {
    backend.faults.plan(IMPORT, { answer: ok({ event_id: 'e', import_target }) })
    expect(await importInvite()).toMatchObject({ data: { imported: true } })
  }
  const icalUid = message.invitation?.uid
  expect(takePushes().map(({ payload }) => payload)).toEqual([
    { action: 'import', platform: 'caldav', calendarId: 'home', accountEmail: 'other@example.com', icalUid },
    { action: 'import', platform: 'google', accountEmail, icalUid },
  ])
})

test("a developer's own invitation is answered only on the device, and one that the server knows never is", async () => {
  const { backend, mailbox, cache, storage, respond } = await openInvitation()
  // The switch alone does not keep answers on the device: the delivered message is still answered
  // through the server, which makes one request.
  Object.assign(mailbox, { fakesInvitationAnswers: true })
  await respond({})
  expect(backend.requests.to(RESPOND)).toHaveLength(1)
  const emailId = randomUUID()
  // This invitation is put into the cache only, and the server has never delivered it.
  await cache({ id: emailId, threadId: emailId }, { calendarInvitation: { uid: 'u', attendees: [] } })
  expect(await respond({ emailId, scope: 'all' })).toMatchObject({ data: { appliedScope: 'all' } })
  expect((await storage.getEmail(emailId))?.calendarInvitation).toMatchObject({
    userResponseStatus: 'ACCEPTED',
  })
  // The count is still one, so the second answer was recorded without a request.
  expect(backend.requests.to(RESPOND)).toHaveLength(1)
})
