// Reads the answer to a long poll: events, the end of a quiet wait, an invalid cursor or a missing stream.

import { text } from 'node:stream/consumers'
import { TransformStream } from 'node:stream/web'
import type { StreamResult } from '#main/foundation/http/client-options.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { isRecord, messageOf, parseRecord } from '#shared/outside-values.ts'
import { filledText, firstOf, type WireRecord, wireList, wordOf } from '#shared/read-fields.ts'
import type { NotificationSnapshot } from '#shared/types/notifications.ts'
import { MailApiError } from '../mail-api-error.ts'
import { type ChangeEvent, parseChangeEvent } from '../wire/change-event.ts'
import { parseNotificationSnapshot } from '../wire/notifications.ts'

/**
 * What both successful outcomes carry. nextStreamId is null when the body names no cursor and
 * holds no readable event, so a caller cannot count on a new position after each answer.
 */
type Page = Readonly<{ nextStreamId: string | null; notifications?: NotificationSnapshot | undefined }>

export type LongPollResult =
  | (Page & Readonly<{ kind: 'events'; events: readonly ChangeEvent[] }>)
  /** The wait ended before anything happened. */
  | (Page & Readonly<{ kind: 'heartbeat' }>)
  /** The cursor is no longer valid. */
  | Readonly<{ kind: 'reset'; reason: (typeof RESET_REASONS)[number] }>
  /** The server has no such stream. */
  | Readonly<{ kind: 'disabled'; httpStatus: number }>

/**
 * The two ways a reader is tied to its request: the signal breaks off the body, and onActivity
 * runs for each non-empty piece, which lets longPoll restart its silence timer.
 */
export type AnswerWatch = Readonly<{ signal: AbortSignal; onActivity: () => void }>

const ACTION = 'longPoll'
/**
 * Serves as both the type of a reset reason and the list checked at run time, so a word added here
 * is recognised and typed at once.
 */
const RESET_REASONS = ['cursor_expired', 'stream_reset'] as const
/**
 * Tested before the general check for 500 and above, so a 501 gives a "disabled" result instead of
 * an http_5xx error.
 */
const NOT_OFFERED: readonly number[] = [404, 405, 501]

const log = getLogger('main')

/** Reads the whole answer. Closes the connection when the signal fires. */
const readText = ({ body }: StreamResult, { signal, onActivity }: AnswerWatch): Promise<string> => {
  const noticed = new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, output) {
      // An empty piece brings no data, so it must not put off the silence deadline.
      if (piece.length > 0) onActivity()
      output.enqueue(piece)
    },
  })
  // Handing the signal to the pipe makes an abort reject the read and cancel the body. An answer
  // without a body reads as empty text.
  return body ? text(body.pipeThrough(noticed, { signal })) : Promise.resolve('')
}

/** Reads a refusal to its end, which frees the connection for the next request. */
const readRefusal = (answer: StreamResult, watch: AnswerWatch): Promise<string> =>
  readText(answer, watch).catch(() => {
    log.debug(`[MailApi] ${ACTION} refusal broke off`)
    return ''
  })

/**
 * Parses the body as a JSON object. An empty body counts as {}, while a list such as [] raises the
 * TypeError below and ends as parse_error, just like broken JSON.
 */
const readRecord = async (answer: StreamResult, watch: AnswerWatch): Promise<WireRecord> => {
  try {
    const body: unknown = JSON.parse((await readText(answer, watch)) || '{}')
    if (isRecord(body)) return body
    throw new TypeError('The body is no record')
  } catch (error) {
    // An abort also lands here as a failed read. Its own reason is rethrown first, so a cancelled
    // request is not reported as malformed JSON.
    watch.signal.throwIfAborted()
    const words = messageOf(error)
    log.warn(`[MailApi] ${ACTION} parse_failed`, { status: answer.status, message: words })
    throw new MailApiError({ message: `${ACTION}: malformed JSON body`, code: 'parse_error', cause: error })
  }
}

/**
 * Separates an outdated cursor, which is a normal result, from a real failure. The caller builds
 * the error beforehand, and it is thrown only if the code is not one of RESET_REASONS.
 */
const resetCursorOrThrow = (code: string | undefined, otherwise: MailApiError): LongPollResult => {
  const reason = wordOf(RESET_REASONS, code)
  if (!reason) throw otherwise
  log.warn(`[MailApi] ${ACTION} cursor_reset`, { reason })
  return { kind: 'reset', reason }
}

/**
 * A snapshot that cannot be parsed is logged and left out, so it does not cost the caller the
 * events of the same answer.
 */
const readNotifications = (value: unknown): NotificationSnapshot | undefined => {
  try {
    return parseNotificationSnapshot(value)
  } catch (error) {
    log.warn(`[MailApi] ${ACTION} ignored invalid notification snapshot`, error)
    return undefined
  }
}

const readPage = (body: WireRecord): LongPollResult => {
  const notifications = readNotifications(body.notifications)
  // A list under "events" wins even when it is empty; "changes" is consulted only if "events" is
  // no list.
  const told = wireList(Array.isArray(body.events) ? body.events : body.changes)
  const events = told.flatMap(event => parseChangeEvent(event) ?? [])
  const cursor = filledText(firstOf(body, 'next_stream_id', 'nextStreamId', 'cursor'))
  // The cursor named by the body comes first, then the id of the last readable event. With a
  // single event of stream_id 17 and no cursor, the result is "17".
  const nextStreamId = cursor ?? events.at(-1)?.streamId ?? null
  // Counts the raw entries, not the parsed ones. If each entry was dropped, the answer is still of
  // kind "events" with an empty list, and a warning is logged.
  if (told.length === 0) {
    log.debug(`[MailApi] ${ACTION} <- heartbeat`, { cursor: nextStreamId })
    return { kind: 'heartbeat', nextStreamId, notifications }
  }
  const words = { rawCount: told.length, cursor: nextStreamId }
  if (events.length === 0) log.warn(`[MailApi] ${ACTION} <- events_all_dropped`, words)
  else log.info(`[MailApi] ${ACTION} <- events`, { count: events.length, ...words })
  return { kind: 'events', events, nextStreamId, notifications }
}

export const readLongPollAnswer = async (
  answer: StreamResult,
  watch: AnswerWatch,
): Promise<LongPollResult> => {
  const { status: httpStatus, ok } = answer
  const httpMessage = `${ACTION} HTTP ${httpStatus}`
  if (NOT_OFFERED.includes(httpStatus)) {
    const refusal = await readRefusal(answer, watch)
    // The gateway has answered because the backend is being replaced. Its page says nothing about the
    // stream.
    if (httpStatus === 404 && !parseRecord(refusal))
      throw new MailApiError({ message: httpMessage, code: 'http_5xx' })
    log.info(`[MailApi] ${ACTION} endpoint_unavailable`, { status: httpStatus })
    return { kind: 'disabled', httpStatus }
  }
  // The text of the refusal is read but not used: the error carries just the HTTP status.
  if (httpStatus >= 500) {
    await readRefusal(answer, watch)
    throw new MailApiError({ message: httpMessage, code: 'http_5xx', httpStatus })
  }
  const body = await readRecord(answer, watch)
  const { error, status } = body
  const message = filledText(body.message)
  if (!ok) {
    const code = typeof error === 'string' ? error : undefined
    return resetCursorOrThrow(code, new MailApiError({ message: message ?? httpMessage, code, httpStatus }))
  }
  // Success means no status field at all or the number 0. Other values, the string "0" included,
  // go on to the error path below.
  if (!('status' in body) || status === 0) return readPage(body)
  // The error field takes precedence over a status given as a word. {status: 4, error: "odd"}
  // gives code "odd" and status 4, while {status: "stream_reset"} gives a reset.
  const code = [error, status].find(word => typeof word === 'string')
  return resetCursorOrThrow(
    code,
    new MailApiError({
      message: message ?? `${ACTION} non-zero status`,
      status: typeof status === 'number' ? status : -1,
      code,
    }),
  )
}
