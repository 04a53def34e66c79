import { createOpQueueStorage } from '#db-worker/op-queue/op-queue-storage.ts'
import type { OpApply, OpType } from '#shared/types/op-kinds.ts'
import type { EnqueueInput } from '#shared/types/op-queue.ts'
import { openStore } from '../open-mail-store.ts'

/**
 * Opens the queue on a real file, in this thread, with a clock that stands still. `setBackMs` says how far it was set
 * back.
 */
export const openOpQueue = () => {
  const clock = { now: 1_000_000_000, setBackMs: 0 }
  const opened = openStore(
    () => clock.now - clock.setBackMs,
    () => clock.now,
  )
  return {
    ...opened,
    clock,
    queue: createOpQueueStorage(opened.store),
    /** Returns every row as a line of the given columns, in the order of writing. Null shows as "-". */
    lines: (columns: string, condition = 'true') =>
      opened.rows(`SELECT ${columns} FROM op_queue WHERE ${condition} ORDER BY created_at, rowid`).map(row =>
        Object.values(row)
          .map(value => value ?? '-')
          .join(' '),
      ),
  }
}

export type OpenedQueue = ReturnType<typeof openOpQueue>

/** Creates a change of message "m" in account "a", unless the fields say otherwise. */
export const change = <Type extends OpType>(
  opType: Type,
  apply: OpApply[Type],
  more: Partial<EnqueueInput> = {},
): EnqueueInput => ({ accountId: 'a', emailId: 'm', opType, apply, ...more }) as EnqueueInput
