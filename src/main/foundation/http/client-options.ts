import type { ReadableStream } from 'node:stream/web'
import type { Payload } from './payload.ts'

export type ClientOptions = Readonly<{
  /** Added to every request. Only the headers of a single call replace them. */
  headers?: Readonly<Record<string, string>>
  /** Sends the session, and reports when the backend refuses it. */
  withAuth?: boolean
  /** How long the server may be silent: before it answers, and between two parts of the answer. */
  timeout?: number
  withStandardHeaders?: boolean
  requestId?: string
  clientId?: string
  /** Seconds since the epoch. */
  timestamp?: number
  maxRetries?: number
  retryDelay?: number
  retryTimeouts?: boolean
  /** When false, a successful response is not read. */
  withBody?: boolean
  /** False when a refusal may quote a secret from the request. */
  logsRefusal?: boolean
  redirect?: 'follow' | 'manual' | 'error'
  /** "binary" returns a successful response as bytes. */
  responseType?: 'auto' | 'binary'
}>

export type TokenProvider = Readonly<{ getSessionId(): string | null }>
export type CallOptions = Readonly<{ signal?: AbortSignal | undefined }>
export type QueryParameters = Readonly<Record<string, unknown>>

export type StreamOptions = CallOptions &
  Readonly<{
    method?: string
    body?: Payload
    contentType?: string
    headers?: Readonly<Record<string, string>>
  }>

export type StreamResult = Readonly<{
  status: number
  statusText: string
  ok: boolean
  headers: Headers
  /** Null when the response has no body. */
  body: ReadableStream<Uint8Array> | null
}>

/** Fills in the defaults, also for options that are given as undefined. */
export const withDefaults = (options: ClientOptions) => ({
  ...options,
  withAuth: options.withAuth ?? false,
  timeout: options.timeout ?? 15_000,
  withStandardHeaders: options.withStandardHeaders ?? true,
  maxRetries: options.maxRetries ?? 0,
  retryDelay: options.retryDelay ?? 500,
  retryTimeouts: options.retryTimeouts ?? true,
  withBody: options.withBody ?? true,
  logsRefusal: options.logsRefusal ?? true,
  redirect: options.redirect ?? 'follow',
  responseType: options.responseType ?? 'auto',
})
