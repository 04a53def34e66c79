import { createTracker } from '#renderer/core/telemetry/use-tracking.ts'
import { eventsOf } from '#shared/telemetry/build-event.ts'

/** Reports what the user does in the card for a calendar action. */
export const trackCard = createTracker(eventsOf('calendar'))
