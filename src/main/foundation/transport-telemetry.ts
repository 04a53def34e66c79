/*
 * Turns facts about certificates, proxies and agent connections into usage events. Each method
 * maps its arguments to the property names of one event, builds it with buildEvent and hands it to
 * trackBuilt. Nothing is returned or kept here, so a caller gets no word of what became of the
 * event.
 */
import type { TrustOutcome } from '#platform/network/certificates.ts'
import { buildEvent } from '#shared/telemetry/build-event.ts'
import { checkedCode, rounded } from '#shared/telemetry/values.ts'
import { trackBuilt } from './tracking/facade.ts'

/** The features that open sockets without the HTTP client. */
export type SocketSurface = 'agent_qev' | 'voice_realtime'

/**
 * Shared by success and failure, so that both events carry a duration and proxy status that can be
 * compared.
 */
type Attach = Readonly<{
  durationMs: number
  /** Whether the last attempt used a proxy. */
  proxyStatus: string
}>

/** Sends usage events about how connections leave this machine. */
export const TransportTelemetry = {
  systemCaMerged({ result, baseCount, systemCount, mergedCount, durationMs }: TrustOutcome): void {
    const counts = { base_count: baseCount, system_count: systemCount, merged_count: mergedCount }
    trackBuilt(buildEvent('app', 'app_system_ca_merged', { result, ...counts, duration_ms: durationMs }))
  },

  proxyResolveFailed(surface: SocketSurface): void {
    trackBuilt(buildEvent('app', 'app_proxy_resolve_failed', { surface }))
  },

  agentAttachSucceeded({ durationMs, proxyStatus }: Attach): void {
    const properties = { duration_ms: rounded(durationMs), proxy_status: proxyStatus }
    trackBuilt(buildEvent('agent', 'agent_attach_succeeded', properties))
  },

  // The code may be missing and goes through checkedCode, while the reason is passed on as given.
  agentAttachFailed(attach: Attach & Readonly<{ reason: string; errorCode?: string | undefined }>): void {
    trackBuilt(
      buildEvent('agent', 'agent_attach_failed', {
        reason: attach.reason,
        error_code: checkedCode(attach.errorCode),
        duration_ms: rounded(attach.durationMs),
        proxy_status: attach.proxyStatus,
      }),
    )
  },
}
