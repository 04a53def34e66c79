// Tracks the writes that have changed raw unread counts, or are about to, and are not booked yet. While there is one,
// the cache and the ledger disagree, so readers of both wait.

import type { Log } from '#shared/types/log.ts'

type CommitHold = Readonly<{ accountId: string; timer: NodeJS.Timeout }>

type RawWritesOptions = Readonly<{
  logger: Log
  holdMaxMs: number
  /** Called when a write has begun or ended. */
  onChange: () => void
}>

export class RawWrites {
  readonly #options: RawWritesOptions
  /**
   * A hold ends on release, on expiry or on reset. A fence has no timer, so a write that never
   * calls its end function keeps the cache unquiet until a reset.
   */
  readonly #holds = new Map<string, CommitHold>()
  readonly #fences = new Set<symbol>()
  readonly #waiters = new Set<(isQuiescent: boolean) => void>()

  constructor(options: RawWritesOptions) {
    this.#options = options
  }

  holdCommit(opId: string, accountId: string): void {
    // A repeated hold of the same operation keeps the first timer, so it cannot push the expiry
    // back.
    if (this.#holds.has(opId)) return
    const { logger, holdMaxMs, onChange } = this.#options
    const expire = () => {
      logger.warn('[UnreadLedger] Commit hold expired', { opId, holdMs: holdMaxMs })
      this.releaseCommit(opId)
    }
    this.#holds.set(opId, { accountId, timer: setTimeout(expire, holdMaxMs).unref() })
    onChange()
  }

  /**
   * Does nothing for an unknown operation, so a release that comes after the hold has expired
   * reports no second end.
   */
  releaseCommit(opId: string): void {
    clearTimeout(this.#holds.get(opId)?.timer)
    if (this.#holds.delete(opId)) this.#noteEnd()
  }

  releaseCommitsOf(accountId: string): void {
    for (const [opId, hold] of this.#holds) if (hold.accountId === accountId) this.releaseCommit(opId)
  }

  isCommitHeld(opId: string): boolean {
    return this.#holds.has(opId)
  }

  /**
   * Returns the function that ends the write. Each call has its own symbol, so overlapping writes
   * end separately, and ending one twice, or after a reset, changes nothing.
   */
  begin(): () => void {
    const fence = Symbol('raw write')
    this.#fences.add(fence)
    this.#options.onChange()
    return () => {
      if (this.#fences.delete(fence)) this.#noteEnd()
    }
  }

  isQuiescent(): boolean {
    return this.#holds.size === 0 && this.#fences.size === 0
  }

  /**
   * Resolves to true once no write is left, or to false after the longest wait. It never rejects.
   */
  waitForQuiescence(maxWaitMs: number): Promise<boolean> {
    if (this.isQuiescent()) return Promise.resolve(true)
    return new Promise(resolve => {
      const settle = (isQuiescent: boolean) => {
        clearTimeout(timer)
        this.#waiters.delete(settle)
        resolve(isQuiescent)
      }
      const timer = setTimeout(settle, maxWaitMs, false).unref()
      this.#waiters.add(settle)
    })
  }

  reset(): void {
    for (const { timer } of this.#holds.values()) clearTimeout(timer)
    this.#holds.clear()
    this.#fences.clear()
    this.#noteEnd()
  }

  /**
   * The callback runs before the check, so if it begins another write, the waiters go on waiting.
   */
  #noteEnd(): void {
    this.#options.onChange()
    if (this.isQuiescent()) for (const settle of this.#waiters) settle(true)
  }
}
