// Three places of the application hear of every request: the usage reports, the watch over the network while a
// mailbox is open, and the watch over the session. What they do never changes a request's result.

import { getLogger } from '../logger.ts'

export type NetworkSignal = Readonly<{
  kind: 'ok' | 'http4xx' | 'http5xx' | 'timeout' | 'network'
  status?: number
  /** The answer blames the mail provider, not the backend. */
  providerAttributed?: boolean
  /** False for a stream, which was only opened. */
  responseComplete?: boolean
  /** False for a page where the backend would answer with a record: a hotel's network wants its guest to sign in. */
  isRecord?: boolean | undefined
}>

export type TrackingDelegate = Readonly<{
  track(name: string, properties: Readonly<Record<string, unknown>>): void
}>
export type NetObserver = (signal: NetworkSignal, withAuth: boolean) => void
export type UnauthorizedObserver = (reason?: 'http_401' | 'not_logged_in') => void

let trackingDelegate: TrackingDelegate | null = null
let netObserver: NetObserver | null = null
let unauthorizedObserver: UnauthorizedObserver | null = null

export const setVURaziTrackingDelegate = (delegate: TrackingDelegate | null): void => {
  trackingDelegate = delegate
}
export const setVURaziNetObserver = (observer: NetObserver | null): void => {
  netObserver = observer
}
export const setVURaziUnauthorizedObserver = (observer: UnauthorizedObserver | null): void => {
  unauthorizedObserver = observer
}

export const trackRequest = (name: string, properties: Readonly<Record<string, unknown>>): void =>
  notifySafely('tracking', () => trackingDelegate?.track(name, properties))

export const notifyNetObserver: NetObserver = (signal, withAuth) =>
  notifySafely('network', () => netObserver?.(signal, withAuth))

export const notifyUnauthorizedObserver: UnauthorizedObserver = reason =>
  notifySafely('unauthorized', () => unauthorizedObserver?.(reason))

const notifySafely = (name: string, notify: () => void): void => {
  try {
    notify()
  } catch (error) {
    getLogger('main').warn('[HTTP] observer failed', { observer: name }, error)
  }
}
