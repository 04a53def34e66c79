import type { TrustOutcome } from '#platform/network/certificates.ts'
import { buildEvent } from '#shared/telemetry/build-event.ts'
import { trackEvent } from './tracking/facade.ts'

/** What the usage reports hear of the ways on which connections leave this machine. */
export const TransportTelemetry = {
  systemCaMerged({ result, baseCount, systemCount, mergedCount, durationMs }: TrustOutcome): void {
    const counts = { base_count: baseCount, system_count: systemCount, merged_count: mergedCount }
    const event = buildEvent('app', 'app_system_ca_merged', { result, ...counts, duration_ms: durationMs })
    trackEvent(event.name, event.properties)
  },
}
