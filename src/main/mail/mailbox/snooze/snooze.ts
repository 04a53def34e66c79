// Puts conversations off until later. The backend keeps the snoozes and the mail provider does not know them, so no
// call goes through the queue: it reaches the backend at once or fails.

import { buildSnoozeSnapshot, type SnoozeSnapshot } from '#main/mail-api/snooze/snooze-snapshot.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isGroupEmail } from '#shared/mail/folder-ids.ts'
import { GROUP_OP_UNSUPPORTED_CODE, SNOOZE_DISABLED_CODE } from '#shared/mail/refusals.ts'
import { isSnoozeEnabled } from '#shared/mail/snooze.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type {
  ResurfacedThread,
  SnoozeAcknowledgement,
  SnoozeRecord,
  SnoozeTarget,
  UnsnoozeRequest,
} from '#shared/types/snooze.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { getAccountPlatform, getAccountSelfEmails } from '../accounts/lookups.ts'
import { _resolveInboxFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { assignStoredThreads } from '../reading/stored-threads.ts'
import { _notifySnoozeListChanged } from '../window-events.ts'

/** Snoozes a conversation, or gives a snoozed one another time. */
export const snoozeThread = async (
  mailbox: MailboxContext,
  request: SnoozeTarget & Readonly<{ snoozedUntil: string }>,
): Promise<SnoozeRecord> => {
  const { accountId, threadId } = request
  if (!(await isSnoozeEnabled())) throw new Error(SNOOZE_DISABLED_CODE)
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  const members = await _readThreadMembers(mailbox, accountId, threadId)
  if (members.some(isGroupEmail)) {
    mailbox.log.warn('Group op refused', { accountId, opType: 'snooze', threadId })
    throw new Error(GROUP_OP_UNSUPPORTED_CODE)
  }
  const snapshot = describeForNotice(mailbox, accountId, members)
  const record = await mailbox.api.snoozeThread({ ...request, snapshot })

  // If the lease has ended, the change feed brings what the server has accepted.
  assertLease(isCurrent)
  const { snoozedUntil, snoozedAt, version, resurfacedAt } = record
  const isNewest = await mailbox.storage?.upsertThreadSnooze({
    accountId,
    threadId,
    snoozedUntil,
    snoozedAt,
    version,
    resurfacedAt,
    state: 'snoozed',
    effectiveSortAt: null,
  })
  mailbox.syncManager?.clearUnsnoozeGuard(accountId, threadId)
  assertLease(isCurrent)
  const inboxId = _resolveInboxFolderId(mailbox, accountId)
  // Another device may have brought the conversation back while this answer was on its way.
  if (isNewest) await mailbox.storage?.reapplySnoozeHides(accountId, inboxId)
  _notifySnoozeListChanged(mailbox, accountId)
  return record
}

/** Ends a snooze. The conversation returns now, to the place of its own date. */
export const unsnoozeThread = async (
  mailbox: MailboxContext,
  { isUndo, ...thread }: UnsnoozeRequest,
): Promise<void> => {
  const { accountId, threadId } = thread
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  await mailbox.api.unsnoozeThread(thread)
  mailbox.syncManager?.noteUnsnoozed(accountId, threadId)
  assertLease(isCurrent)
  await mailbox.storage?.clearThreadSnooze(accountId, threadId)
  assertLease(isCurrent)
  const inboxId = _resolveInboxFolderId(mailbox, accountId)
  await mailbox.storage?.restoreThreadToFolder(threadId, accountId, inboxId, null, isUndo ? 'undone' : 'due')
  _notifySnoozeListChanged(mailbox, accountId)
}

/**
 * Brings snoozed conversations back that somebody has answered. The backend does so where it reads the mail itself;
 * that of an IMAP account only this device sees. Never fails: at the latest the conversation returns when it is due.
 */
export const wakeAnsweredThreads = async (
  mailbox: MailboxContext,
  accountId: string,
  arrivals: readonly Pick<EmailRow, 'id' | 'threadId' | 'date'>[],
): Promise<void> => {
  const platform = getAccountPlatform(mailbox, accountId)
  if (!platform || !isImapAccountId(accountId)) return
  const answers = await assignStoredThreads(mailbox, accountId, arrivals)
  for (const [threadId, members] of Map.groupBy(answers, email => email.threadId)) {
    try {
      if (!threadId || !(await mailbox.storage?.isThreadSnoozed(accountId, threadId))) continue
      const thread = { accountId, platform, threadId }
      const answeredAt = Math.max(...members.map(({ date }) => Date.parse(date)))
      if (!(await followLaterSnooze(mailbox, thread, answeredAt))) await unsnoozeThread(mailbox, thread)
    } catch (error) {
      mailbox.log.warn('wake of answered thread failed', { accountId, threadId, reason: error })
    }
  }
}

/**
 * Follows a later snooze of the same conversation, and returns whether there was one. While this device slept, another
 * one may have shown the answer already, and the user has put the conversation off again there. No change feed reports
 * that.
 */
const followLaterSnooze = async (
  mailbox: MailboxContext,
  { accountId, platform, threadId }: SnoozeTarget,
  answeredAt: number,
): Promise<boolean> => {
  const { api, storage } = mailbox
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  const known = await storage?.getThreadSnooze(accountId, threadId)
  const { threads } = await api.reconcileSnoozeThreads({ accountId, platform, threadIds: [threadId] })
  const record = threads.find(one => one.threadId === threadId && one.state === 'snoozed')
  if (!record?.snoozedAt || record.snoozedAt === known?.snoozedAt) return false
  if (!(Date.parse(record.snoozedAt) > answeredAt)) return false
  assertLease(isCurrent)
  const { snoozedUntil, snoozedAt, version, resurfacedAt } = record
  const times = { snoozedUntil, snoozedAt, version, resurfacedAt }
  await storage?.upsertThreadSnooze({
    accountId,
    threadId,
    ...times,
    state: 'snoozed',
    effectiveSortAt: null,
  })
  return true
}

/**
 * Ends the badge of a returned conversation that the user has opened. The server is asked first: it may know of a
 * return that this device has not heard of, and without its answer the badge stays for the next opening.
 */
export const acknowledgeSnooze = async (
  mailbox: MailboxContext,
  thread: SnoozeTarget,
): Promise<SnoozeAcknowledgement> => {
  const { accountId, threadId } = thread
  if (!(await isSnoozeEnabled())) return { serverAcknowledged: false, localMark: 'none' }
  const isCurrent = captureAccountCacheLease(mailbox, accountId)
  const local = await readCycle(mailbox, accountId, threadId)
  const answer = await mailbox.api.acknowledgeSnooze(thread)
  const { acknowledged: serverAcknowledged, resurfaceAcknowledged, ...fence } = answer
  const { storage, log } = mailbox
  if (!storage || !isCurrent()) return { serverAcknowledged, localMark: 'none' }

  if ((await storage.markThreadSnoozeAcknowledged(accountId, threadId, null, fence)) > 0)
    return { serverAcknowledged, localMark: 'ordinary' }
  const isConsumed = serverAcknowledged || resurfaceAcknowledged
  if (!isConsumed || !local || !(local.snoozedAt || local.snoozedUntil))
    return { serverAcknowledged, localMark: 'none' }

  const cycle = { snoozedAt: fence.snoozedAt ?? local.snoozedAt, snoozedUntil: local.snoozedUntil }
  const marked = isCurrent()
    ? await storage.markThreadSnoozeAcknowledgedAhead(accountId, threadId, cycle, fence)
    : 0
  log.info('snooze ack ahead of resurface', { accountId, marked })
  return { serverAcknowledged, localMark: marked > 0 ? 'ahead' : 'none' }
}

/** Lists the conversations that have come back, opened since or not. */
export const listResurfaced = async (
  { storage }: MailboxContext,
  accountId: string,
): Promise<readonly ResurfacedThread[]> => (await storage?.listResurfacedThreads(accountId)) ?? []

/** Lists the members, newest first and without bodies. None when they cannot be read. */
export const _readThreadMembers = async (
  { storage, log }: MailboxContext,
  accountId: string,
  threadId: string,
): Promise<readonly EmailRow[]> => {
  if (!storage || !threadId) return []
  try {
    return await storage.getEmailsForThread(accountId, threadId, { includeBodies: false })
  } catch (error) {
    log.warn('thread member read failed', { accountId, threadId, reason: error })
    return []
  }
}

/** Describes the conversation for the notice at its return, which shows the newest message from somebody else. */
const describeForNotice = (
  mailbox: MailboxContext,
  accountId: string,
  members: readonly EmailRow[],
): SnoozeSnapshot | undefined => {
  const snapshot = buildSnoozeSnapshot(members, {
    selfEmails: getAccountSelfEmails(mailbox, accountId),
    inboxFolderId: _resolveInboxFolderId(mailbox, accountId),
  })
  const fields = Object.entries(snapshot ?? {}).flatMap(([name, value]) => (value ? name : []))
  mailbox.log.info(
    snapshot
      ? `snooze snapshot armed members:${members.length} fields:${fields}`
      : `snooze snapshot unavailable members:${members.length}`,
  )
  return snapshot
}

const readCycle = async ({ storage, log }: MailboxContext, accountId: string, threadId: string) => {
  try {
    return await storage?.getThreadSnooze(accountId, threadId)
  } catch (error) {
    log.warn('snooze ack cycle read failed', { accountId, reason: error })
    return null
  }
}
