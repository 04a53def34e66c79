import type { StoreContext } from '../core/store-context.ts'

export const checkpoint = (store: StoreContext) => ({
  /** Moves the write-ahead log into the main file, so that a copy of that file alone is complete. */
  checkpoint(): void {
    const result = store.get<{ busy: number }>('PRAGMA wal_checkpoint(TRUNCATE)')
    if (result?.busy) throw new Error('[OfflineCache] Another connection holds the checkpoint up')
  },
})
