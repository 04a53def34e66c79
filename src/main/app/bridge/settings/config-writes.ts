/*
 * Turns the outcome of a preference write into a boolean, and logs and tracks a failure on the
 * way.
 */
import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import type { ConfigWriteOutcome, UserConfig } from '#shared/types/user-config.ts'

const log = getLogger('main')

/** Returns whether the preference was written. If not, the window informs its user. */
export const settleConfigWrite = async (
  field: keyof UserConfig,
  write: Promise<ConfigWriteOutcome>,
): Promise<boolean> => {
  // Only a resolved outcome is handled here: if the promise rejects, so does the caller's.
  const outcome = await write
  if (outcome.ok) return true
  // An empty class becomes 'unknown' as well.
  const errorClass = outcome.errorClass || 'unknown'
  log.error('[Config] config write failed', { field, errorClass })
  trackEvent('settings_preference_write_failed', { field, error_class: errorClass })
  return false
}
