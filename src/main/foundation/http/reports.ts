// Reports the end of each request to the observers and the usage events.

import { isRecord } from '#shared/outside-values.ts'
import { envProvider } from '../env-provider.ts'
import { isProviderAttributedBody } from '../provider-outage.ts'
import type { VURaziError } from './errors.ts'
import { isLoggedOutAnswer } from './logged-out.ts'
import {
  type NetworkSignal,
  notifyNetObserver,
  notifyUnauthorizedObserver,
  trackRequest,
} from './observers.ts'
import { safeUrlPath } from './redact-url.ts'
import { shortFailure } from './transport-failures.ts'

/**
 * `withAuth` is passed on with each signal, and without it no 401 is reported as a lost sign-in.
 */
export type ReportedRequest = Readonly<{ method: string; url: string; withAuth: boolean }>

export const reportAnswer = (request: ReportedRequest, status: number, data: unknown): void => {
  const { method, withAuth } = request
  const isSuccess = status >= 200 && status < 300
  // The body is examined only from 500 up, so a 400 with a provider code is not marked.
  const providerAttributed = status >= 500 && isProviderAttributedBody(data)
  // Spreading `false` adds nothing, so the key is absent instead of false.
  const signal = { ...signalOf(status), ...(providerAttributed && { providerAttributed }) }
  notifyNetObserver({ ...signal, ...(withAuth && isSuccess && outlineOf(data)) }, withAuth)
  if (withAuth && status === 401) notifyUnauthorizedObserver('http_401')
  // A success status can still carry a logged-out answer, so the body has to be checked as well.
  if (withAuth && isSuccess && isLoggedOutAnswer(data)) notifyUnauthorizedObserver('not_logged_in')
  // Redirects count here too: a 304 has the signal kind "ok" but still sends this event.
  if (!isSuccess) track(request, 'error_http_status', { status, method })
}

/** A stream is reported when it opens, because only its caller reads the content. */
export const reportOpenedStream = ({ withAuth }: ReportedRequest, status: number): void => {
  notifyNetObserver({ ...signalOf(status), responseComplete: false }, withAuth)
  if (withAuth && status === 401) notifyUnauthorizedObserver()
}

export const reportFailure = (
  request: ReportedRequest,
  failure: VURaziError,
  details: Pick<NetworkSignal, 'responseComplete'> = {},
): void => {
  const isTimeout = failure.errorCode === 'ConnectionTimeout'
  if (isTimeout) track(request, 'error_http_timeout', { timeout_ms: failure.timeout, method: request.method })
  else track(request, 'error_http_network', { error: shortFailure(failure.cause) })
  // The details come last and may add that the response was incomplete.
  notifyNetObserver({ kind: isTimeout ? 'timeout' : 'network', ...details }, request.withAuth)
}

export const reportOffline = (request: ReportedRequest): void =>
  track(request, 'error_network_offline', { method: request.method })

/** Tells whether the response is a record. Undefined for files and other texts. */
const outlineOf = (data: unknown): Pick<NetworkSignal, 'isRecord'> => {
  // An HTML page where data was expected counts as evidence against a record. Other texts give an
  // empty object, which leaves the question open.
  if (typeof data === 'string') return /^\s*<(!doctype|html)/i.test(data) ? { isRecord: false } : {}
  return isRecord(data) && !(data instanceof Uint8Array) ? { isRecord: true } : {}
}

const signalOf = (status: number): NetworkSignal => {
  // The highest range is tested first: 503 gives "http5xx", 404 gives "http4xx", and 302 gives
  // "ok".
  if (status >= 500) return { kind: 'http5xx', status }
  return { kind: status >= 400 ? 'http4xx' : 'ok', status }
}

/** Sends a usage event, but none about the upload of usage events itself. */
const track = (
  { url }: ReportedRequest,
  name: string,
  properties: Readonly<Record<string, unknown>>,
): void => {
  // Without this check, a failed upload of events would create another event to upload.
  if (!url.startsWith(envProvider.getTrackingURL()))
    trackRequest(name, { url_path: safeUrlPath(url), ...properties })
}
