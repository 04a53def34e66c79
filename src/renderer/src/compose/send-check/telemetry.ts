import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { SEND_CHECK_MODELS } from '#shared/send-check/constants.ts'
import type { GivenProperties } from '#shared/telemetry/build-event.ts'
import type { SendCheckAction } from './session-contract.ts'

type Step = 'started' | 'succeeded' | 'failed' | 'stale' | 'override' | 'dismissed' | 'action'

export const sendCheckTelemetry = (
  step: Step | `rule_preview_${Step}` | `simulation_${Step}` | 'rules_saved',
  { model, ...properties }: GivenProperties = {},
): void =>
  track(`compose_send_check_${step}`, {
    domain: 'compose',
    event_version: 1,
    ...properties,
    ...(SEND_CHECK_MODELS.some(known => known === model) && { model }),
  })

export const sendCheckActionTelemetry = (action: SendCheckAction): void =>
  sendCheckTelemetry('action', { action })
