/*
 * Runs changes through the queue against test mail servers, and checks the verdicts on failures
 * directly. The first two tests open a server and a queue, run changes, wait until they are
 * confirmed and then look at what the server holds, once for an Outlook mailbox and once for an
 * IMAP account whose login fails for a while. The rest call the classifying functions with made-up
 * errors and need no server. Failed logins are counted in state that outlives a test, so a test
 * that registers some has to clear them again.
 */
import { expect, onTestFinished, test } from 'vitest'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { clearAuthFailures, registerAuthFailure } from '#main/mail-api/direct/auth-failure-gate.ts'
import { messageRef } from '#main/mail-api/direct/message-ref.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { composeData } from '#tests/support/compose-data.ts'
import { openDirectMail } from '#tests/support/mail-servers/open-direct-mail.ts'
import { plainMessage } from '#tests/support/mail-servers/open-imap.ts'
import { changeIn, sendFrom } from '#tests/support/mailbox/mailbox-changes.ts'
import { openMailApi } from '#tests/support/open-mail-api.ts'
import { fakeOpsCache } from '#tests/support/queue/fake-ops-cache.ts'
import { change } from '#tests/support/queue/open-op-queue.ts'
import { OPS_USER, openOps } from '#tests/support/queue/open-ops.ts'
import { waitFor } from '#tests/support/wait-for.ts'
import { RateLimitGate } from '../../sync/rate-limit-gate.ts'
import { classifyError, classifySendError, mapReasonToErrorClass } from './classify-error.ts'
import { noteAccountRetryPressure } from './dispatch-context.ts'
import type { FailedResult } from './dispatch-result.ts'

test('every kind of change has its effect on the server', async () => {
  const { api, mail } = await openMailApi()
  const box = mail.of('outlook')
  const { accountId } = box
  // The cache answers with the real folder ids of the mailbox, so that a folder looked up for a
  // phishing report can be compared with where the message went.
  const { cache, held, everHeld } = fakeOpsCache({ resolveWellKnownFolderId: (_, key) => box.folderId(key) })
  const { run, untilCount, storage, ops } = await openOps({ api, cache })
  const [inbox, archive, spam, trash] = (['inbox', 'archive', 'spam', 'trash'] as const).map(key =>
    box.folderId(key),
  )
  const messageIn = (folderId = '') => ({ emailId: box.deliver({ folderIds: [folderId], unread: true }).id })
  // Returns the two last arguments of changeIn, to be spread into the call. The target folder is
  // given for all three thread changes, though only the move reads it; archive and trash have to
  // end in their own folders despite it.
  const ofThread = () => {
    const { id, threadId } = box.deliver()
    return [
      { threadId, targetFolderId: spam ?? '' },
      { emailId: id, sourceFolder: inbox },
    ] as const
  }
  const draft = composeData({ accountId, accountEmail: box.owner.address, subject: 'Unfinished' })
  // Saved directly through the API, so the draft that the queue is to delete exists on the server
  // before the run starts.
  const oldDraft = await api.upsertDraft({ ...draft, subject: 'Dropped' })
  // The click is as good as now, so this covers the branch of markFolderRead that leaves the click
  // time out of the call.
  const readAll = { folderId: archive ?? '', watermarkDateTs: Date.now(), clickedAt: Date.now() }
  // Pairs of a change and the state its message must have afterwards. Null means that the message
  // must be gone from the server.
  const cases = [
    [changeIn(box, 'mark-read', { isRead: true }, messageIn(inbox)), { unread: false }],
    [changeIn(box, 'mark-read', { isRead: false }), { unread: true }],
    [changeIn(box, 'star', { isStarred: true }), { starred: true }],
    [changeIn(box, 'archive', {}), { folderIds: [archive] }],
    [changeIn(box, 'delete-soft', { folderWellKnownName: 'inbox' }), { folderIds: [trash] }],
    [changeIn(box, 'delete-permanent', { folderWellKnownName: 'deleteditems' }, messageIn(trash)), null],
    [changeIn(box, 'move', { targetFolderId: spam ?? '' }), { folderIds: [spam] }],
    [changeIn(box, 'move', { targetFolderId: trash ?? '' }), { folderIds: [trash] }],
    [changeIn(box, 'mark-spam', {}), { folderIds: [spam] }],
    [changeIn(box, 'not-spam', {}, messageIn(spam)), { folderIds: [inbox] }],
    [changeIn(box, 'thread-move', ...ofThread()), { folderIds: [spam] }],
    [changeIn(box, 'thread-archive', ...ofThread()), { folderIds: [archive] }],
    [changeIn(box, 'thread-trash', ...ofThread()), { folderIds: [trash] }],
    [changeIn(box, 'mark-folder-read', readAll, messageIn(archive)), { unread: false }],
    [changeIn(box, 'delete-server-draft', oldDraft, { emailId: oldDraft.emailId }), null],
  ] as const
  // These two and the send stay out of the table: the report is checked against its stored
  // payload, and the others create a message whose id is not known beforehand.
  const phishing = changeIn(box, 'report-phishing', {})
  const save = changeIn(box, 'draft-upsert', { composeData: draft })
  // The report goes first, so its id is the first one returned.
  const [reportId = ''] = await run(phishing, save, sendFrom(box), ...cases.map(([input]) => input))
  // 15 cases and the three extra changes make 18.
  await untilCount('confirmed', cases.length + 3)

  // A message that is not found becomes null, to match the null in the table. The comparison is
  // partial, so a case names just the fields its change is about.
  expect(cases.map(([{ emailId }]) => box.find(emailId) ?? null)).toMatchObject(
    cases.map(([, after]) => after),
  )
  // The sent message and the new draft are found by their subjects. The deleted draft had the
  // subject "Dropped" and would not be counted.
  expect(box.messages.filter(({ subject }) => ['Plans', 'Unfinished'].includes(subject))).toHaveLength(2)
  const report = JSON.parse((await storage.getById(reportId))?.payloadJson ?? '')
  // The folder written into the stored payload has to be the one in which the message really lies.
  expect([report.destinationFolderId]).toEqual(box.find(phishing.emailId)?.folderIds)
  await ops.stop()
  // holdCommit passes over kinds outside UNREAD_DEBT_OP_TYPES, so 13 of the 18 changes were held.
  // None may still be held at the end, or its folder counts would stay frozen.
  expect([everHeld.length, held.size]).toEqual([13, 0])
})

test('changes of an IMAP account wait out a wrong password, and then reach its server', async () => {
  const { api, accountId, rotateLogin, connectOtherClient } = await openDirectMail()
  const other = await connectOtherClient()
  const deliver = async (subject: string) => {
    // The append may return no details, hence the fallback to an empty object. The uid and its
    // validity together make the reference by which the change names the message.
    const { uid = 0, uidValidity } = (await other.append('INBOX', plainMessage(subject))) || {}
    return { accountId, emailId: messageRef(accountId, 'INBOX', Number(uidValidity), uid) }
  }
  const member = await deliver('thread')
  // The fake cache knows one conversation with one member, whatever it is asked. The thread change
  // below has no emailId and depends on this list to find its message.
  const listMembers = async () => [member.emailId]
  const { cache } = fakeOpsCache({
    listThreadActionMemberIds: listMembers,
    listThreadMembersInFolder: listMembers,
  })
  const { ops, run, heard, untilCount, storage, storageCalls, database } = await openOps({ api, cache })
  // The login turns wrong before the first change is queued, so that one is refused and closes the
  // account for the others.
  rotateLogin('wrong')
  await run(change('archive', {}, await deliver('archive')))
  // The other changes must come after this pass has ended. Queued earlier, they could join it and
  // would not show that the account is paused.
  await waitFor('the end of the pass', () => storageCalls.includes('nextDeadlineAt'))
  // The wait of the refused change is over, so only the pause of the account holds it back.
  database.valuesOf(OPS_USER, 'UPDATE op_queue SET next_retry_at = NULL')
  // One change for each further route: a batch of one, a call for a single message, and a
  // conversation named by its members.
  await run(
    change('star', { isStarred: true }, await deliver('star')),
    change('mark-spam', {}, await deliver('spam')),
    change('thread-trash', { threadId: 't' }, { accountId, emailId: null, sourceFolder: 'INBOX' }),
  )
  // The lists are compared by length too, so four waiting changes may ask for a new login just
  // once.
  expect(heard.reauths).toMatchObject([{ accountId, blockReason: 'needs_reauth' }])

  rotateLogin()
  // The account and its count of failed logins are reset before the queue resumes, or the changes
  // would meet the old refusal again.
  await api.forgetNativeAccount(accountId)
  clearAuthFailures(accountId)
  // All four are still queued: a refused login uses up no change.
  expect(await storage.countByStatus()).toMatchObject({ queued: 4 })
  ops.resumeAfterReauth(accountId)
  await untilCount('confirmed', 4)
  const contents = async (folder: string) => {
    await other.mailboxOpen(folder)
    const messages = await other.fetchAll('1:*', { envelope: true, flags: true })
    // A flagged message gets an asterisk after its subject, so that one list of strings shows both
    // place and flag.
    return messages.map(({ envelope, flags }) => `${envelope?.subject}${flags?.has('\\Flagged') ? '*' : ''}`)
  }
  // The starred message is the one that stays in the inbox, since a star does not move anything.
  const expected = { Archive: ['archive'], Junk: ['spam'], Trash: ['thread'], INBOX: ['star*'] }
  for (const [folder, subjects] of Object.entries(expected)) expect(await contents(folder)).toEqual(subjects)
  // Waiting for the login must not have been reported to the user as a failure of any change.
  expect(heard.failures).toEqual([])
})

/**
 * Shortens a result to one word for the table. A network retry that may have been sent becomes
 * "network?", a rejection becomes its class, and "auth" and "gone" stay as they are.
 */
const verdictOf = (result: FailedResult): string => {
  if (result.kind === 'retry') return result.maybeSent ? `${result.reason}?` : result.reason
  return result.kind === 'reject' ? result.errorClass : result.kind
}
const lost = (message: string) => new VURaziError('NetworkError', message, { code: 'ENETWORK' })
/**
 * Without a status classifyTransportError assumes 500, which is why status() is expected to give
 * "http5xx".
 */
const status = (code?: number) => new VURaziError('HttpStatusError', 'failed', { code: 'HTTP', status: code })
const refused = (fields: Partial<MailApiError>) => new MailApiError({ message: 'failed', ...fields })
const SERVER_ERROR = { code: 'http_5xx', httpStatus: 503 }
/**
 * Differs from SERVER_ERROR by its errorCode alone, and that is enough to turn the reason from
 * "http5xx" into "provider".
 */
const OUTAGE = { ...SERVER_ERROR, errorCode: 'provider_outage' }

// A question mark in an expected result says that the request may have reached the server.
test.each<[Error, change: string, send?: string, imapSend?: string]>([
  [new VURaziError('NetworkOffline', 'offline', { code: 'EOFFLINE' }), 'network'],
  [new VURaziError('ConnectionTimeout', 'late', { code: 'ETIMEDOUT' }), 'network?'],
  [lost('connect ECONNREFUSED 127.0.0.1:1'), 'network'],
  [lost('UND_ERR_CONNECT_TIMEOUT Connect Timeout Error'), 'network'],
  [lost('CERT_HAS_EXPIRED certificate has expired'), 'network'],
  [lost('read ETIMEDOUT'), 'network?'],
  [new Error('who knows'), 'network?'],
  [status(), 'http5xx', 'reject'],
  [status(403), 'auth'],
  [status(410), 'gone'],
  [status(409), 'conflict'],
  [status(422), 'invalid'],
  [status(429), 'rate'],
  [refused(SERVER_ERROR), 'http5xx', 'reject'],
  [refused({ ...SERVER_ERROR, edgeNotDelivered: true }), 'http5xx'],
  [refused(OUTAGE), 'provider', 'reject'],
  [refused({ ...OUTAGE, retryWithSameKey: true }), 'provider'],
  [refused({ code: 'provider_unavailable' }), 'provider', 'reject', 'provider'],
  [refused({ code: 'provider_unavailable', cause: { code: 'ENOTFOUND' } }), 'provider', 'reject', 'network'],
  [refused({ code: 'send_outcome_unknown', retryable: false, cause: { code: 'ENETUNREACH' } }), 'reject'],
  [
    refused({ code: 'provider_rejected', cause: { cause: { code: 'ECONNECTION' } } }),
    'reject',
    'reject',
    'provider',
  ],
  [
    refused({ code: 'provider_rejected', cause: { code: 'ECONNECTION', responseCode: 421 } }),
    'reject',
    'reject',
    'http5xx',
  ],
  [
    refused({
      code: 'provider_rejected',
      cause: { code: 'EENVELOPE', responseCode: 450, response: '450 4.1.2 Domain not found' },
    }),
    'reject',
  ],
  [refused({ code: 'upload_interrupted' }), 'reject', 'http5xx'],
  [
    refused({ code: 'provider_rejected', cause: { code: 'ESOCKET', originalCode: 'CERT_HAS_EXPIRED' } }),
    'reject',
    'reject',
    'http5xx',
  ],
  [
    refused({ code: 'provider_rejected', cause: { code: 'ETLS', responseCode: 502 } }),
    'reject',
    'reject',
    'http5xx',
  ],
  [refused({ code: 'provider_unavailable', status: 1 }), 'provider', 'reject'],
  [refused({ code: 'closed' }), 'provider'],
  [refused({ code: 'mailbox_busy', retryable: false }), 'reject'],
  [refused({ code: 'needs_reauth', httpStatus: 401, retryable: false }), 'auth', 'auth', 'reject'],
  [refused({ code: 'account_removed', httpStatus: 403 }), 'reject'],
  [refused({ code: 'http_404' }), 'reject'],
])('failure %#: %s', (error, ofChange, ofSend = ofChange, ofImapSend = ofSend) => {
  // One error, three verdicts: for any change, for a send by Gmail and for a send by IMAP. A
  // column left out of the table repeats the one before it. For "provider_unavailable" caused by
  // ENOTFOUND, a change waits for the provider, a Gmail send is refused because the backend may
  // have sent it, and an IMAP send waits for the network.
  const results = [
    classifyError(error),
    classifySendError(error, 'gmail-a'),
    classifySendError(error, 'imap-a'),
  ]
  // The status decides the row with status 1: the same code without it lets an IMAP send wait, but
  // a status other than -1 marks a failure of the backend, so the send is refused.
  expect(results.map(verdictOf)).toEqual([ofChange, ofSend, ofImapSend])
})

test('a message waits for the new password once the old one has closed its account', () => {
  const accountId = 'imap-closed'
  const refusal = refused({ code: 'needs_reauth', httpStatus: 401, retryable: false })
  // One refused login does not block the account yet, so the send is given up instead of being
  // repeated without end.
  expect(classifySendError(refusal, accountId).kind).toBe('reject')
  // Three failures are enough to block the account. From then on the same error yields "auth", and
  // the message waits for the new password.
  for (let attempt = 1; attempt <= 3; attempt++) registerAuthFailure(accountId)
  // Registered as a hook, so the count is cleared even when the expectation below fails.
  onTestFinished(() => clearAuthFailures(accountId))
  expect(classifySendError(refusal, accountId).kind).toBe('auth')
})

test('an IMAP server that a change has not reached leaves the background sync to find out itself', () => {
  const rateLimitGate = new RateLimitGate()
  // Both accounts get the same result, so the difference can come only from the kind of account.
  for (const accountId of ['gmail-a', 'imap-a'])
    noteAccountRetryPressure({ rateLimitGate }, accountId, { kind: 'retry', reason: 'provider' })
  expect(rateLimitGate.throttledAccountIds()).toEqual(['gmail-a'])
})

test('of two classes in a reason, the earlier one wins', () => {
  // Most of these contain words of two classes. "Author Not Found" holds "not found" and, inside
  // "author", also "auth", and "gone" stands earlier in the list. "invalid_auth" is "auth" and
  // "invalid precondition" is "conflict", because "invalid" comes after both. The capitals show
  // that case does not matter.
  const reasons = [
    'Author Not Found',
    'invalid_auth',
    'invalid precondition',
    'rate rejected',
    'throttled',
    '',
  ]
  expect(reasons.map(mapReasonToErrorClass)).toEqual([
    'gone',
    'auth',
    'conflict',
    'invalid',
    'rate',
    'reject',
  ])
})
