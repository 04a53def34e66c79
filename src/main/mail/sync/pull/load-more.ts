// Lets a list load more again. A cursor without `hasMore` claims that the server has nothing older than the cache. Mail
// that the change feed adds below the cursor's floor disproves that, and stays hidden until "load more" runs again and
// lowers the floor.

import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { _log } from '../sync-events.ts'
import type { SyncContext } from '../sync-types.ts'
import { _isStorageValid, assertLease } from '../write-guards.ts'

const VIEWS = [
  { view: 'all', label: 'hasMore', read: 'getFolderCursor', save: 'saveFolderCursor' },
  { view: 'unread', label: 'unread hasMore', read: 'getUnreadFolderCursor', save: 'saveUnreadFolderCursor' },
  {
    view: 'flagged',
    label: 'flagged hasMore',
    read: 'getFlaggedFolderCursor',
    save: 'saveFlaggedFolderCursor',
  },
] as const

/** For each view, maps a folder to the date of the oldest added message, in epoch milliseconds. */
export type OldestAddedDates = Readonly<Record<(typeof VIEWS)[number]['view'], Map<string, number>>>

export const createOldestAddedDates = (): OldestAddedDates => ({
  all: new Map(),
  unread: new Map(),
  flagged: new Map(),
})

export const _accumulateAddedDate = (
  oldest: OldestAddedDates,
  folderId: string,
  { date, unread, isStarred }: Pick<ParsedEmail, 'date' | 'unread' | 'isStarred'>,
): void => {
  const dateMs = Date.parse(date)
  if (Number.isNaN(dateMs)) return
  const lower = (dates: Map<string, number>) =>
    dates.set(folderId, Math.min(dates.get(folderId) ?? dateMs, dateMs))
  lower(oldest.all)
  if (unread) lower(oldest.unread)
  if (isStarred) lower(oldest.flagged)
}

/** Sets `hasMore` for the lists that end above added mail. Never fails. */
export const _rearmHasMoreForBelowFloorAdds = async (
  sync: SyncContext,
  accountId: string,
  oldest: OldestAddedDates,
): Promise<void> => {
  const lease = sync.cache.captureAccountLease(accountId)
  if (!_isStorageValid(sync)) return
  for (const folderId of oldest.all.keys()) {
    const where = { accountId, folderId }
    try {
      for (const { view, label, read, save } of VIEWS) {
        const dateMs = oldest[view].get(folderId)
        if (dateMs === undefined) continue
        assertLease(lease)
        const readHidingFloor = async (): Promise<number | null> => {
          const { hasMore, syncedOldestDateTs } = (await sync.storage[read](accountId, folderId)) ?? {}
          return hasMore || dateMs >= (syncedOldestDateTs ?? -Infinity) ? null : (syncedOldestDateTs ?? null)
        }
        if ((await readHidingFloor()) === null) continue
        assertLease(lease)
        // Mail that the user has just moved into the folder says nothing about the server's older mail.
        if (view === 'all') await sync.storage.lowerFloorToRecentMoves(accountId, folderId)
        const floorMs = await readHidingFloor()
        if (floorMs === null) continue
        assertLease(lease)
        await sync.storage[save](accountId, folderId, { hasMore: true })
        _log(sync, 'info', `${label} rearmed reason:below_floor_add`, {
          ...where,
          minDateTs: dateMs,
          floorTs: floorMs,
        })
      }
    } catch (error) {
      _log(sync, 'warn', 'hasMore rearm failed', { ...where, reason: error })
    }
  }
}
