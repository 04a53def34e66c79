// Returns unused space of the database to the disk. SQLite keeps the space of deleted mail until it can use
// it again: after a large account was removed, that can be gigabytes. It is returned piece by piece, because
// every call of the user waits behind a piece.

import { serializeError } from '../../serialize-error.ts'
import type { StoreContext } from '../core/store-context.ts'
import { emptyJournal } from './checkpoint.ts'

/** Space that is kept for the mail of the next days. */
const KEPT_BYTES = 64 * 1024 * 1024
const PAGES_AT_ONCE = 32
const PIECE_MS = 10
const PAUSE_MS = 50
const CHECK_MS = 10 * 60_000

/** Gives a part of the free space back to the disk. Returns whether there is more. */
export const _returnFreeSpace = ({ connection }: StoreContext, keptBytes = KEPT_BYTES): boolean => {
  const read = (pragma: string) => Number(connection.prepare(`PRAGMA ${pragma}`).get()?.[pragma])
  const keptPages = keptBytes / read('page_size')
  const deadline = performance.now() + PIECE_MS
  let freePages = read('freelist_count')
  while (freePages > keptPages) {
    if (performance.now() >= deadline) return true
    connection.exec(`PRAGMA incremental_vacuum(${PAGES_AT_ONCE})`)
    const before = freePages
    freePages = read('freelist_count')
    // The file of an early version cannot be shortened in this way.
    if (freePages === before) break
  }
  return false
}

/** Checks for free space regularly while the file is open. */
export const watchFreeSpace = (store: StoreContext, delayMs = CHECK_MS): void =>
  store.later(delayMs, () => {
    let hasMore = false
    try {
      hasMore = _returnFreeSpace(store)
      // The file gets shorter only once its journal is written back.
      if (!hasMore && delayMs === PAUSE_MS) emptyJournal(store.connection)
    } catch (error) {
      store.log.warn('[OfflineCache] free space not returned', { reason: serializeError(error).message })
    }
    watchFreeSpace(store, hasMore ? PAUSE_MS : CHECK_MS)
  })
