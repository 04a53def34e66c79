/*
 * Holds the last counts of waiting and failed changes and pushes each new reading to the listener
 * of the open source. A noted change asks for a refresh, which joins a chain of reads and looks up
 * the source only when its turn comes. `current` answers from memory, so it shows zeros until a
 * first read succeeds.
 */
import { repeatWhileAsked } from '#shared/repeat-while-asked.ts'
import type { Log } from '#shared/types/log.ts'
import type { OpsQueueSummary } from '#shared/types/op-queue.ts'
import type { OpQueueStorageProxy } from '../database/store-proxies.ts'
import { callListener } from './queue-log.ts'

type Source = Readonly<{
  opQueueStorage: OpQueueStorageProxy
  onQueueChanged?: (summary: OpsQueueSummary) => void
}>

/** Counts the pending and the failed changes. Reads run one after another, so the last push is the latest count. */
export class QueueSummary {
  readonly #getSource: () => Source | undefined
  readonly #log: Log
  #current: OpsQueueSummary = { pending: 0, dead: 0 }
  #reads = Promise.resolve()
  readonly #followChanges = repeatWhileAsked(() => this.refresh())

  constructor(getSource: () => Source | undefined, log: Log) {
    this.#getSource = getSource
    this.#log = log
  }

  get current(): OpsQueueSummary {
    return this.#current
  }

  noteChange(): void {
    void this.#followChanges()
  }

  /** Counts again and tells the listener. Never fails. */
  refresh(): Promise<void> {
    // A rejected link would keep later reads from running, so `#readAndPush` catches a failed
    // count itself.
    this.#reads = this.#reads.then(() => this.#readAndPush())
    return this.#reads
  }

  async #readAndPush(): Promise<void> {
    const source = this.#getSource()
    if (!source) return
    try {
      const { queued, running, dead } = await source.opQueueStorage.countByStatus()
      // The source may have closed or changed during the read, and these counts would then
      // describe the wrong queue.
      if (source !== this.#getSource()) return
      // With 2 queued, 1 running and 3 dead this gives 3 pending and 3 dead.
      this.#current = { pending: queued + running, dead }
      callListener(this.#log, 'onQueueChanged', () => source.onQueueChanged?.(this.#current))
    } catch (error) {
      this.#log.warn('queue summary refresh failed', { msg: error })
    }
  }
}
