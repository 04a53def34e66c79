import type { ReadableStream } from 'node:stream/web'
import type { Payload } from './payload.ts'

export type ClientOptions = Readonly<{
  /** Added to every request, over all others but those of the call. */
  headers?: Readonly<Record<string, string>>
  /** Sends the sign-in session, and reports when the backend refuses it. */
  withAuth?: boolean
  /** How long the other side may be silent: before it answers, and between two pieces of the answer. */
  timeout?: number
  withStandardHeaders?: boolean
  requestId?: string
  clientId?: string
  /** Seconds since the epoch. */
  timestamp?: number
  maxRetries?: number
  retryDelay?: number
  retryTimeouts?: boolean
  /** Off, a successful answer is not read. */
  withBody?: boolean
  /** Off when a refusal may quote a secret that the request holds. */
  logsRefusal?: boolean
  redirect?: 'follow' | 'manual' | 'error'
  /** "binary" keeps a successful answer as bytes. */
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
  /** Null for an empty body. */
  body: ReadableStream<Uint8Array> | null
}>

/** Callers hand on options of their own, so one that is undefined counts as not given. */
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
