/*
 * Forwards a page's events to the tracking service and marks the app as active after an
 * interaction. Both answer in the envelope, so a tracking error becomes a failure result.
 */
import type { TrackingService } from '#main/foundation/tracking/service.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type TrackingServices = Readonly<{ tracking: Pick<TrackingService, 'track' | 'markAppActive'> }>

export const trackingHandlers = ({ tracking }: TrackingServices) =>
  ({
    event: (_window, name, properties) => answer(() => tracking.track(name, properties)),
    activeInteraction: () => answer(() => tracking.markAppActive('interaction')),
  }) satisfies HandlersOf<'tracking'>
