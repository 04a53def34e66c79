/*
 * Writes one error line to the main log for a failed bridge call, naming its channel and the
 * reason.
 */
import { getLogger } from '#main/foundation/logger.ts'
import { channelOf } from '#shared/bridge/table.ts'
import type { BridgeTables } from '#shared/bridge/tables.ts'
import { messageOf } from '#shared/outside-values.ts'

/** `details` is written as "key:value" words. */
export const logFailedCall = (
  namespace: keyof BridgeTables,
  operation: string,
  error: unknown,
  details?: string,
): void => {
  // Absent details are filtered out below, so they leave no gap.
  const words = [channelOf(namespace, operation), 'failed', details, `reason:${messageOf(error)}`]
  getLogger('main').error(`[Bridge] ${words.filter(Boolean).join(' ')}`)
}
