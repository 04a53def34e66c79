import { createFeatureGate } from '../feature-gate.ts'

/** Whether the assistant may sort the mail of a folder into others. */
export const { configure: configureOneClickTidyGate, isEnabled: isOneClickTidyEnabled } = createFeatureGate(
  'TidyGate',
  'one-click tidy',
)
