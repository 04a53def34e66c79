/*
 * Checks which errors count as an expired cursor and what the recovery from one leaves behind. The
 * tests open a live inbox, make the change feed refuse its cursor, and follow the next updates
 * through their results, the cursors in the progress and the requests for a reconcile. Gmail and
 * Outlook recover as whole accounts, IMAP folder by folder, and a resync storm puts the recovery
 * off.
 */
import { expect, test } from 'vitest'
import { json, refusal } from '#local-backend/answers.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { openLiveInbox, withRetryAfter } from '#tests/support/mailbox/open-live-inbox.ts'
import { LIST_ROUTE } from '#tests/support/mailbox/open-sync.ts'
import { _isHistoryExpiredError } from './expired-cursor.ts'
import { _isFolderLive } from './sync-accounts.ts'

/**
 * A held-back update is `ok`, so it does not look like a failure although nothing was pulled.
 */
const HELD_BACK = { ok: true, kind: 'throttled', throttleKind: 'backoff' }

// The refused grant is no expiry despite its 410, because the code is checked before the status. A
// 404 counts as a numeric status, not as part of a text or code, and the word "expired" alone is
// not enough.
test.each([
  [{ message: 'Gone', code: 'history_expired' }, true],
  [{ message: 'Gone', httpStatus: 410 }, true],
  [{ message: 'History ID expired, full sync required' }, true],
  [{ message: 'Invalid historyId' }, true],
  [{ message: 'Gone', code: 'needs_reauth', httpStatus: 410 }, false],
  [{ message: 'listEmails: HTTP 404', code: 'http_404' }, false],
  [{ message: 'Account cache lease expired' }, false],
])('%j is an expired history: %s', (fields, expected) => {
  expect(_isHistoryExpiredError(new MailApiError(fields))).toBe(expected)
})

test('a 410 recovers a Gmail account at once, also when it names a delay', async () => {
  const inbox = await openLiveInbox('gmail')
  const { sync, accountId, storage } = inbox
  // Makes a second folder live, to show below that the recovery drops its cursor too but
  // bootstraps only the inbox.
  await inbox.update({}, 'SENT')
  const requested = inbox.record('reconcileRequested')
  const [missed = ''] = inbox.deliver(1)
  // The delay has no effect here, because the answer does not speak of a resync storm.
  inbox.answerChanges(withRetryAfter(json({}, 410), 120))

  expect(await inbox.update()).toMatchObject({ ok: true, kind: 'initial' })
  expect(await storage.getEmail(missed)).toBeTruthy()
  expect((await inbox.readSavedProgress())?.historyId).toBe(String(inbox.mail.position))
  expect(await _isFolderLive(sync, accountId, 'INBOX')).toBe(true)
  expect(await _isFolderLive(sync, accountId, 'SENT')).toBe(false)
  expect(requested).toEqual([{ accountId, reason: 'history_expired' }])
})

test('after a recovery whose first page failed, the next update bootstraps', async () => {
  const inbox = await openLiveInbox('gmail')
  const requested = inbox.record('reconcileRequested')
  inbox.mail.expireCursors()
  // The feed refuses the cursor first, then the list refuses the bootstrap that follows. The
  // cursor is dropped before that bootstrap, so it stays null.
  inbox.backend.faults.plan(LIST_ROUTE, { answer: refusal(400, 'refused') })

  expect(await inbox.update()).toEqual({ ok: false, reason: 'refused' })
  expect((await inbox.readSavedProgress())?.historyId).toBeNull()
  expect(requested).toEqual([])
  expect(await inbox.update()).toMatchObject({ kind: 'initial' })
})

test('an IMAP folder recovers alone', async () => {
  const inbox = await openLiveInbox('imap')
  const { sync, accountId, inboxId, progress } = inbox
  const archiveId = inbox.mailbox.folderId('archive')
  await inbox.update({}, archiveId)
  // A copy, because the recovery changes the cursors of `progress` in place.
  const before = { ...progress.imapFolderCursors }
  const requested = inbox.record('reconcileRequested')
  inbox.mail.expireCursors()

  expect(await inbox.update()).toMatchObject({ kind: 'initial' })
  // The new cursor must be neither the old one nor missing.
  expect([before[inboxId], undefined]).not.toContain(progress.imapFolderCursors?.[inboxId])
  expect(progress.imapFolderCursors?.[archiveId]).toBe(before[archiveId])
  expect(await _isFolderLive(sync, accountId, archiveId)).toBe(true)
  expect(requested).toEqual([])
})

test.each([
  ['gmail', 1],
  ['outlook', 1],
  ['gmail', -3_600_000],
] as const)(
  '%s: a resync storm holds unforced pulls back until its delay is over or the clock is set back (%i ms)',
  async (provider, movedByMs) => {
    const { update, clock, progress, answerChanges, changeRequests } = await openLiveInbox(provider)
    const cursor = progress.historyId
    answerChanges(withRetryAfter(json({ resync_storm: true }, 410), 120))

    expect(await update()).toEqual(HELD_BACK)
    // One millisecond of the 120 seconds is left, so the next update is still held back.
    clock.advance(119_999)
    expect(await update()).toEqual(HELD_BACK)
    expect(await update({ force: true })).toMatchObject({ kind: 'refresh' })
    // Only the first update has reached the feed: the second was held back, and the forced one
    // refreshed the top.
    expect(changeRequests()).toHaveLength(1)
    expect(progress.historyId).toBe(cursor)
    // Either the full 120,000 ms are over, or the storm now seems to begin in the future. Both end
    // the pause, and the kept cursor allows an incremental update instead of a bootstrap.
    clock.advance(movedByMs)
    expect(await update()).toMatchObject({ kind: 'incremental' })
  },
)

test.each(['gmail', 'outlook'] as const)(
  '%s: a refused grant that comes as a 410 drops no cursor',
  async provider => {
    const { update, sync, accountId, inboxId, progress, answerChanges } = await openLiveInbox(provider)
    const cursor = progress.historyId
    // The code tells of a refused grant, which a new cursor would not help, so it outweighs the
    // 410.
    answerChanges(json({ error_code: 'account_not_found' }, 410))

    expect(await update()).toMatchObject({ ok: false })
    expect(progress.historyId).toBe(cursor)
    expect(await _isFolderLive(sync, accountId, inboxId)).toBe(true)
  },
)
