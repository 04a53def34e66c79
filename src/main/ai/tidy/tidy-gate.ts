import { createFeatureGate } from '../feature-gate.ts'

/** Whether the assistant may sort a folder's mail into others. */
export const { configure: configureOneClickTidyGate, isEnabled: isOneClickTidyEnabled } = createFeatureGate(
  'TidyGate',
  'one-click tidy',
)
