// Sends the requests for calendars in the name of the signed-in user. An answer is a record with the payload, or one
// whose "status" says that the request has failed.

import { VURaziClient } from '#main/foundation/http/client.ts'
import type { CallOptions, ClientOptions, QueryParameters } from '#main/foundation/http/client-options.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import type { Payload } from '#main/foundation/http/payload.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { isRecord, messageOf } from '#shared/outside-values.ts'
import { omitUndefined, recordOf, type WireRecord, wireText } from '#shared/read-fields.ts'
import { CalendarApiError } from './errors.ts'
import type { ImapCalendars } from './imap-calendars.ts'

type RequestOptions = Pick<ClientOptions, 'timeout' | 'headers' | 'responseType' | 'logsRefusal'> &
  CallOptions
/** `timeoutMs` is for requests that take longer than most. */
export type ReadOptions = Readonly<{ signal?: AbortSignal; timeoutMs?: number }>
type Body = Readonly<{ query?: QueryParameters; body?: Payload }>
type Verb = (client: VURaziClient, call: CallOptions) => Promise<void>

/** A client whose single request has ended. */
export type FinishedRequest = Pick<VURaziClient, 'status' | 'ok' | 'data'>

const LOGGED_MESSAGE_LENGTH = 120

const log = getLogger('main')

type LogValue = string | number | boolean | null | undefined

/** Logs one line, such as "[CalendarApi] listCalendars count:3". */
export const logCall = (
  level: 'info' | 'warn',
  words: string,
  values: Readonly<Record<string, LogValue>> = {},
): void => {
  const pairs = Object.entries(values).map(([key, value]) => ` ${key}:${value}`)
  log[level](`[CalendarApi] ${words}${pairs.join('')}`)
}

/**
 * Sends one request, and turns a failure into a `CalendarApiError`. An answer is no failure, whatever its HTTP status.
 */
const _send = async (request: () => Promise<void>, action: string): Promise<void> => {
  try {
    await request()
  } catch (error) {
    if (error instanceof Error && error.name === 'AbortError') {
      logCall('info', `${action} aborted`)
      throw error
    }
    const message = messageOf(error)
    if (error instanceof VURaziError) {
      const { code, status } = error
      logCall('warn', `${action} http_failed`, {
        code,
        status: status ?? -1,
        message: message.slice(0, LOGGED_MESSAGE_LENGTH),
      })
      throw new CalendarApiError(message, status, code, error)
    }
    log.error(`[CalendarApi] ${action} unexpected_error`, error)
    throw new CalendarApiError(message, -1, 'NetworkError', error)
  }
}

/** Reads an envelope, for callers that check the HTTP status themselves. All others use `readAnswer`. */
export const _unwrap = (body: unknown, action: string): WireRecord => {
  if (!isRecord(body)) {
    logCall('warn', `${action} unexpected_response_shape`, { type: kindOf(body) })
    throw new CalendarApiError(`${action}: server returned non-object`)
  }
  const { status } = body
  if (status === undefined || status === null || status === 0) return body
  throw refusal(body, action, typeof status === 'number' ? status : -1)
}

const kindOf = (value: unknown): string => {
  if (value === null) return 'null'
  return Array.isArray(value) ? 'list' : typeof value
}

const refusal = (envelope: WireRecord, action: string, status: number): CalendarApiError =>
  new CalendarApiError(wireText(envelope.message) || `${action} failed`, status, codeOf(envelope))

export const codeOf = ({ error_code: errorCode, error }: WireRecord): string | undefined =>
  [errorCode, error].find(code => typeof code === 'string')

/**
 * Returns the envelope of a successful request. Throws also for a failure without an envelope, such as a validation
 * error.
 */
export const readAnswer = ({ ok, status, data }: FinishedRequest, action: string): WireRecord => {
  const envelope = _unwrap(data, action)
  if (!ok) throw refusal(envelope, action, status)
  return envelope
}

type FinishedDeletion = FinishedRequest & Pick<VURaziClient, 'isRepeated'>

export const isNotFound = ({ data }: FinishedRequest): boolean =>
  /(^|_)not_found$/.test(codeOf(recordOf(data)) ?? '')

/**
 * Whether the event was already deleted by the first of two requests: after a lost connection the HTTP client sends a
 * DELETE again.
 */
export const isDeletedBefore = (client: FinishedDeletion): boolean => client.isRepeated && isNotFound(client)

export const readDeletion = (client: FinishedDeletion, action: string): WireRecord =>
  isDeletedBefore(client) ? {} : readAnswer(client, action)

export const _envelopeData = ({ data }: WireRecord): WireRecord => recordOf(data)

/** Returns the payload, which some answers have beside the status instead of under `data`. */
export const payloadOf = (envelope: WireRecord): WireRecord =>
  isRecord(envelope.data) ? envelope.data : envelope

export const requestOptions = ({ signal, timeoutMs }: ReadOptions) =>
  omitUndefined({ signal, timeout: timeoutMs })

export const eventPath = (eventId: string, rest = ''): string =>
  `/api/ai-calendar/events/${encodeURIComponent(eventId)}${rest}`

/**
 * Creates the transport. It never asks for retries, because a second POST would create a second event. After a lost
 * connection the HTTP client itself repeats a GET, PUT or DELETE once.
 */
export const createCalendarTransport = ({ auth, environment }: BackendAccess) => {
  const _newClient = (options: Omit<RequestOptions, 'signal'>): VURaziClient =>
    new VURaziClient({ ...options, withAuth: true, withStandardHeaders: true }, auth)

  const _absolute = (path: string, query: QueryParameters = {}): string => {
    const url = new URL(environment.getURL(path))
    for (const [name, value] of Object.entries(query))
      if (value !== undefined) url.searchParams.set(name, String(value))
    return url.href
  }

  const run = async (
    action: string,
    { signal, ...options }: RequestOptions,
    verb: Verb,
  ): Promise<VURaziClient> => {
    const client = _newClient(options)
    await _send(() => verb(client, { signal }), action)
    return client
  }

  return {
    /** Lets a caller find out later whether somebody else has signed in meanwhile. */
    sessionId: () => auth.getSessionId(),
    /** The address of the pages that other people can open. */
    webOrigin: () => environment.getURL(''),
    get: (action: string, path: string, query?: QueryParameters, options: RequestOptions = {}) =>
      run(action, options, (client, call) => client.get(_absolute(path, query), undefined, call)),
    post: (action: string, path: string, { query, body }: Body, options: RequestOptions = {}) =>
      run(action, options, (client, call) => client.post(_absolute(path, query), body, undefined, call)),
    put: (action: string, path: string, { query, body }: Body, options: RequestOptions = {}) =>
      run(action, options, (client, call) => client.put(_absolute(path, query), body, undefined, call)),
    patch: (action: string, path: string, { query, body }: Body, options: RequestOptions = {}) =>
      run(action, options, (client, call) => client.patch(_absolute(path, query), body, undefined, call)),
    delete: (
      action: string,
      path: string,
      query?: QueryParameters,
      options: Omit<RequestOptions, 'signal'> = {},
    ) => run(action, options, client => client.delete(_absolute(path, query))),
  }
}

export type CalendarTransport = ReturnType<typeof createCalendarTransport>

/** What all files of the calendar's client share. */
export type CalendarApi = Readonly<{ transport: CalendarTransport; imapCalendars?: ImapCalendars }>
