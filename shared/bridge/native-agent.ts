import { event } from './table.ts'

/** The assistant that works in the user's projects. */
export const nativeAgentTable = {
  onConnectorsChanged: event(),
} as const
