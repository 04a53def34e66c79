// Sends one request for the stream of changes in all accounts that the backend serves. The backend holds it
// until something happens. Nothing is repeated here: the caller decides when to ask again.

import { abortedByCaller, VURaziError } from '#main/foundation/http/errors.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { MailApi } from '../mail-api.ts'
import { notificationDevice } from '../settings/notification-device.ts'
import { _send } from '../transport/transport.ts'
import { type AnswerWatch, type LongPollResult, readLongPollAnswer } from './long-poll-answer.ts'

export type LongPollParams = Readonly<{
  /** The cursor of the previous answer. */
  lastStreamId?: string | null | undefined
  /** How long the server may hold the request. */
  blockMs?: number | undefined
  /**
   * Version of the last notification snapshot, empty if there is none yet. When absent, no notifications are
   * requested.
   */
  notificationCursor?: string | undefined
  limit?: number | undefined
  signal?: AbortSignal | undefined
}>

type Deadlines = Readonly<{
  /** Time for the start of the answer, after the server's own wait. */
  graceMs: number
  /** Time between two pieces of an answer that has started. */
  silenceMs: number
}>

const PATH = '/api/vu-zodar/poll/mail'
const ACTION = 'longPoll'
const NO_CURSOR = '0-0'
const DEFAULT_BLOCK_MS = 25_000
const SHOWN_CURSOR_LENGTH = 40

const log = getLogger('main')

/** Returns how long the server really waits: between 1 and 30 seconds, whatever the request says. */
const clampHoldMs = (blockMs: number): number => Math.min(Math.max(blockMs, 1000), 30_000)

const queryOf = ({ lastStreamId, blockMs, notificationCursor, limit }: LongPollParams): URLSearchParams =>
  new URLSearchParams({
    cursor: lastStreamId || NO_CURSOR,
    timeout_ms: String(blockMs ?? DEFAULT_BLOCK_MS),
    ...(notificationCursor !== undefined && {
      notification_cursor: notificationCursor,
      ...notificationDevice(),
    }),
    ...(limit !== undefined && { limit: String(limit) }),
  })

export const longPolls = (
  { transport }: Pick<MailApi, 'transport'>,
  { graceMs, silenceMs }: Deadlines = { graceMs: 10_000, silenceMs: 10_000 },
) => {
  const ask = async (params: LongPollParams, watch: AnswerWatch): Promise<LongPollResult> => {
    const query = queryOf(params)
    const shownCursor = params.lastStreamId?.slice(0, SHOWN_CURSOR_LENGTH) || '-'
    log.debug(`[MailApi] ${ACTION} ->`, { cursor: shownCursor, timeoutMs: query.get('timeout_ms') })
    const client = transport._newClient()
    const options = { method: 'GET', headers: { Accept: 'application/json' }, signal: watch.signal }
    const answer = await _send(() => client.stream(`${transport.urlOf(PATH)}?${query}`, options), ACTION)
    watch.onActivity()
    return readLongPollAnswer(answer, watch)
  }

  return {
    async longPoll(params: LongPollParams = {}): Promise<LongPollResult> {
      const { signal: caller, blockMs = DEFAULT_BLOCK_MS } = params
      if (caller?.aborted) throw abortedByCaller()
      const request = new AbortController()
      const { promise: ended, reject } = Promise.withResolvers<never>()
      const end = (reason: Error): void => {
        reject(reason)
        request.abort(reason)
      }
      const giveUp = () => end(abortedByCaller())
      const startTimer = (timeout: number) =>
        setTimeout(() => end(timedOut(transport.urlOf(PATH), timeout)), timeout)

      let timer = startTimer(clampHoldMs(blockMs) + graceMs)
      const onActivity = () => {
        clearTimeout(timer)
        if (!request.signal.aborted) timer = startTimer(silenceMs)
      }
      caller?.addEventListener('abort', giveUp)
      try {
        return await Promise.race([ended, ask(params, { signal: request.signal, onActivity })])
      } finally {
        clearTimeout(timer)
        caller?.removeEventListener('abort', giveUp)
      }
    },
  }
}

const timedOut = (url: string, timeout: number): VURaziError =>
  new VURaziError('ConnectionTimeout', 'Mail long-poll timed out', {
    code: 'ETIMEDOUT',
    method: 'GET',
    url,
    timeout,
  })
