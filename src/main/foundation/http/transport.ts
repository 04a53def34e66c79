import { fetch, type RequestInit, type Response } from 'undici'
import { connectionsFor } from './connections.ts'

export type RequestSettings = Readonly<{
  method?: string
  headers: Readonly<Record<string, string>>
  body?: RequestInit['body']
  signal?: AbortSignal | undefined
  redirect?: 'follow' | 'manual' | 'error'
}>

export type SendRequest = (url: string, settings: RequestSettings) => Promise<Response>

/** The only cookies that travel are those in the settings. */
export const sendRequest: SendRequest = async (url, settings) =>
  fetch(url, {
    ...settings,
    signal: settings.signal ?? null,
    credentials: 'omit',
    dispatcher: await connectionsFor(url),
  })
