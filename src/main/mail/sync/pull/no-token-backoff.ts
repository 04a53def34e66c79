// Spaces out the bootstraps of a folder that bring no cursor: without one, every update would begin with the bootstrap
// again.

import { isRecent } from '#main/foundation/clock.ts'
import { MailTelemetry } from '#main/mail-api/mail-telemetry.ts'
import { toFolderKey } from '../sync-accounts.ts'
import { _log } from '../sync-events.ts'
import type { FolderRef, SyncContext } from '../sync-types.ts'

const FIRST_PAGE_NO_TOKEN_BACKOFF_MS = 10 * 60_000
const NO_TOKEN_LOOP_REPORT_AT = 3

/**
 * The window runs from the latest failure that noteNoToken has stored and ends by itself: after a
 * failure at minute 0, a call at minute 4 returns true and one at minute 12 returns false.
 */
export const isInNoTokenBackoff = (sync: SyncContext, { accountId, folderId }: FolderRef): boolean => {
  const now = sync.now()
  const failedAt = sync.firstPageNoTokenAt.get(toFolderKey(accountId, folderId))
  if (failedAt === undefined || !isRecent(failedAt, now, FIRST_PAGE_NO_TOKEN_BACKOFF_MS)) return false
  _log(sync, 'debug', 'bootstrap skipped', {
    accountId,
    folderId,
    reason: 'no_token_backoff',
    sinceMs: now - failedAt,
  })
  return true
}

export const noteNoToken = (
  sync: SyncContext,
  { accountId, folderId }: FolderRef,
  platform: string,
): void => {
  const key = toFolderKey(accountId, folderId)
  // The streak outlasts the window, so failures add up however far apart they are, until
  // clearNoTokenBackoff removes the entry.
  const streak = (sync.noTokenStreak.get(key) ?? 0) + 1
  sync.firstPageNoTokenAt.set(key, sync.now())
  sync.noTokenStreak.set(key, streak)
  _log(
    sync,
    'warn',
    `bootstrap no_token account_id:${accountId} folder_id:${folderId} streak:${streak} — cursor marked live but incremental cursor is still null; backing off ${FIRST_PAGE_NO_TOKEN_BACKOFF_MS / 60_000}min`,
  )
  // The third failure reports a streak of 3, and the fourth stops here because its key is in the
  // set. clearNoTokenBackoff leaves that set alone, so a later streak is not reported again while
  // the key stays there.
  if (streak < NO_TOKEN_LOOP_REPORT_AT || sync.noTokenLoopReported.has(key)) return
  sync.noTokenLoopReported.add(key)
  MailTelemetry.noTokenLoopDetected({ platform, streak })
}

export const clearNoTokenBackoff = (sync: SyncContext, { accountId, folderId }: FolderRef): void => {
  const key = toFolderKey(accountId, folderId)
  sync.firstPageNoTokenAt.delete(key)
  sync.noTokenStreak.delete(key)
}
