// Outlook has no cursor for a whole account. One tick polls the folders that are due, each through its own delta link
// and within one time budget, and then saves all that it has reached.

import { isAuthBlockErrorCode } from '#main/mail-api/direct/auth-failure-gate.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { messageOf } from '#shared/outside-values.ts'
import { _fetchAndUpdateBodies } from '../body-fetch.ts'
import { announceAddedMail, beginChangeRun, stampIncrementalSync } from '../changes/change-page.ts'
import { _historyExpiredBackoffMs, _isHistoryExpiredError, clearFolderCursors } from '../expired-cursor.ts'
import { _bootstrapFolder } from '../folder-pull.ts'
import { _noteProviderOutage, _rateLimitBackoffMs } from '../run-failures.ts'
import { _getOrCreateOutlookDeltaState } from '../sync-accounts.ts'
import { _log, requestReconcile } from '../sync-events.ts'
import { _persistState } from '../sync-state.ts'
import type { AccountSyncProgress, IncrementalPass, SyncContext } from '../sync-types.ts'
import { assertLease, assertWritable } from '../write-guards.ts'
import { dropDeltaLink, fetchLateDeltaLinks, isUsableLink } from './delta-links.ts'
import { type DueFolder, markFolderDueNow, takeDueFolders } from './due-folders.ts'
import { resolveFolderId } from './folder-keys.ts'
import { _syncOutlookFolder, type DeltaRun } from './folder-walk.ts'

type Tick = DeltaRun & {
  readonly queue: DueFolder[]
  readonly done: Set<string>
  /** Maps the key of a folder to the reason of its failure. A folder that the deadline has cut off has not failed. */
  readonly failures: Map<string, string>
  hasRebootstrapped: boolean
  /** The error by which the server says that the account recovers too often. */
  resyncStorm?: unknown
}

/**
 * Polls the folders that are due. Throws an expired history when the account has no link at all, or the server forbids
 * a recovery for now.
 */
export const _incrementalSyncOutlookAccount = async (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress,
): Promise<IncrementalPass> => {
  const throttledUntil = sync.rateLimitGate?.throttledUntil(accountId)
  if (throttledUntil) {
    _log(sync, 'info', 'Outlook delta backoff active', {
      accountId,
      remainingMs: throttledUntil - sync.now(),
    })
    return { throttled: true, changes: 0 }
  }
  const due = takeDueFolders(sync, accountId, requireLinks(sync, accountId, progress))
  if (due.length === 0) {
    _log(sync, 'debug', 'Outlook delta sync', { accountId, nothingDue: 1 })
    return { throttled: false, changes: 0 }
  }

  _log(sync, 'info', 'Outlook delta sync', { accountId, folders: due.map(({ key }) => key).join(',') })
  const tick = await runTick(sync, accountId, progress, due)
  if (tick.resyncStorm) throw tick.resyncStorm
  void fetchLateDeltaLinks(sync, accountId, progress)
  const reason =
    tick.failures.size === due.length || tick.failures.has('inbox') ? findReason(tick) : undefined
  return {
    throttled: false,
    changes: tick.hasRebootstrapped ? null : tick.changes,
    ...(reason !== undefined && { failure: { ok: false, reason } }),
  }
}

const findReason = ({ failures }: Tick): string | undefined =>
  failures.get('inbox') ?? [...failures.values()].at(-1)

const requireLinks = (sync: SyncContext, accountId: string, progress: AccountSyncProgress) => {
  const links = { inbox: progress.historyId, ...progress.folderDeltaLinks }
  if (Object.values(links).some(isUsableLink)) return links
  _log(sync, 'warn', 'Outlook account has no usable deltaLinks', { accountId, treatingAs: 'history_expired' })
  throw new MailApiError({
    message: `Outlook account ${accountId} has no usable deltaLinks; bootstrap required`,
    code: 'history_expired',
  })
}

const runTick = async (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress,
  due: readonly DueFolder[],
): Promise<Tick> => {
  const startedAt = sync.now()
  const deadline = new AbortController()
  const timer = setTimeout(
    () => deadline.abort(new DOMException('Outlook delta tick deadline', 'AbortError')),
    sync.config.outlookDeltaTickDeadlineMs,
  ).unref()
  const tick: Tick = {
    ...beginChangeRun(sync, accountId, progress),
    signal: AbortSignal.any([deadline.signal, sync.closing.signal]),
    changes: 0,
    queue: [...due],
    done: new Set(),
    failures: new Map(),
    hasRebootstrapped: false,
  }

  try {
    const length = sync.config.outlookDeltaConcurrentFoldersPerAccount
    await Promise.all(Array.from({ length }, () => pollQueuedFolders(sync, tick)))
    await saveTick(sync, tick)
  } finally {
    clearTimeout(timer)
    restoreUnservedMarks(sync, tick, due)
    announceAddedMail(sync, tick)
  }
  assertLease(tick.lease)
  void readNewBodies(sync, tick)

  const counts = `folders_done:${tick.done.size} folders_planned:${due.length}`
  const isLate = deadline.signal.aborted
  if (isLate) _log(sync, 'warn', `Outlook delta tick_deadline_exceeded account_id:${accountId} ${counts}`)
  _log(
    sync,
    'info',
    `Cycle complete kind:outlook_delta account_id:${accountId} changes:${tick.changes} ${counts} elapsed_ms:${sync.now() - startedAt}${isLate ? ' deadline:exceeded' : ''}`,
  )
  return tick
}

/**
 * Reads the bodies of the mail that a tick has brought. A lot of mail is left to the prefetch. That reads no text
 * again, and the text of a draft may have changed on another device: an edit of the old one would replace it. The feed
 * reports it only once, so a draft gets a second attempt.
 */
const readNewBodies = async (sync: SyncContext, { accountId, added }: Tick): Promise<void> => {
  const { missedDrafts, rateLimitGate, config } = sync
  const { ids, draftIds } = added
  const missedIds = missedDrafts.get(accountId) ?? []
  missedDrafts.delete(accountId)
  const exceedsBatch = ids.length + missedIds.length > config.maxFullBodyBatchSize
  const wanted = new Set([...missedIds, ...(exceedsBatch ? draftIds : ids)])
  const readIds = await _fetchAndUpdateBodies(sync, accountId, [...wanted])
  // An attempt that has met a back-off does not count.
  const expectedIds = rateLimitGate?.isThrottled(accountId) ? [...missedIds, ...draftIds] : draftIds
  const unreadIds = expectedIds.filter(emailId => !readIds.includes(emailId))
  if (unreadIds.length > 0)
    missedDrafts.set(accountId, [...(missedDrafts.get(accountId) ?? []), ...unreadIds])
}

const saveTick = async (sync: SyncContext, { progress, lease, changes }: Tick): Promise<void> => {
  assertWritable(sync, lease)
  progress.syncedCount += changes
  progress.lastOutlookPoll = new Date(sync.now()).toISOString()
  stampIncrementalSync(sync, progress, changes)
  await _persistState(sync)
}

/** Keeps a folder due that a wake has named, until it is polled. */
const restoreUnservedMarks = (
  sync: SyncContext,
  { accountId, lease, done }: Tick,
  due: readonly DueFolder[],
) => {
  if (!lease()) return
  for (const { key, wasMarked } of due) {
    if (wasMarked && !done.has(key)) markFolderDueNow(sync, accountId, key)
  }
}

const pollQueuedFolders = async (sync: SyncContext, tick: Tick): Promise<void> => {
  while (!tick.signal.aborted) {
    const folder = tick.queue.shift()
    if (!folder) return
    try {
      await _syncOutlookFolder(sync, tick, folder.key, folder.link)
      _getOrCreateOutlookDeltaState(sync, tick.accountId).lastPolledAt[folder.key] = sync.now()
      tick.done.add(folder.key)
    } catch (error) {
      assertWritable(sync, tick.lease)
      if (!tick.signal.aborted) await handleFolderFailure(sync, tick, folder.key, error)
    }
  }
}

const handleFolderFailure = async (
  sync: SyncContext,
  tick: Tick,
  key: string,
  error: unknown,
): Promise<void> => {
  const { accountId, queue, failures } = tick
  const where = `account_id:${accountId} folder_id:${key}`
  const pauseMailbox = (reason: string, backoffMs: number) => {
    _log(sync, 'warn', `Outlook delta ${reason} ${where}`, { backoffMs, pausingMailbox: 1 })
    failures.set(key, reason)
    queue.length = 0
  }

  const rateMs = _rateLimitBackoffMs(error)
  if (rateMs !== null) {
    sync.rateLimitGate?.recordThrottle(accountId, rateMs)
    return pauseMailbox('throttled', rateMs)
  }
  const outageMs = _noteProviderOutage(sync, accountId, error)
  if (outageMs !== null) return pauseMailbox('provider_outage', outageMs)

  if (!isExpiredLink(error)) {
    _log(sync, 'error', `Outlook folder sync error ${where}`, { reason: error })
    failures.set(key, messageOf(error))
  } else if (_historyExpiredBackoffMs(error) !== null) {
    tick.resyncStorm = error
    queue.length = 0
  } else {
    await recoverFolder(sync, tick, key)
  }
}

/** Whether the link has expired. An expired certificate, session or grant says nothing about the link. */
const isExpiredLink = (error: unknown): boolean => {
  if (_isHistoryExpiredError(error)) return true
  if (!(error instanceof MailApiError) || isAuthBlockErrorCode(error.code)) return false
  return (
    error.code !== 'NetworkError' && error.code !== 'not_logged_in' && /delta|expired/.test(error.message)
  )
}

/** Bootstraps a folder whose link has expired. The bootstrap finds the link missing, and asks for a new one first. */
const recoverFolder = async (sync: SyncContext, tick: Tick, key: string): Promise<void> => {
  const { accountId, progress, lease } = tick
  const where = `account_id:${accountId} folder_id:${key}`
  const folderId = resolveFolderId(sync, accountId, key)
  tick.hasRebootstrapped = true
  _log(sync, 'warn', `Outlook deltaLink expired ${where} recovering_in_tick`)
  await clearFolderCursors(sync, { accountId, folderId }, lease)
  dropDeltaLink(progress, key)
  await _persistState(sync)

  assertLease(lease)
  const result = await _bootstrapFolder(sync, accountId, folderId, { force: true })
  assertLease(lease)
  requestReconcile(sync, accountId, 'delta_expired')
  if (result.ok) {
    tick.done.add(key)
    return
  }
  _log(sync, 'error', `Outlook deltaLink recovery failed ${where}`, { reason: result.reason })
  tick.failures.set(key, result.reason)
  if (sync.rateLimitGate?.isThrottled(accountId)) tick.queue.length = 0
}
