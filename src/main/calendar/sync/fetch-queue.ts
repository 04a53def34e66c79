// Fetches one event list at a time. The week that the user has just opened goes first, and ends the fetch that is
// running.

import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { CalendarEventList } from '#shared/types/calendar-event.ts'
import type { Log } from '#shared/types/log.ts'
import { CalendarFetchSupersededError } from '../schedule-rules.ts'

type Priority = 'foreground' | 'background'
type Fetch = (signal: AbortSignal) => Promise<CalendarEventList>

type Task = PromiseWithResolvers<CalendarEventList> &
  Readonly<{
    priority: Priority
    label: string
    key: string | undefined
    run: Fetch
    abortion: AbortController
  }>

export type EnqueueOptions = Readonly<{
  /** Tasks with the same key ask the server for the same list. */
  key?: string
  /** Uses the answer of a running or waiting task with the same key, and aborts nothing. */
  join?: boolean
}>

export class CalendarFetchQueue {
  readonly #log: Log
  #active: Task | undefined
  /** The foreground task that waits. A newer one replaces it. */
  #next: Task | undefined
  readonly #background: Task[] = []

  constructor(log?: Log) {
    this.#log = taggedLog('[CalendarFetchQueue]', log)
  }

  enqueue(
    priority: Priority,
    label: string,
    run: Fetch,
    { key, join = false }: EnqueueOptions = {},
  ): Promise<CalendarEventList> {
    const joined = priority === 'foreground' && join && key !== undefined && this.#findRunning(key, label)
    if (joined) return joined.promise
    const task: Task = {
      ...Promise.withResolvers<CalendarEventList>(),
      priority,
      label,
      key,
      run,
      abortion: new AbortController(),
    }
    if (priority === 'foreground') this.#putFirst(task)
    else this.#background.push(task)
    this.#pump()
    return task.promise
  }

  /** Rejects all tasks, because nobody waits for them any more. The next user's first fetch can start at once. */
  endAll(reason: Error): void {
    for (const task of [this.#active, this.#next, ...this.#background.splice(0)]) task?.reject(reason)
    this.#next = undefined
    this.#active?.abortion.abort()
  }

  #findRunning(key: string, label: string): Task | undefined {
    const active = this.#active
    // An aborted fetch is active until it has ended, but has no answer to share.
    if (active?.key === key && !active.abortion.signal.aborted) {
      this.#log.info('joined_active', { priority: active.priority, label })
      return active
    }
    if (this.#next?.key !== key) return undefined
    this.#log.info('joined_pending', { label })
    return this.#next
  }

  #putFirst(task: Task): void {
    if (this.#next) {
      this.#log.info('superseded_pending', { label: this.#next.label })
      this.#next.reject(new CalendarFetchSupersededError())
    }
    this.#next = task
    if (!this.#active) return
    this.#log.info('preempt_active', { priority: this.#active.priority, label: task.label })
    this.#active.abortion.abort()
  }

  #pump(): void {
    if (this.#active) return
    const task = this.#next ?? this.#background.shift()
    if (!task) return
    if (task === this.#next) this.#next = undefined
    this.#active = task
    void this.#run(task)
  }

  async #run({ priority, label, run, abortion, resolve, reject }: Task): Promise<void> {
    this.#log.info('run', { priority, label })
    try {
      resolve(await run(abortion.signal))
    } catch (error) {
      reject(error)
    }
    this.#active = undefined
    this.#pump()
  }
}
