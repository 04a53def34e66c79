import { createFeatureGate } from '../feature-gate.ts'

/** Whether the assistant may judge the results of the user's searches. */
export const { configure: configureZaraSemanticSearchGate, isEnabled: isZaraSemanticSearchEnabled } =
  createFeatureGate('ZaraSearchGate', 'semantic search')
