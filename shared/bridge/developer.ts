import { plainOperation } from './table.ts'

/** Answers null in the application that users install. */
export const developerTable = {
  /** Whether the application behaves as if there were no network. */
  isOfflineForced: plainOperation<[], boolean | null>(),
  /** Answers what then holds. */
  forceOffline: plainOperation<[isOn: boolean], boolean | null>(),
} as const
