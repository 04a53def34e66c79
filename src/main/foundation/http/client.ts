// Sends nearly every request of the main process. An error status is a response that the caller reads. Only these
// throw: a lost connection, a missing network, an abort by the caller, and a retry after a sign-out.

import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { isOnline, isReachable } from '#platform/network/online-state.ts'
import type { Log } from '#shared/types/log.ts'
import { nativeWaf } from '../gateway-pass.ts'
import { getLogger } from '../logger.ts'
import { networkStart } from '../network-start.ts'
import { isOfflineForced } from '../offline-switch.ts'
import { getUserConfig } from '../user-config/store.ts'
import type { Answer } from './answer.ts'
import { attemptRequest, type Outcome, type Request } from './attempt.ts'
import {
  type CallOptions,
  type ClientOptions,
  type QueryParameters,
  type StreamOptions,
  type StreamResult,
  type TokenProvider,
  withDefaults,
} from './client-options.ts'
import { abortedByCaller, type VURaziError } from './errors.ts'
import { HttpHeaders, type RequestIdentity, standardHeaders } from './headers.ts'
import { encodePayload, type Payload } from './payload.ts'
import { redactText, redactUrlForLog, safeUrlPath } from './redact-url.ts'
import { reportAnswer, reportFailure, reportOffline, reportOpenedStream } from './reports.ts'
import { parseRetryAfterMs, retryWaitMs } from './retry-delays.ts'
import { type RequestSettings, sendRequest } from './transport.ts'
import { isTransient, networkError, offlineError } from './transport-failures.ts'

/** Methods that have the same effect when a request is sent twice. */
const REPEATABLE_METHODS: ReadonlySet<string> = new Set(['GET', 'PUT', 'DELETE'])

let lastLogId = 0

/** Create one instance for each request, or for a few whose responses are read one after the other. */
export class VURaziClient {
  readonly logId = ++lastLogId
  readonly #options: ReturnType<typeof withDefaults>
  readonly #tokenProvider: TokenProvider | undefined
  readonly #log: Log
  #requestId = ''
  #isRepeated = false
  #answer: Answer | undefined

  constructor(options: ClientOptions = {}, tokenProvider?: TokenProvider, log: Log = getLogger('main')) {
    this.#options = withDefaults(options)
    this.#tokenProvider = tokenProvider
    this.#log = log
  }

  static get isOnline(): boolean {
    return isOnline()
  }

  async get(url: string, parameters?: QueryParameters, options?: CallOptions): Promise<void> {
    return this.#run('GET', withParameters(url, parameters), undefined, undefined, options)
  }
  post(url: string, payload?: Payload, contentType?: string, options?: CallOptions): Promise<void> {
    return this.#run('POST', url, payload, contentType, options)
  }
  put(url: string, payload?: Payload, contentType?: string, options?: CallOptions): Promise<void> {
    return this.#run('PUT', url, payload, contentType, options)
  }
  patch(url: string, payload?: Payload, contentType?: string, options?: CallOptions): Promise<void> {
    return this.#run('PATCH', url, payload, contentType, options)
  }
  async delete(url: string, parameters?: QueryParameters): Promise<void> {
    return this.#run('DELETE', withParameters(url, parameters))
  }

  get ok(): boolean {
    return this.status >= 200 && this.status < 300
  }
  get status(): number {
    return this.#answer?.status ?? 0
  }
  get statusText(): string {
    return this.#answer?.statusText ?? ''
  }
  /** The address that has answered, after redirects. */
  get responseUrl(): string {
    return this.#answer?.url ?? ''
  }
  get headers(): Headers | undefined {
    return this.#answer?.headers
  }
  get data(): unknown {
    return this.#answer?.data
  }
  get dataAsText(): string {
    if (this.data === undefined || this.data instanceof Uint8Array) return ''
    return typeof this.data === 'string' ? this.data : JSON.stringify(this.data)
  }
  get responseSize(): number {
    return this.#answer?.size ?? 0
  }
  get retryAfterMs(): number | null {
    return parseRetryAfterMs(this.headers?.get('retry-after'))
  }
  /** Whether the gateway says that no server behind it has received the request. */
  get edgeNotDelivered(): boolean {
    return this.headers?.get('X-Edge-Outcome') === 'not-delivered'
  }
  /** The id of the last attempt. */
  get requestId(): string {
    return this.#requestId
  }
  /** True when an earlier attempt got no response, but may have reached the server. */
  get isRepeated(): boolean {
    return this.#isRepeated
  }

  /** Sends one request without a deadline or retries. The caller reads the response piece by piece. */
  async stream(url: string, options: StreamOptions = {}): Promise<StreamResult> {
    await this.#waitForNetwork()
    const { method = 'POST', signal } = options
    const requestId = this.#options.requestId ?? randomUUID()
    const { body, contentType } = encodePayload(options.body, options.contentType)
    const headers = this.#assembleHeaders(requestId, {
      Accept: 'text/event-stream',
      ...(contentType && { 'Content-Type': contentType }),
      ...options.headers,
    })
    const request: Request = { method, url, withAuth: this.#options.withAuth, headers, body, signal }
    this.#refuseOffline(request)
    this.#note('info', `-> stream method:${method} url:${redactUrlForLog(url)}`, requestId)
    const settings = await this.#prepare(request)
    try {
      const response = await sendRequest(url, settings)
      this.#note('info', `<- stream status:${response.status}`, requestId)
      reportOpenedStream(request, response.status)
      return {
        status: response.status,
        statusText: response.statusText,
        ok: response.ok,
        headers: new Headers([...response.headers]),
        body: response.body,
      }
    } catch (error) {
      if (signal?.aborted) throw error
      const failure = networkError(request, error)
      this.#note('error', `stream error code:${failure.code} message:${failure.message}`, requestId)
      reportFailure(request, failure, { responseComplete: false })
      throw failure
    }
  }

  async #run(
    method: string,
    url: string,
    payload?: Payload,
    wantedType?: string,
    { signal }: CallOptions = {},
  ): Promise<void> {
    await this.#waitForNetwork()
    const { maxRetries, retryDelay, withAuth } = this.#options
    const firstId = this.#options.requestId ?? randomUUID()
    const { body, contentType } = encodePayload(payload, wantedType)
    const headers = this.#assembleHeaders(firstId, contentType ? { 'Content-Type': contentType } : {})
    const request: Request = { method, url, withAuth, headers, body, signal }
    const sessionId = this.#tokenProvider?.getSessionId()
    this.#requestId = firstId
    this.#isRepeated = false
    this.#answer = undefined

    let advisedWaitMs = 0
    for (let attempt = 0; ; attempt += 1) {
      if (signal?.aborted) throw abortedByCaller()
      if (attempt > 0) {
        this.#requestId = `${firstId}_r${attempt}`
        this.#isRepeated = true
        if (headers.has(HttpHeaders.REQUEST_ID)) headers.set(HttpHeaders.REQUEST_ID, this.#requestId)
        this.#note(
          'warn',
          `Retry attempt:${attempt}/${maxRetries} method:${method} url:${redactUrlForLog(url)}`,
        )
        await pauseUnlessAborted(retryWaitMs(attempt, retryDelay, advisedWaitMs), signal)
      }
      const outcome = await this.#attempt(request, attempt, sessionId)
      if (outcome.kind === 'answer') return this.#finish(request, outcome.answer)
      if (outcome.kind === 'failure') this.#throwUnlessRetried(request, outcome.failure, attempt)
      advisedWaitMs = outcome.kind === 'serverError' ? outcome.retryAfterMs : 0
    }
  }

  async #attempt(request: Request, attempt: number, sessionId?: string | null): Promise<Outcome> {
    const { method, url } = request
    const { timeout, withBody, responseType, maxRetries } = this.#options
    if (attempt > 0) this.#refuseEndedSession(sessionId)
    this.#refuseOffline(request)
    const settings = await this.#prepare(request)
    // Checked again, because the wait for a pass can be long.
    if (attempt > 0) this.#refuseEndedSession(sessionId)
    this.#note('debug', `-> method:${method} url:${redactUrlForLog(url)}`)
    const outcome = await attemptRequest(request, settings, {
      timeoutMs: timeout,
      withBody,
      asBytes: responseType === 'binary',
      retriesServerErrors: attempt < maxRetries,
    })
    const { elapsedMs, isSlow } = outcome
    const answered = (status: number) =>
      `<- status:${status} method:${method} url:${safeUrlPath(url)} elapsed_ms:${elapsedMs}`
    const slow = isSlow ? ' slow:1' : ''
    switch (outcome.kind) {
      case 'answer': {
        const { status, size } = outcome.answer
        this.#note(status >= 400 ? 'warn' : 'info', `${answered(status)} body_size:${size}${slow}`)
        break
      }
      case 'serverError':
        this.#note('warn', `${answered(outcome.status)} retry:${attempt + 1}${slow}`)
        break
      case 'failure': {
        const { code, message } = outcome.failure
        this.#note('error', `error code:${code} elapsed_ms:${elapsedMs} message:${message}`)
      }
    }
    return outcome
  }

  #throwUnlessRetried(request: Request, failure: VURaziError, attempt: number): void {
    const { maxRetries, retryTimeouts } = this.#options
    if (attempt < maxRetries && (retryTimeouts || failure.errorCode !== 'ConnectionTimeout')) return
    const lastAttempt = maxRetries + (REPEATABLE_METHODS.has(request.method) ? 1 : 0)
    if (attempt >= lastAttempt || !isTransient(failure)) {
      reportFailure(request, failure)
      throw failure
    }
    this.#note(
      'warn',
      `transient_retry code:${failure.code} method:${request.method} url:${safeUrlPath(request.url)}`,
    )
  }

  #finish(request: Request, answer: Answer): void {
    this.#answer = answer
    if (!this.ok && this.#options.logsRefusal) {
      const type = answer.headers?.get('content-type') ?? ''
      const isText = type === '' || /text\/|application\/(json|xml)/.test(type)
      const details = isText ? `body:${redactText(this.dataAsText)}` : `content_type:${type}`
      this.#note('warn', `HTTP error status:${answer.status} ${details}`)
    }
    reportAnswer(request, answer.status, answer.data)
  }

  /**
   * Waits until connections are allowed. The user may sign out meanwhile, and the request must not be sent for the next
   * one.
   */
  async #waitForNetwork(): Promise<void> {
    const start = networkStart()
    if (!start) return
    const sessionId = this.#tokenProvider?.getSessionId()
    await start
    this.#refuseEndedSession(sessionId)
  }

  /** The headers are built once, so a retry would carry the session of a user who has signed out meanwhile. */
  #refuseEndedSession(sessionId: string | null | undefined): void {
    if (!sessionId || sessionId === this.#tokenProvider?.getSessionId()) return
    this.#note('info', 'Retry dropped, the session has ended')
    throw abortedByCaller()
  }

  #refuseOffline(request: Request): void {
    if (!isOfflineForced() && isReachable(request.url)) return
    reportOffline(request)
    throw offlineError(request)
  }

  #assembleHeaders(requestId: string, ofCall: Readonly<Record<string, string>>): Headers {
    const { withStandardHeaders, withAuth, headers: ofClient } = this.#options
    const sources = [
      withStandardHeaders ? standardHeaders(this.#identity(requestId)) : {},
      withAuth ? this.#sessionCookie() : {},
      ofClient ?? {},
      ofCall,
    ]
    const headers = new Headers()
    for (const source of sources) for (const [name, value] of Object.entries(source)) headers.set(name, value)
    return headers
  }

  #identity(requestId: string): RequestIdentity {
    const { clientId = storedClientId(), timestamp = Math.floor(Date.now() / 1000) } = this.#options
    return { clientId, requestId, timestampS: timestamp }
  }

  #sessionCookie(): Readonly<Record<string, string>> {
    const sessionId = this.#tokenProvider?.getSessionId()
    if (sessionId) return { Cookie: `session_id=${sessionId}` }
    this.#log.warn(`[HTTP] #${this.logId} No session_id available for auth request`)
    return {}
  }

  /** Called for each attempt, because a pass is valid for a short time only. */
  async #prepare({ method, url, headers, body, signal }: Request): Promise<RequestSettings> {
    const { redirect } = this.#options
    const settings = { method, headers: Object.fromEntries(headers), body, signal, redirect }
    return process.env.VEDOVUD_NATIVE_WAF === '0' ? settings : nativeWaf.prepare(url, settings, sendRequest)
  }

  #note(level: keyof Log, words: string, requestId = this.#requestId): void {
    this.#log[level](`[HTTP] #${this.logId} [${requestId}] ${words}`)
  }
}

const withParameters = (address: string, parameters: QueryParameters = {}): string => {
  const entries = Object.entries(parameters).filter(([, value]) => value !== undefined)
  if (entries.length === 0) return address
  const url = new URL(address)
  for (const [name, value] of entries) url.searchParams.set(name, String(value))
  return url.href
}

const storedClientId = (): string => {
  try {
    return getUserConfig().clientId
  } catch {
    return 'unknown'
  }
}

const pauseUnlessAborted = async (ms: number, signal: AbortSignal | undefined): Promise<void> => {
  try {
    await pause(ms, undefined, { signal })
  } catch {
    throw abortedByCaller()
  }
}
