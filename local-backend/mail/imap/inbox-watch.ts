// Remembers which device watches the inbox of an IMAP mailbox, and up to which message new mail has been
// reported.

import { randomUUID } from 'node:crypto'
import { keptRecords } from '../../store/kept.ts'
import type { InboxHead } from './mail-server.ts'

export type WatchLease = Readonly<{ token: string; deviceId: string; epoch: number; lapsesAt: number }>

const LEASE_MS = 3 * 60_000

/** The newest reported message of each inbox, by account id. */
export const watchProgress = keptRecords<InboxHead>('watch-progress')

export const watchLeases = () => {
  const leases = new Map<string, WatchLease>()
  let lastEpoch = 0
  const extend = (accountId: string, lease: Omit<WatchLease, 'lapsesAt'>): WatchLease => {
    const extended = { ...lease, lapsesAt: Date.now() + LEASE_MS }
    leases.set(accountId, extended)
    return extended
  }
  return {
    /** Finds the lease of an account. Undefined after it has expired. */
    find(accountId: string): WatchLease | undefined {
      const lease = leases.get(accountId)
      return lease && Date.now() < lease.lapsesAt ? lease : undefined
    },
    grant: (accountId: string, deviceId: string): WatchLease =>
      extend(accountId, { token: randomUUID(), deviceId, epoch: ++lastEpoch }),
    extend,
    end: (accountId: string): void => void leases.delete(accountId),
  }
}
