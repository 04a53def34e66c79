import { trackBuilt } from '#main/foundation/tracking/facade.ts'
import { buildEvent } from '#shared/telemetry/build-event.ts'

/** What the usage reports hear of a start that does not go as it should. */
export const BootTelemetry = {
  fallbackShow: (waitedMs: number) =>
    trackBuilt(buildEvent('app', 'app_boot_fallback_show', { waited_ms: waitedMs })),
  loadWatchdogReload: (waitedMs: number, attempt: number) =>
    trackBuilt(buildEvent('app', 'app_boot_load_reload', { waited_ms: waitedMs, attempt })),
  loadWatchdogExhausted: (waitedMs: number) =>
    trackBuilt(buildEvent('app', 'app_boot_load_exhausted', { waited_ms: waitedMs })),
  /** The connection did not come up while the application started. */
  transportStall: (stallMs: number) =>
    trackBuilt(buildEvent('app', 'app_boot_transport_stall', { stall_ms: stallMs })),
}
