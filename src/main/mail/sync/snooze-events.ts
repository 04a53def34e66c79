// Applies what the change feed reports of snoozed conversations. The server derives these events again at every poll,
// so applying one twice must equal applying it once, and a failure is only logged: the next poll repeats the event.

import { isRecent } from '#main/foundation/clock.ts'
import {
  SNOOZE_CHANGE_REMOVED_FROM_INBOX,
  SNOOZE_CHANGE_RESURFACE_ACKNOWLEDGED,
  SNOOZE_CHANGE_RESURFACED,
  type SnoozeChange,
} from '#main/mail-api/snooze/snooze-changes.ts'
import { SNOOZE_UNDO_TOAST_MS, UNSNOOZE_GUARD_MS } from '#shared/mail/limits.ts'
import { isEarlyWake, mayHaveSnoozes } from '#shared/mail/snooze.ts'
import { listMovedOut } from './changes/moved-out.ts'
import { resolveInboxId } from './outlook/folder-keys.ts'
import { findAccount } from './sync-accounts.ts'
import { _emit, _log } from './sync-events.ts'
import type { AccountLease, FolderRef, SyncContext } from './sync-types.ts'
import { assertLease } from './write-guards.ts'

type Inbox = FolderRef & Readonly<{ lease: AccountLease }>

/** "due" is a conversation that has come back at its time, "woken" one that new mail has brought back early. */
type Outcome = 'unchanged' | 'hidden' | 'acknowledged' | 'due' | 'woken'

/** How long an undo in the last moment may take to reach the server. */
const REQUEST_MS = 5000

/**
 * What puts the snoozes into effect again: a write to the inbox brings hidden conversations back, and puts returned
 * ones at their own date.
 */
const REASSERTS = [
  { operation: 'reapplySnoozeHides', subject: 'snooze hide', inFeed: 'before changes page events' },
  { operation: 'reapplyResurfaceSortFloors', subject: 'resurface sort floor', inFeed: 'after changes page' },
] as const

/**
 * Applies the events of one page. Must be called after every page of the feed, also one without events. The page also
 * tells what has left the inbox since a return, as it does after a night in which only another device was used. Never
 * fails.
 */
export const _applySnoozeEvents = async (
  sync: SyncContext,
  accountId: string,
  events: readonly SnoozeChange[],
  page: Parameters<typeof listMovedOut>[0] = { added: [], updated: [], deleted: [] },
): Promise<void> => {
  const lease = sync.cache.captureAccountLease(accountId)
  if (!(await mayHaveSnoozes())) return
  const inbox = { accountId, folderId: resolveInboxId(sync, accountId), lease }
  await reassertSnoozesInFeed(sync, inbox)
  if (events.length === 0) return

  const count = (type: SnoozeChange['type']) => events.filter(event => event.type === type).length
  _log(sync, 'info', 'snooze events recv', {
    accountId,
    count: events.length,
    hide: count(SNOOZE_CHANGE_REMOVED_FROM_INBOX),
    restore: count(SNOOZE_CHANGE_RESURFACED),
    ack: count(SNOOZE_CHANGE_RESURFACE_ACKNOWLEDGED),
    folderId: inbox.folderId,
  })
  const applied: Readonly<{ threadId: string; outcome: Outcome }>[] = []
  for (const event of events) {
    const { type, threadId } = event
    try {
      const outcome = await applyEvent(sync, inbox, event)
      if (outcome !== 'unchanged') applied.push({ threadId, outcome })
    } catch (error) {
      _log(sync, 'warn', 'snooze_event_apply_failed', { type, threadId, reason: error })
    }
  }
  _log(sync, 'debug', `← Snooze events applied: ${applied.length}/${events.length}`)
  if (applied.some(({ outcome }) => outcome === 'due' || outcome === 'woken'))
    await removeFromInboxAgain(sync, inbox, listMovedOut(page, inbox.folderId))
  if (applied.length === 0 || !lease()) return

  const ackCount = applied.filter(({ outcome }) => outcome === 'acknowledged').length
  if (ackCount > 0) _emit(sync, 'snoozeAckDownlinkApplied', { accountId, count: ackCount })
  const threadIds = applied.filter(({ outcome }) => outcome === 'due').map(({ threadId }) => threadId)
  if (threadIds.length > 0) {
    _log(sync, 'info', 'snooze due notify signal', { accountId, threads: threadIds.length })
    _emit(sync, 'snoozeResurfaced', { accountId, threadIds })
  }
  _emit(sync, 'topNPageWritten', { accountId, folderId: inbox.folderId })
}

const removeFromInboxAgain = async (
  sync: SyncContext,
  { accountId, folderId, lease }: Inbox,
  emailIds: readonly string[],
): Promise<void> => {
  try {
    for (const emailId of emailIds) {
      assertLease(lease)
      await sync.storage.patchEmail(emailId, { removed_folder_ids: [folderId] }, accountId)
    }
  } catch (error) {
    _log(sync, 'warn', 'snooze return not corrected', { accountId, reason: error })
  }
}

/**
 * Must be called after a page of any folder was written: a message of a Gmail label can bring the inbox along. Never
 * fails.
 */
export const reassertSnoozesAfterWrite = async (
  sync: SyncContext,
  { accountId, lease }: Omit<Inbox, 'folderId'>,
  written: readonly Readonly<{ folders: readonly string[] }>[],
): Promise<void> => {
  const folderId = resolveInboxId(sync, accountId)
  if (!written.some(({ folders }) => folders.includes(folderId))) return
  const where = { accountId, folderId }
  try {
    for (const { operation, subject } of REASSERTS) {
      assertLease(lease)
      const { length } = await sync.storage[operation](accountId, folderId)
      if (length > 0)
        _log(sync, 'info', `${subject} reasserted after top-n page`, { ...where, threads: length })
    }
  } catch (error) {
    _log(sync, 'warn', 'snooze hide reassert failed', { ...where, reason: error })
  }
}

/** Notes that the user has woken a conversation: events that hide it, from before that, may still arrive. */
export const noteUnsnoozed = (sync: SyncContext, accountId: string, threadId: string): void => {
  sync.unsnoozedAt.set(toUnsnoozeKey(accountId, threadId), sync.now())
}

/** Ends the guard after a new snooze, which must hide the conversation at once. */
export const clearUnsnoozeGuard = (sync: SyncContext, accountId: string, threadId: string): void => {
  sync.unsnoozedAt.delete(toUnsnoozeKey(accountId, threadId))
}

const toUnsnoozeKey = (accountId: string, threadId: string): string => `${accountId}|${threadId}`

const _recentlyUnsnoozed = (sync: SyncContext, accountId: string, threadId: string): boolean => {
  const unsnoozedAt = sync.unsnoozedAt.get(toUnsnoozeKey(accountId, threadId))
  if (unsnoozedAt !== undefined && isRecent(unsnoozedAt, sync.now(), UNSNOOZE_GUARD_MS + 1)) return true
  clearUnsnoozeGuard(sync, accountId, threadId)
  return false
}

const reassertSnoozesInFeed = async (
  sync: SyncContext,
  { accountId, folderId, lease }: Inbox,
): Promise<void> => {
  for (const { operation, subject, inFeed } of REASSERTS) {
    try {
      assertLease(lease)
      const { length } = await sync.storage[operation](accountId, folderId)
      if (length > 0) _log(sync, 'info', `${subject} reasserted ${inFeed}`, { accountId, threads: length })
    } catch (error) {
      _log(sync, 'warn', `${subject} reassert failed`, { accountId, reason: error })
    }
  }
}

const applyEvent = (sync: SyncContext, inbox: Inbox, event: SnoozeChange): Promise<Outcome> => {
  assertLease(inbox.lease)
  switch (event.type) {
    case SNOOZE_CHANGE_REMOVED_FROM_INBOX:
      return hideThread(sync, inbox, event)
    case SNOOZE_CHANGE_RESURFACE_ACKNOWLEDGED:
      return acknowledgeThread(sync, inbox, event)
    case SNOOZE_CHANGE_RESURFACED:
      return restoreThread(sync, inbox, event)
  }
}

const hideThread = async (sync: SyncContext, inbox: Inbox, event: SnoozeChange): Promise<Outcome> => {
  const { accountId, folderId, lease } = inbox
  const { threadId, version } = event
  const which = { accountId, threadId }
  if (_recentlyUnsnoozed(sync, accountId, threadId)) {
    _log(sync, 'info', 'snooze hide ignored reason:recent_unsnooze', which)
    return 'unchanged'
  }
  if (await hasReturned(sync, accountId, event)) {
    _log(sync, 'info', 'snooze hide ignored reason:returned', which)
    return 'unchanged'
  }
  if (
    !(await sync.storage.upsertThreadSnooze({ ...event, accountId, state: 'snoozed', effectiveSortAt: null }))
  ) {
    _log(sync, 'info', 'snooze hide ignored reason:stale_version', { ...which, eventVersion: version })
    return 'unchanged'
  }
  assertLease(lease)
  const hiddenIds = await sync.storage.reapplySnoozeHides(accountId, folderId)
  return hiddenIds.includes(threadId) ? 'hidden' : 'unchanged'
}

/**
 * Whether the conversation has already returned at its time, without a network. The feed then begins with the event
 * that hides it.
 */
const hasReturned = async (
  { storage, now }: SyncContext,
  accountId: string,
  { threadId, snoozedUntil }: SnoozeChange,
): Promise<boolean> => {
  if (!snoozedUntil || !(Date.parse(snoozedUntil) <= now())) return false
  const known = await storage.getThreadSnooze(accountId, threadId)
  return known?.state === 'resurfaced' && known.snoozedUntil === snoozedUntil
}

const acknowledgeThread = async (
  sync: SyncContext,
  { accountId }: Inbox,
  event: SnoozeChange,
): Promise<Outcome> => {
  const { threadId, version, platform, accountEmail } = event
  const which = { accountId, threadId }
  const account = findAccount(sync, accountId)
  if (contradicts(accountEmail, account?.email) || contradicts(platform, account?.platform)) {
    _log(sync, 'warn', 'snooze ack ignored reason:identity_mismatch', { ...which, eventPlatform: platform })
    return 'unchanged'
  }
  if (!(await sync.storage.markThreadSnoozeAcknowledged(accountId, threadId, event))) return 'unchanged'
  _log(sync, 'info', 'snooze ack applied', { ...which, version })
  return 'acknowledged'
}

/** Whether the two values contradict each other. One that is missing contradicts nothing. */
const contradicts = (told: string | null, known: string | undefined): boolean =>
  Boolean(told && known) && told?.toLowerCase() !== known?.toLowerCase()

const restoreThread = async (sync: SyncContext, inbox: Inbox, event: SnoozeChange): Promise<Outcome> => {
  const { accountId, folderId, lease } = inbox
  const { threadId, version } = event
  const which = { accountId, threadId }
  const sortMs = Date.parse(event.effectiveSortAt ?? '') || Date.parse(event.snoozedUntil ?? '') || sync.now()
  const effectiveSortAt = new Date(sortMs).toISOString()
  // Both calls are made in one go, so that nothing is written between them.
  const [before, isWritten] = await Promise.all([
    sync.storage.getThreadSnooze(accountId, threadId),
    sync.storage.upsertThreadSnooze({ ...event, accountId, state: 'resurfaced', effectiveSortAt }),
  ])
  if (!isWritten) {
    _log(sync, 'info', 'snooze resurface ignored reason:stale_version', { ...which, eventVersion: version })
    return 'unchanged'
  }
  assertLease(lease)
  const isRepeated = before?.state === 'resurfaced' && before.snoozedUntil === event.snoozedUntil
  const first = wasUndone(event) ? 'undone' : 'due'
  const restored = await sync.storage.restoreThreadToFolder(
    threadId,
    accountId,
    folderId,
    sortMs,
    isRepeated ? 'repeated' : first,
  )
  // A page that was pulled at the same time may have put the conversation back already, and the user still has to be
  // told.
  if (restored === 0 && before?.state !== 'snoozed') return 'unchanged'
  if (!isEarlyWake(event)) return 'due'
  _log(sync, 'info', 'snooze due notify skipped reason:early_wake', which)
  return 'woken'
}

/**
 * Whether the snooze was undone on another device right after it was made. Archived mail then stays in the archive,
 * while it comes back otherwise.
 */
const wasUndone = ({ snoozedAt, resurfacedAt }: SnoozeChange): boolean =>
  Date.parse(resurfacedAt ?? '') - Date.parse(snoozedAt ?? '') < SNOOZE_UNDO_TOAST_MS + REQUEST_MS
