// The main process's only way into the database. It numbers the calls, matches the answers, and replaces a thread
// that has died: the same user's file opens again without a new sign-in.

import { fileURLToPath } from 'node:url'
import { Worker } from 'node:worker_threads'
import { estimatePayloadBytes, recordBoundary } from '#main/foundation/boundary-stats.ts'
import { getLogger, isLogged } from '#main/foundation/logger.ts'
import { variablesWithCompileCache } from '#platform/process/compile-cache.ts'
import type {
  DbWorkerEvent,
  DbWorkerRequest,
  DbWorkerResponse,
  SerializedError,
} from '#shared/types/db-worker-messages.ts'
import type { Log } from '#shared/types/log.ts'

export type DbWorkerClientOptions = Readonly<{
  /** The application's user data folder. */
  baseDir: string
  logsDir: string
  /** The `environmentType` of the environment provider. */
  environmentType?: number
  logger?: Log
  workerPath?: string
  memoryLimitMb?: number
}>

type Unnumbered<Request> = Request extends unknown ? Omit<Request, 'id'> : never
type Pending = Readonly<{ resolve: (result: unknown) => void; reject: (error: Error) => void }>
/**
 * serving: calls are answered. replacing: the thread has died, and the next one has not opened the file yet. ended: no
 * thread follows.
 */
type Phase = 'serving' | 'replacing' | 'ended'
type ReadyState = Readonly<{ promise: Promise<void>; resolve: () => void; reject: (error: Error) => void }>

const RESTART_LIMIT = 3
const RESTART_WINDOW_MS = 60_000
const RESTART_DELAY_MS = 1_000
const DEFAULT_WORKER_PATH = fileURLToPath(import.meta.resolve('#database-thread'))

const TERMINATED = 'db-worker is terminated'

export class DbWorkerClient {
  readonly #options: DbWorkerClientOptions
  readonly #log: Log
  readonly #pending = new Map<number, Pending>()
  readonly #emailsWrittenListeners = new Set<() => void>()
  #worker: Worker
  #hasThread = false
  #ready = newReadyState()
  #nextRequestId = 1
  #phase: Phase = 'serving'
  #currentUserId: string | undefined
  #restartTimes: readonly number[] = []
  #restartTimer: NodeJS.Timeout | undefined
  #reopened: (() => unknown) | undefined
  #lost: (() => void) | undefined

  constructor(options: DbWorkerClientOptions) {
    this.#options = options
    this.#log = options.logger ?? getLogger('main')
    this.#worker = this.#spawn()
  }

  get pendingRpcCount(): number {
    return this.#pending.size
  }

  get isTerminated(): boolean {
    return this.#phase !== 'serving'
  }

  get ready(): Promise<void> {
    return this.#ready.promise
  }

  /** Opens the user's file. Works while a thread is being replaced, because the restart after a crash calls it. */
  async init(userId: string): Promise<void> {
    if (this.#phase === 'ended') throw new Error(TERMINATED)
    this.#currentUserId = userId
    const { baseDir, logsDir, environmentType = 0, logger } = this.#options
    const logsDebugLines = logger !== undefined || isLogged('debug')
    if (!this.#hasThread) await this.#ready.promise
    // Posted before the thread is ready, this request waits there, and calls that follow at once find the file open.
    const opening = this.#send({ kind: 'init', baseDir, userId, logsDir, environmentType, logsDebugLines })
    await Promise.all([this.#ready.promise, opening])
  }

  async call(store: string, method: string, args: readonly unknown[]): Promise<unknown> {
    if (this.isTerminated) throw new Error(TERMINATED)
    const startedAt = performance.now()
    const queueDepth = this.#pending.size
    const record = (bytes: number) =>
      recordBoundary('db_rpc', `${store}:${method}`, performance.now() - startedAt, bytes, queueDepth)
    try {
      const result = await this.#send({ kind: 'call', store, method, args })
      record(estimatePayloadBytes(result))
      return result
    } catch (error) {
      record(0)
      throw error
    }
  }

  async closeDb(): Promise<void> {
    if (!this.isTerminated) await this.#send({ kind: 'close' })
  }

  async deleteDb(): Promise<void> {
    if (!this.isTerminated) await this.#send({ kind: 'deleteDb' })
  }

  /** Ends the thread for good. */
  async terminate(): Promise<void> {
    this.#phase = 'ended'
    clearTimeout(this.#restartTimer)
    this.#restartTimer = undefined
    // Without this, calls that wait for the next thread would wait for ever.
    if (!this.#hasThread) this.#ready.reject(new Error(TERMINATED))
    await this.#worker.terminate()
  }

  /** Sets what runs after a crash, once the file is open again. It never runs after the first opening. */
  onReopened(listener: () => unknown): void {
    this.#reopened = listener
  }

  /**
   * Sets what runs when the thread has died too often or the file is damaged: calls fail, and only a new client helps.
   */
  onLost(listener: () => void): void {
    this.#lost = listener
  }

  onEmailsWritten(listener: () => void): () => void {
    this.#emailsWrittenListeners.add(listener)
    return () => this.#emailsWrittenListeners.delete(listener)
  }

  #spawn(): Worker {
    const { workerPath = DEFAULT_WORKER_PATH, memoryLimitMb } = this.#options
    const worker = new Worker(workerPath, {
      name: 'db-worker',
      env: variablesWithCompileCache(),
      ...(memoryLimitMb ? { resourceLimits: { maxOldGenerationSizeMb: memoryLimitMb } } : {}),
    })
    worker.on('message', (message: DbWorkerResponse | DbWorkerEvent) => {
      if (message.kind === 'response') this.#handleResponse(message)
      else this.#handleEvent(message)
    })
    worker.on('error', error => this.#handleError(error as Error))
    worker.on('exit', code => this.#handleExit(code))
    this.#hasThread = true
    return worker
  }

  #send(request: Unnumbered<DbWorkerRequest>): Promise<unknown> {
    const id = this.#nextRequestId++
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { resolve, reject })
      try {
        this.#worker.postMessage({ ...request, id })
      } catch (error) {
        this.#pending.delete(id)
        reject(error as Error)
      }
    })
  }

  #handleResponse(response: DbWorkerResponse): void {
    const caller = this.#pending.get(response.id)
    if (!caller) {
      this.#log.warn('[DbClient] stray response', { id: response.id })
      return
    }
    this.#pending.delete(response.id)
    if (response.ok) caller.resolve(response.result)
    else caller.reject(toError(response.error))
  }

  #handleEvent(event: DbWorkerEvent): void {
    switch (event.event) {
      case 'ready':
        this.#ready.resolve()
        return
      case 'log':
        this.#log[event.level](...event.args)
        return
      case 'damaged':
        this.#log.error('[DbClient] the database is damaged')
        this.#lost?.()
        return
      case 'emails-written':
        for (const listener of this.#emailsWrittenListeners) this.#notify(listener)
    }
  }

  #notify(listener: () => void): void {
    try {
      listener()
    } catch (error) {
      this.#log.warn('[DbClient] emails-written subscriber threw', { msg: error })
    }
  }

  /** Fails the open calls. The thread's exit follows, and that starts the next thread. */
  #handleError(error: Error): void {
    this.#log.error('[DbClient] worker error', { msg: error.message })
    this.#loseThread(error, `db-worker crashed before ready msg:${error.message}`)
  }

  #handleExit(code: number): void {
    this.#log.info('[DbClient] worker exited', { code })
    const reason =
      code === 0
        ? 'db-worker exited cleanly with pending RPCs in-flight'
        : `db-worker exited unexpectedly code:${code}`
    this.#loseThread(new Error(reason), `db-worker exited before ready code:${code}`)
    if (this.#phase === 'ended') {
      this.#ready.reject(new Error(TERMINATED))
      this.#log.info('[DbClient] worker stopped (graceful)', { code })
      return
    }
    this.#log.warn('[DbClient] worker exited UNEXPECTEDLY', { code })
    this.#restartLater()
  }

  /** Fails the open calls. Calls that open a file from now on wait for the next thread. */
  #loseThread(error: Error, reasonBeforeReady: string): void {
    if (this.#phase === 'serving') this.#phase = 'replacing'
    if (!this.#hasThread) return
    this.#hasThread = false
    this.#ready.reject(new Error(reasonBeforeReady, { cause: error }))
    this.#ready = newReadyState()
    this.#failPending(error)
  }

  #failPending(error: Error): void {
    const callers = [...this.#pending.values()]
    this.#pending.clear()
    for (const caller of callers) caller.reject(error)
  }

  #restartLater(): void {
    const now = Date.now()
    const recent = this.#restartTimes.filter(time => now - time < RESTART_WINDOW_MS)
    if (recent.length >= RESTART_LIMIT) {
      this.#phase = 'ended'
      this.#ready.reject(new Error(TERMINATED))
      this.#log.error(
        `[DbClient] worker crashed ${RESTART_LIMIT}x within ${RESTART_WINDOW_MS / 1_000}s — not restarting; DB unavailable until re-login`,
      )
      this.#lost?.()
      return
    }
    this.#restartTimes = [...recent, now]
    const attempt = this.#restartTimes.length
    this.#restartTimer = setTimeout(() => {
      this.#restartTimer = undefined
      // The user is read only now: another one may have opened a file since the crash.
      const userId = this.#currentUserId
      this.#log.warn('[DbClient] restarting crashed worker', { attempt })
      this.#worker = this.#spawn()
      if (userId === undefined) this.#phase = 'serving'
      else void this.#reopen(userId, this.#worker)
    }, RESTART_DELAY_MS)
    this.#restartTimer.unref()
  }

  /**
   * Opens the file again. Calls keep failing until it is open: a writer must not take a refused write for a done one.
   */
  async #reopen(userId: string, worker: Worker): Promise<void> {
    try {
      await this.init(userId)
      if (this.#phase === 'ended') return
      this.#phase = 'serving'
      await this.#reopened?.()
    } catch (error) {
      if (this.#phase === 'ended') return
      this.#log.error('[DbClient] re-init after restart failed', { reason: error })
      // The thread's exit starts the next try. A thread that has exited already has done so.
      if (!this.#restartTimer && this.#worker === worker) await worker.terminate()
    }
  }
}

/** The promise handles its own rejection: nobody may be waiting for it, and an unhandled one would end the process. */
const newReadyState = (): ReadyState => {
  const state = Promise.withResolvers<void>()
  state.promise.catch(() => undefined)
  return state
}

const toError = ({ message, name, stack, code }: SerializedError): Error => {
  const error = new Error(message)
  error.name = name
  if (stack) error.stack = stack
  return code === undefined ? error : Object.assign(error, { code })
}
