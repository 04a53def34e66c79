import { type Clock, systemClock } from '#main/foundation/clock.ts'
import { sendRequest } from '#main/foundation/http/transport.ts'
import { describeFailure } from '#main/foundation/http/transport-failures.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { Log } from '#shared/types/log.ts'
import type { NetworkProbe } from './network-gate.ts'

/** Must be shorter than the gate's watchdog. */
const PROBE_FETCH_TIMEOUT_MS = 5_000

let probeCount = 0

/**
 * Any answer proves the network, whatever its status. The request uses the connections and the proxy of the HTTP
 * client, but not the client itself, which would report it to the gate as traffic.
 */
export const createNetFetchProbe = (
  getBaseUrl: () => string,
  logger?: Log,
  clock: Clock = systemClock,
): NetworkProbe => {
  const log = taggedLog('[NetProbe]', logger)
  return async signal => {
    let url: string
    try {
      url = withCacheBuster(getBaseUrl(), clock.now())
    } catch (error) {
      log.warn('target resolve failed', { msg: error })
      return { kind: 'network' }
    }
    if (signal.aborted) return { kind: 'network' }
    const timeout = new AbortController()
    const cancelTimeout = clock.startTimer(PROBE_FETCH_TIMEOUT_MS, () => timeout.abort())
    try {
      const { status } = await sendRequest(url, {
        method: 'HEAD',
        headers: { 'Cache-Control': 'no-store' },
        signal: AbortSignal.any([signal, timeout.signal]),
      })
      log.info('ok', { status })
      return { kind: 'ok' }
    } catch (error) {
      if (timeout.signal.aborted) {
        log.warn('timeout', { afterMs: PROBE_FETCH_TIMEOUT_MS })
        return { kind: 'timeout' }
      }
      log.warn('transport failure', { msg: describeFailure(error) })
      return { kind: 'network' }
    } finally {
      cancelTimeout()
    }
  }
}

const withCacheBuster = (url: string, now: number): string =>
  `${url}${url.includes('?') ? '&' : '?'}_vdvprobe=${now.toString(36)}-${(++probeCount).toString(36)}`
