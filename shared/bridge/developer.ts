import { plainOperation } from './table.ts'

/** Tools for developers. They return null in the application that users install. */
export const developerTable = {
  /** Whether the application behaves as if there were no network. */
  isOfflineForced: plainOperation<[], boolean | null>(),
  /** Returns the state then in effect. */
  forceOffline: plainOperation<[isOn: boolean], boolean | null>(),
} as const
