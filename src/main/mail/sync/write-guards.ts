// The tests that follow each wait of a run and come before its next write.

import type { AccountLease, SyncContext } from './sync-types.ts'

/** Its message is the reason that the run answers with. */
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

/** A write that cannot be made ends the run. Skipping it would move the cursor past changes that were never stored. */
export const assertWritable = (sync: SyncContext, lease: AccountLease): void => {
  assertLease(lease)
  if (!_isStorageValid(sync)) throw new StorageClosedError()
}
