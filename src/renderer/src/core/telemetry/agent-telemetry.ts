import * as agentEvents from '#shared/telemetry/agent-events.ts'
import { createFacade } from '#shared/telemetry/create-facade.ts'
import { createTracker } from './use-tracking.ts'

/** What the screens of the assistant report: `messageSent` sends what `buildAgentMessageSent` builds. */
export const agentTelemetry = createFacade('Agent', agentEvents, createTracker)
