// Adjusts the times in the queue when the system's clock is set back. Otherwise a message held for Undo
// would leave that much later, and a change would count as newer than what the user does next.

import { OP_TYPES } from '../mail-store/core/op-types-sql.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'

/** How far the system's clock is ahead of the running time. Undefined until it is read for the first time. */
type Lead = { ms?: number }

const createLead = (): Lead => ({})

/** The smallest difference that counts. Smaller ones add up. */
const NOTICED_MS = 200

/**
 * The longest waits that are possible. Nobody knows whether the clock was set back since an earlier process
 * has ended, so no change waits longer.
 */
const LONGEST_HELD_MS = 30_000
const LONGEST_WAIT_MS = 15 * 60_000

/** Changes of drafts keep their times, which tell whether a draft was edited after its message was sent. */
const IS_CHANGE_OF_MAIL = `op_type NOT IN (${OP_TYPES.ofText})`

/** Returns the time now, after adjusting the queue's times to the clock. */
export const readQueueClock = (store: StoreContext): number => {
  const lead = store.memory(createLead)
  const now = store.now()
  const leadMs = now - store.elapsedMs()
  if (lead.ms === undefined) adjustEarlierTimes(store, now)
  const setBackMs = lead.ms === undefined ? 0 : Math.round(lead.ms - leadMs)
  if (setBackMs > 0 && setBackMs < NOTICED_MS) return now
  lead.ms = leadMs
  if (setBackMs > 0) {
    store.run(
      `UPDATE op_queue SET next_retry_at = next_retry_at - :by, confirmed_at = confirmed_at - :by,
        created_at = iif(${IS_CHANGE_OF_MAIL}, created_at - :by, created_at)`,
      { by: setBackMs },
    )
  }
  return now
}

const adjustEarlierTimes = (store: StoreContext, now: number): void => {
  store.run(
    `UPDATE op_queue SET next_retry_at = min(next_retry_at,
      :now + iif(attempt_count = 0 AND last_error IS NULL, ${LONGEST_HELD_MS}, ${LONGEST_WAIT_MS}))
    WHERE next_retry_at > :now`,
    { now },
  )
  store.run('UPDATE op_queue SET confirmed_at = :now WHERE confirmed_at > :now', { now })
  store.run(`UPDATE op_queue SET created_at = :now WHERE created_at > :now AND ${IS_CHANGE_OF_MAIL}`, { now })
}
