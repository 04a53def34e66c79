import { messageOf } from '#shared/outside-values.ts'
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
  #isRefreshPending = false
  #isDirty = false

  constructor(getSource: () => Source | undefined, log: Log) {
    this.#getSource = getSource
    this.#log = log
  }

  get current(): OpsQueueSummary {
    return this.#current
  }

  /** All changes that are noted while a read is pending share one further read. */
  noteChange(): void {
    this.#isDirty = this.#isRefreshPending
    if (this.#isRefreshPending) return
    this.#isRefreshPending = true
    void this.refresh().then(() => {
      this.#isRefreshPending = false
      if (this.#isDirty) this.noteChange()
    })
  }

  /** Never fails. */
  refresh(): Promise<void> {
    this.#reads = this.#reads.then(() => this.#readAndPush())
    return this.#reads
  }

  async #readAndPush(): Promise<void> {
    const source = this.#getSource()
    if (!source) return
    try {
      const { queued, running, dead } = await source.opQueueStorage.countByStatus()
      if (source !== this.#getSource()) return
      this.#current = { pending: queued + running, dead }
      callListener(this.#log, 'onQueueChanged', () => source.onQueueChanged?.(this.#current))
    } catch (error) {
      this.#log.warn(`queue summary refresh failed msg:${messageOf(error)}`)
    }
  }
}
