// Corrects the snoozes that this device remembers, where the change feed cannot. The server may have dropped one while
// its conversation is still hidden here, and the feeds of IMAP accounts know of no snooze at all. So the server is
// asked about each by name. Meanwhile a change page can move a record on, so every write names the record that it
// replaces.

import { isRecent } from '#main/foundation/clock.ts'
import { isTransientError } from '#main/foundation/http/errors.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { ReconciledSnoozes } from '#main/mail-api/snooze/snooze.ts'
import { SNOOZE_CHANGE_RESURFACED, type SnoozeChange } from '#main/mail-api/snooze/snooze-changes.ts'
import type { SnoozeReconcileRecord } from '#main/mail-api/snooze/snooze-records.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isFromSelf } from '#shared/mail/addresses.ts'
import { SNOOZE_RECONCILE_MAX_THREAD_IDS } from '#shared/mail/limits.ts'
import { mayHaveSnoozes } from '#shared/mail/snooze.ts'
import type { SnoozeAccount } from '#shared/types/snooze.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'
import { computeEmailFolders } from '../../sync/cache/email-folders.ts'
import { _applySnoozeEvents } from '../../sync/snooze-events.ts'
import { _emit } from '../../sync/sync-events.ts'
import { assertLease } from '../../sync/write-guards.ts'
import {
  getAccountEmail,
  getAccountPlatform,
  getAccountSelfEmails,
  requireAccountEmail,
} from '../accounts/lookups.ts'
import { _resolveInboxFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease, type MailboxLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _classifySnoozeReconcileFailure, hasFolderHint } from '../read-rules.ts'
import { _notifySnoozeListChanged } from '../window-events.ts'
import { unsnoozeThread } from './snooze.ts'

type Trigger = 'folder_open' | 'startup' | 'overdue'

type Target = Awaited<ReturnType<SqliteStorageProxy['listSnoozeReconcileTargets']>>[number]

type Repair = SnoozeAccount &
  Readonly<{ mailbox: MailboxContext; storage: SqliteStorageProxy; isCurrent: MailboxLease }>

/** What a repair has changed: conversations that are in the Inbox again, and badges that are gone. */
type Changed = {
  released: number
  consumed: number
  /** Conversations that are due, and whose return nothing else reports. */
  readonly dueIds: string[]
}

type FailureReason = 'unavailable' | 'not_logged_in' | 'network' | 'other' | 'identity_mismatch'

const OVERDUE_REPAIR_INTERVAL_MS = 60_000
const RETRY_MS = 60_000
const IMAP_REPAIR_INTERVAL_MS = 30 * 60_000

/**
 * Compares the snoozes of an account. Returns false when another attempt may tell more. Does nothing while another
 * comparison of the account runs. Never fails.
 */
export const _reconcileSnoozeProjection = async (
  mailbox: MailboxContext,
  account: SnoozeAccount,
  trigger: Trigger,
): Promise<boolean> => {
  const { log, snoozeReconcileInFlight: running } = mailbox
  const { accountId } = account
  if (running.has(accountId)) {
    log.info('snooze reconcile skipped reason:in_flight', { accountId, trigger })
    return false
  }
  running.add(accountId)
  try {
    return await _reconcileSnoozeProjectionLocked(mailbox, account, trigger)
  } finally {
    running.delete(accountId)
  }
}

/**
 * Compares the snoozes after the account's first sync since the mailbox was opened, or the account added. Nothing else
 * tells an IMAP account what another device has brought back, so it is compared again every half hour. Never fails.
 */
export const repairSnoozesPeriodically = async (
  mailbox: MailboxContext,
  accountId: string,
): Promise<void> => {
  const { nextSnoozeRepairAt: nextAt, elapsedMs, log } = mailbox
  if (elapsedMs() < (nextAt.get(accountId) ?? 0)) return
  nextAt.set(accountId, Infinity)
  const platform = getAccountPlatform(mailbox, accountId)
  if (!platform) {
    log.warn('startup snooze reconcile skipped reason:no_platform', { accountId })
    return
  }
  const isAnswered = await _reconcileSnoozeProjection(mailbox, { accountId, platform }, 'startup').catch(
    error => {
      log.warn('startup snooze reconcile failed', { accountId, reason: error })
      return false
    },
  )
  if (!nextAt.has(accountId)) return
  if (!isAnswered) nextAt.set(accountId, elapsedMs() + RETRY_MS)
  else if (isImapAccountId(accountId)) nextAt.set(accountId, elapsedMs() + IMAP_REPAIR_INTERVAL_MS)
}

/** Lists the snoozed conversations to which somebody else has written since. */
const listAnswered = async (
  mailbox: MailboxContext,
  storage: SqliteStorageProxy,
  accountId: string,
): Promise<ReadonlySet<string>> => {
  const answers = await storage.listAnsweredSnoozes(accountId, _resolveInboxFolderId(mailbox, accountId))
  const ownAddresses = getAccountSelfEmails(mailbox, accountId)
  return new Set(
    answers.filter(({ from }) => !isFromSelf(from, ownAddresses)).map(({ threadId }) => threadId),
  )
}

const isOverdue = ({ state, snoozedUntil }: Target, nowMs: number): boolean =>
  state === 'snoozed' && Date.parse(snoozedUntil ?? '') <= nowMs

/**
 * Compares the snoozes when one is overdue. Only the server's answer tells an IMAP account that a snoozed conversation
 * is due. The feed tells it to other accounts, but not about a return that was seen on another device while this one
 * slept for long. An answer that only a comparison has found makes its conversation overdue as well. Never fails.
 */
export const repairOverdueSnoozes = async (mailbox: MailboxContext, accountId: string): Promise<void> => {
  const { storage, now, log, overdueSnoozesAskedAt: askedAt } = mailbox
  const platform = getAccountPlatform(mailbox, accountId)
  const hasJustAsked = isRecent(askedAt.get(accountId) ?? 0, now(), OVERDUE_REPAIR_INTERVAL_MS)
  if (!storage || !platform || hasJustAsked) return
  try {
    const targets = await storage.listSnoozeReconcileTargets(accountId)
    if (
      !targets.some(target => isOverdue(target, now())) &&
      (await listAnswered(mailbox, storage, accountId)).size === 0
    )
      return
    askedAt.set(accountId, now())
    await _reconcileSnoozeProjection(mailbox, { accountId, platform }, 'overdue')
  } catch (error) {
    log.warn('overdue snooze reconcile failed', { accountId, reason: error })
  }
}

const _reconcileSnoozeProjectionLocked = async (
  mailbox: MailboxContext,
  account: SnoozeAccount,
  trigger: Trigger,
): Promise<boolean> => {
  const { storage, log, now } = mailbox
  const { accountId, platform } = account
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  if (!storage || !(await mayHaveSnoozes())) return true
  const repair: Repair = { ...account, mailbox, storage, isCurrent }
  const targets = await listTargets(repair)
  if (targets.length === 0) return true

  const startedAt = now()
  const batches = Math.ceil(targets.length / SNOOZE_RECONCILE_MAX_THREAD_IDS)
  const asked = { platform, trigger, threads: targets.length, batches }
  trackEvent('mail_snooze_reconcile_started', asked)
  const changed: Changed = { released: 0, consumed: 0, dueIds: [] }
  const failures: FailureReason[] = []
  for (let start = 0; start < targets.length; start += SNOOZE_RECONCILE_MAX_THREAD_IDS) {
    const batch = targets.slice(start, start + SNOOZE_RECONCILE_MAX_THREAD_IDS)
    const answer = await askServer(repair, batch)
    if (typeof answer === 'string') failures.push(answer)
    else await settleBatch(repair, batch, answer, changed)
  }

  const { released, consumed, dueIds } = changed
  log.info('snooze reconcile', {
    accountId,
    asked: targets.length,
    released,
    consumed,
    failedBatches: failures.length,
  })
  const outcome = { ...asked, released, consumed, duration_ms: now() - startedAt }
  const reason = failures.at(-1)
  if (reason)
    trackEvent('mail_snooze_reconcile_failed', { ...outcome, failed_batches: failures.length, reason })
  else trackEvent('mail_snooze_reconcile_succeeded', outcome)
  if (released + consumed > 0 && isCurrent()) _notifySnoozeListChanged(mailbox, accountId)
  if (dueIds.length > 0 && isCurrent() && mailbox.syncManager)
    _emit(mailbox.syncManager.context, 'snoozeResurfaced', { accountId, threadIds: dueIds })
  // An answer for another account will be the same the next time, so no retry is needed.
  return failures.every(each => each === 'identity_mismatch')
}

const listTargets = async ({
  mailbox,
  storage,
  accountId,
  isCurrent,
}: Repair): Promise<readonly Target[]> => {
  try {
    assertLease(isCurrent)
    return await storage.listSnoozeReconcileTargets(accountId)
  } catch (error) {
    mailbox.log.warn('snooze reconcile skipped', { accountId, reason: error })
    return []
  }
}

/**
 * Asks the server about some conversations, or returns why no answer counts. A conversation that the answer lacks is
 * not snoozed.
 */
const askServer = async (
  repair: Repair,
  batch: readonly Target[],
): Promise<ReconciledSnoozes | FailureReason> => {
  const { mailbox, accountId, platform } = repair
  const { api, log } = mailbox
  try {
    const threadIds = batch.map(({ threadId }) => threadId)
    const answer = await api.reconcileSnoozeThreads({ accountId, platform, threadIds })
    const address = getAccountEmail(mailbox, accountId)
    const isSameAddress = answer.accountEmail && address ? isSameWord(answer.accountEmail, address) : null
    if (isSameWord(answer.platform, platform) && isSameAddress !== false) return answer
    log.warn('snooze reconcile batch discarded reason:identity_mismatch', {
      accountId,
      askedPlatform: platform,
      answeredPlatform: answer.platform,
      emailMatch: isSameAddress ?? 'unstated',
    })
    return 'identity_mismatch'
  } catch (error) {
    log.warn('snooze reconcile batch failed', { accountId, ids: batch.length, reason: error })
    if (isTransientError(error)) await returnOverdue(repair, batch)
    return _classifySnoozeReconcileFailure(error)
  }
}

/**
 * Brings due conversations back without a network, at the time that the user has chosen. What the feed reports
 * afterwards counts again.
 */
const returnOverdue = async (
  { mailbox: { syncManager, now }, accountId, isCurrent }: Repair,
  batch: readonly Target[],
): Promise<void> => {
  const overdue = batch.filter(target => isOverdue(target, now()))
  if (!syncManager || overdue.length === 0 || !isCurrent()) return
  const returns = overdue.map(
    ({ threadId, snoozedUntil, snoozedAt, version }): SnoozeChange => ({
      type: SNOOZE_CHANGE_RESURFACED,
      threadId,
      snoozedUntil,
      snoozedAt,
      version,
      platform: null,
      accountEmail: null,
      effectiveSortAt: snoozedUntil,
      resurfacedAt: new Date(now()).toISOString(),
    }),
  )
  await _applySnoozeEvents(syncManager.context, accountId, returns)
}

const isSameWord = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase()

const settleBatch = async (
  repair: Repair,
  batch: readonly Target[],
  { threads }: ReconciledSnoozes,
  changed: Changed,
): Promise<void> => {
  const known = new Map(threads.map(record => [record.threadId, record]))
  for (const target of batch) {
    const record = known.get(target.threadId)
    try {
      assertLease(repair.isCurrent)
      if (record) await applyServerRecord(repair, target, record, changed)
      else if (target.state === 'snoozed') await releaseHide(repair, target, changed)
    } catch (error) {
      repair.mailbox.log.warn('snooze reconcile row failed', {
        accountId: repair.accountId,
        threadId: target.threadId,
        reason: error,
      })
    }
  }
}

/** Ends a snooze that the server no longer knows: no list here shows the conversation. */
const releaseHide = async (
  repair: Repair,
  { threadId, ...guard }: Target,
  changed: Changed,
): Promise<void> => {
  const { mailbox, storage, accountId } = repair
  if ((await storage.clearThreadSnooze(accountId, threadId, guard)) > 0) {
    await returnToInbox(repair, threadId, null)
    changed.released++
    // Returns in other accounts are reported by the change feed.
    const isDue = Date.parse(guard.snoozedUntil ?? '') <= mailbox.now()
    if (isDue && isImapAccountId(accountId)) changed.dueIds.push(threadId)
  } else {
    mailbox.log.info('snooze reconcile release skipped reason:row_moved', { accountId, threadId })
  }
}

/**
 * Takes over what only the server's record tells: that the return was seen on another device, or that the server has
 * not heard of an answer. Everything else comes with the change feed.
 */
const applyServerRecord = async (
  repair: Repair,
  { threadId, state }: Target,
  record: SnoozeReconcileRecord,
  changed: Changed,
): Promise<void> => {
  const { mailbox, storage, accountId } = repair
  const { snoozedUntil, snoozedAt, version, resurfacedAt } = record
  const update = { accountId, threadId, snoozedUntil, snoozedAt, version, resurfacedAt }
  if (!record.resurfaceAcknowledged) {
    if (state !== 'snoozed' || record.state !== 'snoozed') return
    const isAnswered = async () => (await listAnswered(mailbox, storage, accountId)).has(threadId)
    if (!(await isAnswered())) return
    assertLease(repair.isCurrent)
    // The user may have seen the answer on another device, and have put the conversation off again there.
    await storage.upsertThreadSnooze({ ...update, state, effectiveSortAt: null })
    if (!(await isAnswered())) return
    await unsnoozeThread(mailbox, { accountId, platform: repair.platform, threadId })
    changed.released++
    return
  }
  if (state === 'snoozed') {
    const sortMs = Date.parse(snoozedUntil ?? '') || mailbox.now()
    const effectiveSortAt = new Date(sortMs).toISOString()
    if (!(await storage.upsertThreadSnooze({ ...update, state: 'resurfaced', effectiveSortAt }))) {
      mailbox.log.info('snooze reconcile catch-up skipped reason:stale_cycle', {
        accountId,
        threadId,
        serverVersion: version,
      })
      return
    }
    await returnToInbox(repair, threadId, sortMs)
    changed.released++
  }
  assertLease(repair.isCurrent)
  changed.consumed += await storage.markThreadSnoozeAcknowledged(accountId, threadId, {
    snoozedAt,
    snoozedUntil,
    version,
  })
}

const returnToInbox = async (repair: Repair, threadId: string, sortMs: number | null): Promise<void> => {
  const { mailbox, storage, accountId, isCurrent } = repair
  assertLease(isCurrent)
  const inboxId = _resolveInboxFolderId(mailbox, accountId)
  await storage.restoreThreadToFolder(threadId, accountId, inboxId, sortMs)
  if (!isImapAccountId(accountId))
    await removeFiledElsewhere(repair, threadId, inboxId).catch(error =>
      mailbox.log.warn('snooze reconcile left unchecked', { accountId, threadId, reason: error }),
    )
}

/**
 * Takes messages out of the Inbox again that another device has filed elsewhere since the return. No later repair would
 * do so.
 */
const removeFiledElsewhere = async (
  { mailbox, storage, accountId, isCurrent }: Repair,
  threadId: string,
  inboxId: string,
): Promise<void> => {
  const accountEmail = requireAccountEmail(mailbox, accountId)
  const { messages } = await mailbox.api.getThreadMessages({ threadId, accountId, accountEmail })
  const moved = messages.filter(
    email => hasFolderHint(email) && !computeEmailFolders(email).includes(inboxId),
  )
  for (const { id } of moved) {
    assertLease(isCurrent)
    await storage.patchEmail(id, { removed_folder_ids: [inboxId] }, accountId)
  }
}
