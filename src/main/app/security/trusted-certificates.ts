import { perfSpan } from '#main/diagnostics/main-spans.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { TransportTelemetry } from '#main/foundation/transport-telemetry.ts'
import { trustSystemAuthorities } from '#platform/network/certificates.ts'

/**
 * Trusts the certificates that are installed on this machine. Companies often add their own, without which no request
 * would pass their gateway.
 */
export const installSystemCATrust = (): void => {
  const outcome = trustSystemAuthorities()
  const { result, baseCount, systemCount, mergedCount, durationMs, reason } = outcome
  const counts = `base:${baseCount} system:${systemCount} merged:${mergedCount}`
  const line = `[Boot] Trust store result:${result} ${counts} elapsed_ms:${durationMs}${reason ? ` reason:${reason.slice(0, 160)}` : ''}`
  const isExpected = result === 'merged' || result === 'no_system_certs'
  getLogger('main')[isExpected ? 'info' : 'warn'](line)
  perfSpan.record('boot.system_ca', durationMs)
  TransportTelemetry.systemCaMerged(outcome)
}
