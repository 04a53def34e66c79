import { _emit, _log } from './sync-events.ts'
import { _persistState } from './sync-state.ts'
import type { SyncContext } from './sync-types.ts'
import { _isStorageValid } from './write-guards.ts'

const CLEANUP_CHUNK_SIZE = 500
const CLEANUP_MAX_CHUNKS_PER_RUN = 40
/** Pause between two chunks, in which the database thread serves the user's lists. */
const CLEANUP_INTER_CHUNK_MS = 200

/**
 * Deletes expired mail, except what only this device has. Without a network nothing is deleted, because the user could
 * not get the mail back. The reconcile service pauses while the phase says "cleanup".
 */
export const cleanup = async (
  sync: SyncContext,
  { isOffline = false } = {},
): Promise<Readonly<{ deleted: number }>> => {
  if (!_isStorageValid(sync)) return { deleted: 0 }
  try {
    await enterPhase(sync, 'cleanup')
    const deleted = isOffline ? 0 : await deleteExpiredChunks(sync)
    _emit(sync, 'cleanup', { deleted })
    _log(sync, 'info', 'Cleanup finished', { deleted })
    return { deleted }
  } finally {
    await enterPhase(sync, 'idle')
  }
}

const enterPhase = (sync: SyncContext, phase: 'idle' | 'cleanup'): Promise<void> => {
  sync.state.phase = phase
  return _persistState(sync)
}

const deleteExpiredChunks = async (sync: SyncContext): Promise<number> => {
  const cutoff = new Date(sync.now()).toISOString()
  let total = 0
  for (let chunk = 0; chunk < CLEANUP_MAX_CHUNKS_PER_RUN; chunk++) {
    if (chunk > 0) await sync.delay(CLEANUP_INTER_CHUNK_MS)
    if (!_isStorageValid(sync)) break
    const { deleted, more } = await sync.storage.deleteExpiredEmails(cutoff, CLEANUP_CHUNK_SIZE)
    total += deleted
    if (!more) break
  }
  return total
}
