// Stores the position in the change stream. It moves once the owner has taken a wake, so events that were lost to a
// failed pull or a crash come again. A database that fails never stops the stream.

import type { Tracker } from '#main/foundation/tracking/facade.ts'
import type { Log } from '#shared/types/log.ts'
import type { SqliteStorageProxy } from '../../database/store-proxies.ts'

export const LONG_POLL_CURSOR_SCOPE = 'mail'
const UNCONSUMED_WARN_AT = 3

export type WakeReason = 'events' | 'reset'

/** "no_target": no registered account matched the wake. */
export type WakeVerdict = 'consumed' | 'not_consumed' | 'no_target'

export type CursorStorage = Pick<
  SqliteStorageProxy,
  'getLongPollCursor' | 'saveLongPollCursor' | 'deleteLongPollCursor'
>

type Wake = Readonly<{ reason: WakeReason; nextStreamId: string | null }>

type CursorOptions = Readonly<{
  storage: CursorStorage
  logger: Log
  track: Tracker['track']
  forceAdvanceAt: number
}>

export class StreamCursor {
  readonly #options: CursorOptions
  #unconsumedStreak = 0
  /**
   * The position of the stream when the database could not store it, as on a full disk. Asked from the stored place,
   * the server would repeat its answer at once, for ever.
   */
  #unsaved: Readonly<{ cursor: string | undefined }> | undefined

  constructor(options: CursorOptions) {
    this.#options = options
  }

  async read(): Promise<string | undefined> {
    if (this.#unsaved) return this.#unsaved.cursor
    const row = await this.#tryStorage('readCursor', storage =>
      storage.getLongPollCursor(LONG_POLL_CURSOR_SCOPE),
    )
    return row?.cursor
  }

  settleHeartbeat(nextStreamId: string | null): Promise<void> {
    return this.#advance({ reason: 'events', nextStreamId })
  }

  async settleWake(wake: Wake, verdict: WakeVerdict): Promise<void> {
    if (verdict === 'not_consumed') return this.#settleUnconsumed(wake)
    if (verdict === 'no_target') {
      const { logger, track } = this.#options
      logger.warn('[LongPoll] wake had no fan-out target, advancing cursor', { reason: wake.reason })
      track('sync_longpoll_no_target', { reason: wake.reason })
    }
    await this.#advance(wake)
  }

  /**
   * Moves on after too many failed wakes: one account that keeps failing must not hold up the events of all others for
   * good.
   */
  async #settleUnconsumed(wake: Wake): Promise<void> {
    const { logger, track, forceAdvanceAt } = this.#options
    const { reason, nextStreamId } = wake
    const streak = ++this.#unconsumedStreak
    if (streak < forceAdvanceAt) {
      if (streak === UNCONSUMED_WARN_AT) logger.warn('[LongPoll] cursor stalled', { streak, reason })
      return
    }
    if (reason === 'events' && !nextStreamId) {
      logger.warn('[LongPoll] cursor stalled', { streak, nextStreamId: 'absent', cannotForce: 1 })
      return
    }
    logger.warn('[LongPoll] forcing cursor advance', { streak, reason })
    track('sync_longpoll_cursor_forced', { reason, streak })
    await this.#advance(wake)
  }

  async #advance({ reason, nextStreamId }: Wake): Promise<void> {
    this.#unconsumedStreak = 0
    if (reason === 'events' && !nextStreamId) return
    const cursor = (reason === 'events' && nextStreamId) || undefined
    const isStored = await this.#tryStorage(cursor ? 'writeCursor' : 'clearCursor', async storage => {
      if (cursor) await storage.saveLongPollCursor(LONG_POLL_CURSOR_SCOPE, cursor)
      else await storage.deleteLongPollCursor(LONG_POLL_CURSOR_SCOPE)
      return true
    })
    this.#unsaved = isStored ? undefined : { cursor }
  }

  async #tryStorage<Result>(name: string, call: (storage: CursorStorage) => Promise<Result>) {
    try {
      return await call(this.#options.storage)
    } catch (error) {
      this.#options.logger.warn(`[LongPoll] ${name} failed`, { message: error })
      return undefined
    }
  }
}
