// Keeps a few logged-in connections of an account and lends each to one operation at a time. Providers count
// logins and share their limit of connections with the user's other devices, so the pool connects one by one
// and waits after a failure.

import type { MailPriority } from '../native-imap.ts'
import { MailPoolError, NativeMailError } from '../native-mail-error.ts'

export type PooledClient = {
  readonly usable: boolean
  noop(): Promise<unknown>
  close(): void
}

/** With `fresh` the operation is the connection's first, so it has waited for the login. */
export type Acquisition = Readonly<{ waitMs: number; fresh: boolean }>

export type PoolStats = Readonly<{
  live: number
  connecting: number
  queued: number
  created: number
  reused: number
  capacity: number
}>

type Connection<Client> = {
  readonly client: Client
  /** Null while the connection is free. */
  lentAs: MailPriority | null
  /**
   * After a change of network the connection may never answer again. No operation waits for one that has
   * missed its check.
   */
  signOfLife: 'given' | 'awaited' | 'missed'
  uses: number
  lastUsedMs: number
}

type Waiter<Client> = Readonly<{
  priority: MailPriority
  serve(connection: Connection<Client>): void
  fail(failure: Error): void
}>

export const MAIL_POOL_CAPACITY = 4

const IDLE_TTL_MS = 180_000
/** Shorter than the silence after which the client closes its socket. */
const SWEEP_INTERVAL_MS = 30_000
const MAXIMUM_SILENCE_MS = 2000
const MAXIMUM_WAIT_MS = 10_000
const MAXIMUM_WAITERS = 64
const RETRY_DELAY_MS = 5000
const THROTTLED_RETRY_DELAY_MS = 60_000

const FAILURE_MESSAGES: Readonly<Record<MailPoolError['code'], string>> = {
  closed: 'The mailbox connections are closed',
  cancelled: 'The mailbox operation was cancelled',
  mailbox_busy: 'No mailbox connection is free',
}

const poolError = (code: MailPoolError['code']) => new MailPoolError(code, FAILURE_MESSAGES[code])

const isThrottle = (failure: Error): boolean =>
  failure instanceof NativeMailError && failure.code === 'provider_throttled'

export class MailConnectionPool<Client extends PooledClient> {
  readonly #connect: () => Promise<Client>
  readonly #capacity: number
  readonly #idleTtlMs: number
  readonly #backgroundLimit: number
  readonly #sweepTimer: NodeJS.Timeout
  readonly #connections = new Set<Connection<Client>>()
  /** Operations in the order of arrival. */
  readonly #waiters = new Set<Waiter<Client>>()
  /** Identifies the login that is on its way. */
  #login: symbol | undefined
  #isClosed = false
  #retryAtMs = -Infinity
  #lastFailure: Error = poolError('mailbox_busy')
  #created = 0
  #reused = 0

  constructor(connect: () => Promise<Client>, capacity = MAIL_POOL_CAPACITY, idleTtlMs = IDLE_TTL_MS) {
    this.#connect = connect
    this.#capacity = capacity
    this.#idleTtlMs = idleTtlMs
    this.#backgroundLimit = Math.max(1, Math.floor(capacity / 2))
    this.#sweepTimer = setInterval(() => this.#sweep(), SWEEP_INTERVAL_MS).unref()
  }

  /**
   * Runs an operation on a connection. The signal ends the wait for one; after that the operation has to
   * watch it itself.
   */
  async run<Result>(
    priority: MailPriority,
    operation: (client: Client) => Promise<Result>,
    signal?: AbortSignal,
    onAcquired?: (acquisition: Acquisition) => void,
  ): Promise<Result> {
    const startMs = performance.now()
    const connection = await this.#acquire(priority, signal)
    try {
      try {
        onAcquired?.({ waitMs: performance.now() - startMs, fresh: connection.uses === 1 })
      } catch {
        // A measurement that fails must not affect the operation.
      }
      this.#assertWanted(signal)
      return await operation(connection.client)
    } finally {
      connection.lentAs = null
      connection.lastUsedMs = performance.now()
      this.#drain()
    }
  }

  /**
   * Closes connections after the network was lost, since they may be dead without notice. One on which the
   * user waits continues; what the background reads is read again. New logins are allowed at once, unless
   * the provider accepts no more.
   */
  dropFree(): void {
    if (!isThrottle(this.#lastFailure)) this.#retryAtMs = -Infinity
    this.#login = undefined
    for (const connection of this.#connections) if (connection.lentAs !== 'foreground') this.#drop(connection)
    this.#drain()
  }

  close(): void {
    this.#isClosed = true
    clearInterval(this.#sweepTimer)
    for (const waiter of this.#waiters) waiter.fail(poolError('closed'))
    for (const connection of this.#connections) this.#drop(connection)
  }

  stats(): PoolStats {
    return {
      live: this.#connections.size,
      connecting: this.#login ? 1 : 0,
      queued: this.#waiters.size,
      created: this.#created,
      reused: this.#reused,
      capacity: this.#capacity,
    }
  }

  #assertWanted(signal: AbortSignal | undefined): void {
    if (this.#isClosed) throw poolError('closed')
    if (signal?.aborted) throw poolError('cancelled')
  }

  #acquire(priority: MailPriority, signal: AbortSignal | undefined): Promise<Connection<Client>> {
    this.#assertWanted(signal)
    if (this.#canOnlyFail() || this.#waiters.size >= MAXIMUM_WAITERS) throw poolError('mailbox_busy')

    const { promise, resolve, reject } = Promise.withResolvers<Connection<Client>>()
    const giveUp = (code: MailPoolError['code']) => {
      waiter.fail(poolError(code))
      this.#drain()
    }
    const cancel = () => giveUp('cancelled')
    const timer = setTimeout(() => giveUp('mailbox_busy'), MAXIMUM_WAIT_MS)
    const leaveQueue = () => {
      this.#waiters.delete(waiter)
      clearTimeout(timer)
      signal?.removeEventListener('abort', cancel)
    }
    const waiter: Waiter<Client> = {
      priority,
      serve(connection) {
        leaveQueue()
        resolve(connection)
      },
      fail(failure) {
        leaveQueue()
        reject(failure)
      },
    }
    signal?.addEventListener('abort', cancel)
    this.#waiters.add(waiter)
    this.#drain()
    return promise
  }

  #drain(): void {
    if (this.#isClosed) return
    for (const connection of this.#freeConnections()) {
      const isExpired = performance.now() - connection.lastUsedMs > this.#idleTtlMs
      if (isExpired || !connection.client.usable) this.#drop(connection)
    }
    if (this.#canOnlyFail()) for (const waiter of this.#waiters) waiter.fail(this.#lastFailure)
    for (let waiter = this.#chooseWaiter(); waiter; waiter = this.#chooseWaiter()) {
      const connection = this.#freeConnections().find(({ signOfLife }) => signOfLife === 'given')
      if (!connection) {
        const silent = this.#freeConnections().find(({ signOfLife }) => signOfLife === 'missed')
        if (silent && this.#connections.size === this.#capacity) this.#drop(silent)
        if (this.#mayConnect()) void this.#addConnection()
        return
      }
      if (connection.uses > 0) this.#reused++
      connection.uses++
      connection.lentAs = waiter.priority
      waiter.serve(connection)
    }
  }

  #chooseWaiter(): Waiter<Client> | undefined {
    const waiters = [...this.#waiters]
    const foreground = waiters.find(({ priority }) => priority === 'foreground')
    if (foreground) return foreground
    const prefetching = this.#countLentAs('prefetch')
    if (this.#countLentAs('background') + prefetching >= this.#backgroundLimit) return undefined
    return waiters.find(({ priority }) => priority === 'background' || prefetching === 0)
  }

  async #addConnection(): Promise<void> {
    const login = Symbol('login')
    this.#login = login
    try {
      const client = await this.#connect()
      if (this.#isClosed || this.#connections.size === this.#capacity) return client.close()
      this.#created++
      this.#connections.add({
        client,
        lentAs: null,
        signOfLife: 'given',
        uses: 0,
        lastUsedMs: performance.now(),
      })
    } catch (error) {
      if (this.#login !== login) return
      this.#lastFailure = error instanceof Error ? error : new Error('Mailbox connection failed')
      const delayMs = isThrottle(this.#lastFailure) ? THROTTLED_RETRY_DELAY_MS : RETRY_DELAY_MS
      this.#retryAtMs = performance.now() + delayMs
    } finally {
      if (this.#login === login) this.#login = undefined
      this.#drain()
    }
  }

  /**
   * Sends a command on each free connection, since the client's time-out for silence would also close an
   * idle one.
   */
  #sweep(): void {
    this.#drain()
    for (const connection of this.#freeConnections())
      if (connection.signOfLife === 'given') void this.#waitForSignOfLife(connection)
  }

  async #waitForSignOfLife(connection: Connection<Client>): Promise<void> {
    connection.signOfLife = 'awaited'
    const timer = setTimeout(() => {
      connection.signOfLife = 'missed'
      this.#drain()
    }, MAXIMUM_SILENCE_MS).unref()
    await connection.client.noop().catch(() => connection.client.close())
    clearTimeout(timer)
    connection.signOfLife = 'given'
    this.#drain()
  }

  #drop(connection: Connection<Client>): void {
    this.#connections.delete(connection)
    connection.client.close()
  }

  #mayConnect(): boolean {
    return !this.#login && this.#connections.size < this.#capacity && !this.#isBackingOff()
  }

  #isBackingOff(): boolean {
    return performance.now() < this.#retryAtMs
  }

  /** Whether no connection will become free, and none can be opened now. */
  #canOnlyFail(): boolean {
    const isUsable = ({ client, signOfLife }: Connection<Client>) => client.usable && signOfLife !== 'missed'
    return this.#isBackingOff() && ![...this.#connections].some(isUsable)
  }

  #freeConnections(): Connection<Client>[] {
    return [...this.#connections].filter(({ lentAs }) => lentAs === null)
  }

  #countLentAs(priority: MailPriority): number {
    return [...this.#connections].filter(({ lentAs }) => lentAs === priority).length
  }
}
