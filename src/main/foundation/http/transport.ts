import { Agent, fetch, type RequestInit, type Response } from 'undici'

export type RequestSettings = Readonly<{
  method?: string
  headers: Readonly<Record<string, string>>
  body?: RequestInit['body']
  signal?: AbortSignal | undefined
  redirect?: 'follow' | 'manual' | 'error'
}>

export type SendRequest = (url: string, settings: RequestSettings) => Promise<Response>

// No time-out of the library: a stream may be silent for as long as it likes, and every other request has a deadline.
// One request a connection, so that a lost one costs no other request and its error names the cause.
const connections = new Agent({ headersTimeout: 0, bodyTimeout: 0, connect: { timeout: 0 }, allowH2: false })

export const sendRequest: SendRequest = (url, settings) =>
  fetch(url, { ...settings, signal: settings.signal ?? null, credentials: 'omit', dispatcher: connections })
