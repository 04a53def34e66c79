/*
 * Wraps the builders from `mail-events.ts` in a facade whose operations build an event, hand it to
 * a tracker and turn a thrown error into a warning. `MailTelemetry` is the instance bound to the
 * tracking service and the main log.
 */
import { getLogger } from '#main/foundation/logger.ts'
import { trackingService } from '#main/foundation/tracking/service.ts'
import { createFacade } from '#shared/telemetry/create-facade.ts'
import * as mailEvents from '#shared/telemetry/mail-events.ts'
import type { Log } from '#shared/types/log.ts'

type Track = (name: string, properties: Readonly<Record<string, unknown>>) => void

/** Sends all telemetry about mail. Its errors never reach the caller. */
export const createMailTelemetry = (track: Track, log: Pick<Log, 'warn'>) =>
  createFacade('Mail', mailEvents, (build, operation) => (...input) => {
    // The event's name is known only once `build` has returned. A failing builder is therefore
    // logged under the operation, and a failing tracker under the event.
    let name = operation
    try {
      const event = build(...input)
      name = event.name
      track(event.name, event.properties)
    } catch (error) {
      log.warn('[MailTelemetry] Emit failed', { event: name, reason: error })
    }
  })

/** `action` sends the event that `buildMailAction` builds. */
export const MailTelemetry = createMailTelemetry(
  (name, properties) => trackingService.track(name, properties),
  getLogger('main'),
)
