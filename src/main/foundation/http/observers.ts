// Reports every request to three observers: the usage events, the watch over the network while a mailbox is open, and
// the watch over the session. Observers cannot change the result of a request.

import { getLogger } from '../logger.ts'

export type NetworkSignal = Readonly<{
  kind: 'ok' | 'http4xx' | 'http5xx' | 'timeout' | 'network'
  status?: number
  /** True when the mail provider has caused the error, and not the backend. */
  providerAttributed?: boolean
  /** False for a stream, which was only opened so far. */
  responseComplete?: boolean
  /**
   * False when a page has come instead of the backend's record, as from a hotel's network before its guest has signed
   * in there.
   */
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
