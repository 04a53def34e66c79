import { trackBuilt } from '#main/foundation/tracking/facade.ts'
import { buildEvent } from '#shared/telemetry/build-event.ts'

/** The usage events about problems during the start. */
export const BootTelemetry = {
  fallbackShow: (waitedMs: number) =>
    trackBuilt(buildEvent('app', 'app_boot_fallback_show', { waited_ms: waitedMs })),
  loadWatchdogReload: (waitedMs: number, attempt: number) =>
    trackBuilt(buildEvent('app', 'app_boot_load_reload', { waited_ms: waitedMs, attempt })),
  loadWatchdogExhausted: (waitedMs: number) =>
    trackBuilt(buildEvent('app', 'app_boot_load_exhausted', { waited_ms: waitedMs })),
  /** Sent when there was no connection during the start. */
  transportStall: (stallMs: number) =>
    trackBuilt(buildEvent('app', 'app_boot_transport_stall', { stall_ms: stallMs })),
}
