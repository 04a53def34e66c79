// Follows a change feed from the stored cursor to its end: that of a whole Gmail account, or of one IMAP folder.

import type { FetchChangesParams } from '#main/mail-api/changes/changes-page.ts'
import { _fetchAndUpdateBodies } from './body-fetch.ts'
import {
  announceAddedMail,
  applyChangePage,
  beginChangeRun,
  type ChangeRun,
  stampIncrementalSync,
} from './changes/change-page.ts'
import { _isHistoryExpiredError } from './expired-cursor.ts'
import { _incrementalSyncOutlookAccount } from './outlook/delta-tick.ts'
import { _applySnoozeEvents } from './snooze-events.ts'
import { _isOutlookAccount, findProgress, readImapCursor } from './sync-accounts.ts'
import { _log } from './sync-events.ts'
import { _persistState } from './sync-state.ts'
import type { AccountSyncProgress, IncrementalPass, SyncContext } from './sync-types.ts'
import { assertWritable } from './write-guards.ts'

/** Pause between two pages, which spreads a long backlog. */
const PAGE_PAUSE_MS = 100
const SHOWN_CURSOR_LENGTH = 20

type CycleOptions = Pick<FetchChangesParams, 'imapWaitForChanges'>

type FeedRequest = CycleOptions & Pick<FetchChangesParams, 'historyId' | 'folderId'>

/** Follows the change feed of a Gmail or Outlook account. One pass advances every live folder of it. */
export const _runAccountIncremental = async (
  sync: SyncContext,
  accountId: string,
): Promise<IncrementalPass> => {
  const progress = findProgress(sync, accountId)
  if (!progress?.historyId) {
    _log(
      sync,
      'warn',
      `_runAccountIncremental: account_id:${accountId} skipped — no history_id yet (decision tree should have routed to first-page)`,
    )
    return { throttled: false, changes: 0 }
  }
  if (_isOutlookAccount(accountId, progress)) return _incrementalSyncOutlookAccount(sync, accountId, progress)
  return { throttled: false, changes: await _incrementalSyncAccount(sync, accountId, progress) }
}

/** Returns the number of changes. After a failure the next cycle repeats its pages, except those of direct IMAP. */
export const _incrementalSyncAccount = async (
  sync: SyncContext,
  accountId: string,
  progress: AccountSyncProgress,
  imapFolderId?: string,
  options: CycleOptions = {},
): Promise<number> => {
  const run = beginChangeRun(sync, accountId, progress)
  const startedAt = sync.now()
  const holdsAtStart = sync.feedHolds.get(accountId)
  const historyId = (imapFolderId ? readImapCursor(progress, imapFolderId) : progress.historyId) ?? ''
  _log(sync, 'info', 'Incremental sync start', {
    account: progress.email || accountId,
    cursor: historyId.slice(0, SHOWN_CURSOR_LENGTH),
  })
  try {
    const { cursor, added, updated, removed } = await applyFeed(sync, run, {
      ...options,
      historyId,
      folderId: imapFolderId,
    })
    const total = added + updated + removed
    assertWritable(sync, run.lease)
    // A first page that was written meanwhile may be older than these changes, so the next cycle repeats them.
    const isHeld = !imapFolderId && sync.feedHolds.get(accountId) !== holdsAtStart
    if (cursor && !isHeld) adoptCursor(progress, imapFolderId, cursor)
    stampIncrementalSync(sync, progress, total)
    await _persistState(sync)

    announceAddedMail(sync, run)
    // An IMAP feed also lists mail that was only read or starred, whose body never changes.
    const withoutBody = imapFolderId ? run.added.newIds : run.added.ids
    if (run.lease()) void _fetchAndUpdateBodies(sync, accountId, withoutBody)
    _log(sync, 'info', 'Cycle complete kind:incremental', {
      accountId,
      added,
      updated,
      removed,
      elapsedMs: sync.now() - startedAt,
    })
    return total
  } catch (error) {
    announceAddedMail(sync, run)
    if (!_isHistoryExpiredError(error)) {
      _log(sync, 'error', 'Incremental sync error', { accountId, reason: error })
    }
    throw error
  }
}

/** Applies the feed page by page. Every request names the starting cursor; only the page token moves. */
const applyFeed = async (sync: SyncContext, run: ChangeRun, request: FeedRequest) => {
  const { accountId, lease } = run
  const outcome = { cursor: '', added: 0, updated: 0, removed: 0 }
  let pageToken: string | undefined
  do {
    if (pageToken) await sync.delay(PAGE_PAUSE_MS)
    assertWritable(sync, lease)
    const page = await sync.emailApi.fetchChanges({
      ...request,
      accountId,
      pageToken,
      limit: sync.config.changesPageSize,
      signal: sync.closing.signal,
    })
    await applyChangePage(sync, run, page, request.folderId)
    assertWritable(sync, lease)
    await _applySnoozeEvents(sync, accountId, page.snoozeEvents, page)

    outcome.added += page.added.length
    outcome.updated += page.updated.length
    outcome.removed += page.deleted.length
    outcome.cursor = page.newHistoryId || outcome.cursor
    pageToken = page.pageToken ?? undefined
    if (pageToken && page.newHistoryId && sync.emailApi.usesNativeMail(accountId)) {
      // A cursor of direct IMAP watches only the messages that it has listed. After a later failure, the starting
      // cursor would never report that a message of this page was deleted.
      assertWritable(sync, lease)
      adoptCursor(run.progress, request.folderId, page.newHistoryId)
      await _persistState(sync)
    }
  } while (pageToken)
  return outcome
}

const adoptCursor = (
  progress: AccountSyncProgress,
  imapFolderId: string | undefined,
  cursor: string,
): void => {
  if (imapFolderId) progress.imapFolderCursors = { ...progress.imapFolderCursors, [imapFolderId]: cursor }
  else progress.historyId = cursor
}
