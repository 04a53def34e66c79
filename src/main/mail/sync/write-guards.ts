// The checks that follow each `await` of a run and come before its next write.

import type { AccountLease, SyncContext } from './sync-types.ts'

/** Its message becomes the reason in the result of the run. */
export class StorageClosedError extends Error {
  override readonly name = 'StorageClosedError'

  constructor() {
    super('storage_closed')
  }
}

/** False once the mailbox is closing, and during the whole restart of the database thread. */
export const _isStorageValid = (sync: SyncContext): boolean =>
  sync.storage.isOpen && !sync.closing.signal.aborted

export const assertLease = (lease: AccountLease): void => {
  if (!lease()) throw new Error('Account cache lease expired')
}

/**
 * Throws when a write cannot be made, which ends the run. Skipping the write would move the cursor past changes that
 * were never stored.
 */
export const assertWritable = (sync: SyncContext, lease: AccountLease): void => {
  assertLease(lease)
  if (!_isStorageValid(sync)) throw new StorageClosedError()
}
