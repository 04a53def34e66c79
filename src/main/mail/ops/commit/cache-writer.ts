import type { QueuedOp } from '#shared/types/op-queue.ts'
import type { AccountLease } from '../../sync/cache/account-leases.ts'
import { assertLease } from '../../sync/write-guards.ts'
import type { OpsCacheBridge } from '../cache-bridge.ts'
import type { StoredPayload } from '../op-payload.ts'
import type { OpsContext } from '../ops-context.ts'

/** What is needed to write the effect of one change into the cache. */
export type CacheWriter = Readonly<{
  context: OpsContext
  cache: OpsCacheBridge
  op: QueuedOp
  payload: StoredPayload
  lease: AccountLease
}>

/** Returns the cache for the next write. Throws once the account has been removed or the mailbox closed. */
export const leasedCache = ({ cache, lease }: Pick<CacheWriter, 'cache' | 'lease'>): OpsCacheBridge => {
  assertLease(lease)
  return cache
}
