/*
 * Times one turn at a time in shared closure state, where a start time of 0 means that no turn is
 * being timed.
 */
import { agentTelemetry } from '#renderer/core/telemetry/agent-telemetry.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { turnResultFromReason } from './turn-result.ts'

const TASK = 'ai_agent_task'
const surface = 'agent_chat'

/** Reports in usage events how the turns of a conversation end, and how long they take. */
export const createTurnReport = () => {
  let startedAtMs = 0
  let turnIndex = 0
  return {
    accepted(): void {
      // A turn accepted before the previous one has ended restarts the clock, but starts no second
      // funnel.
      if (startedAtMs === 0) featureFunnel.start(TASK, { surface })
      startedAtMs = Date.now()
      turnIndex += 1
    },
    refused(): void {
      turnIndex += 1
      agentTelemetry.turnCompleted({ result: 'error', durationMs: 0, errorType: 'client', turnIndex })
    },
    ended(reason: string | undefined): void {
      // Without this, an end with no accepted turn, as after `forget`, would report a duration
      // counted from 1970.
      if (startedAtMs === 0) return
      const result = turnResultFromReason(reason)
      agentTelemetry.turnCompleted({ result, durationMs: Date.now() - startedAtMs, turnIndex })
      if (result === 'success') featureFunnel.ok(TASK, { surface })
      else featureFunnel.fail(TASK, { surface, reason: result === 'stopped' ? 'cancelled' : result })
      startedAtMs = 0
    },
    forget(): void {
      startedAtMs = 0
    },
  }
}
