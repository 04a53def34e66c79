// Fetches the bodies of mail whose headers a change feed has just brought, which is "Layer 2" of the sync. What is
// missed here is left to the body prefetch or to the reader.

import { isAuthBlockErrorCode } from '#main/mail-api/direct/auth-failure-gate.ts'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { messageOf, recordOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { _sweepSendConfirms } from './hard-delete.ts'
import { resolveInboxId } from './outlook/folder-keys.ts'
import { noteProviderBackoff } from './run-failures.ts'
import { _getAccountEmail, _isImapAccount, findProgress } from './sync-accounts.ts'
import { _emit, _log } from './sync-events.ts'
import type { AccountLease, SyncContext } from './sync-types.ts'
import { _isStorageValid } from './write-guards.ts'

const TRANSIENT_FAILURE = /timeout|etimedout|429|502|503|504/i

type Mailbox = Readonly<{ accountId: string; accountEmail: string }>

/** Returns the ids of the messages that were read. Never throws, so callers need not wait for it. */
export const _fetchAndUpdateBodies = async (
  sync: SyncContext,
  accountId: string,
  emailIds: readonly string[],
): Promise<readonly string[]> => {
  const lease = sync.cache.captureAccountLease(accountId)
  if (emailIds.length === 0) return []
  if (sync.rateLimitGate?.isThrottled(accountId)) {
    _log(sync, 'debug', 'Layer 2 skipped (throttled)', { accountId, count: emailIds.length })
    return []
  }
  try {
    const isImap = _isImapAccount(accountId, findProgress(sync, accountId))
    const wanted = isImap ? emailIds.slice(0, sync.config.maxFullBodyBatchSize) : emailIds
    // The time of the request, because what the server answers is older than a draft that is saved from now on.
    const cachedAt = new Date(sync.now()).toISOString()
    const emails = (await _fetchFullEmails(sync, accountId, wanted)).map(email => ({ ...email, cachedAt }))
    if (emails.length === 0) return []
    const readIds = emails.map(({ id }) => id)
    if (lease() && _isStorageValid(sync)) await storeBodies(sync, accountId, emails, lease)
    const hasInvitation = emails.some(({ calendarInvitation }) => calendarInvitation)
    if (lease()) _emit(sync, 'bodiesLoaded', { accountId, emailIds: readIds, hasInvitation })
    return readIds
  } catch (error) {
    _log(sync, 'warn', `Layer 2: Background body fetch failed: ${messageOf(error)}`)
    return []
  }
}

/** Reads whole messages. Never throws: those that could not be read are missing. */
export const _fetchFullEmails = async (
  sync: SyncContext,
  accountId: string,
  askedIds: readonly string[],
): Promise<readonly EmailRow[]> => {
  const lease = sync.cache.captureAccountLease(accountId)
  const emailIds = askedIds.filter(emailId => !isClientTempEmailId(emailId))
  const accountEmail = _getAccountEmail(sync, accountId)
  if (emailIds.length === 0 || !accountEmail) return []
  const { maxFullBodyBatchSize, maxIndividualReadFallback } = sync.config
  const batch = { accountId, count: emailIds.length }
  if (emailIds.length > maxFullBodyBatchSize) {
    _log(sync, 'warn', 'Skipping oversized full-body batch', { ...batch, max: maxFullBodyBatchSize })
    return []
  }

  const isImap = _isImapAccount(accountId, findProgress(sync, accountId))
  try {
    return await sync.emailApi.readEmailBatch({ emailIds, accountEmail, accountId, nativeOnly: isImap })
  } catch (error) {
    _log(sync, 'error', `Batch read failed, evaluating individual fallback: ${messageOf(error)}`)
    if (!lease()) return []
    const isPaused = noteProviderBackoff(sync, accountId, error)
    if (isImap) return []

    const skip = (reason: string) => {
      _log(sync, 'warn', 'Skipping individual read fallback', { ...batch, reason })
      return []
    }
    if (isAuthBlockErrorCode(recordOf(error).code)) return skip('account_auth_blocked')
    if (isPaused || TRANSIENT_FAILURE.test(messageOf(error))) return skip('transient_batch_failure')
    if (emailIds.length > maxIndividualReadFallback) return skip('too_many_ids')
    return readOneByOne(sync, { accountId, accountEmail }, emailIds, lease)
  }
}

const readOneByOne = async (
  sync: SyncContext,
  mailbox: Mailbox,
  emailIds: readonly string[],
  lease: AccountLease,
): Promise<readonly EmailRow[]> => {
  const { accountId } = mailbox
  const emails: EmailRow[] = []
  for (const emailId of emailIds) {
    try {
      emails.push(await sync.emailApi.readEmail({ ...mailbox, emailId }))
    } catch (error) {
      _log(sync, 'warn', 'Individual read failed', { emailId, reason: error })
      if (!lease() || noteProviderBackoff(sync, accountId, error)) break
      if (!isAuthBlockErrorCode(recordOf(error).code)) continue
      _log(sync, 'warn', 'Aborting individual read fallback', { accountId, reason: 'account_auth_blocked' })
      break
    }
  }
  return emails
}

const storeBodies = async (
  sync: SyncContext,
  accountId: string,
  emails: readonly EmailRow[],
  lease: AccountLease,
): Promise<void> => {
  // The next cycle may have deleted, moved, read or starred a message while its body was on the way. An update skips
  // what is no longer stored and leaves the folders; the flags are the change feed's to tell.
  for (const { unread: _unread, isStarred: _isStarred, ...email } of emails) {
    if (!lease()) return
    await sync.storage.updateEmail(email.id, email)
  }
  await _sweepSendConfirms(sync)
  if (lease() && emails.some(({ folderId }) => folderId)) await reassertSortFloors(sync, accountId)
}

const reassertSortFloors = async (sync: SyncContext, accountId: string): Promise<void> => {
  const where = `after body backfill account_id:${accountId}`
  try {
    const threads = await sync.storage.reapplyResurfaceSortFloors(accountId, resolveInboxId(sync, accountId))
    if (threads.length > 0)
      _log(sync, 'info', `resurface sort floor reasserted ${where}`, { threads: threads.length })
  } catch (error) {
    _log(sync, 'warn', `resurface sort floor reassert failed ${where}`, { reason: error })
  }
}
