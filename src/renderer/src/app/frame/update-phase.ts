/*
 * Reduces the flags of an update, several of which can be set together, to the single phase to
 * show.
 */
import type { UpdateStatus } from '#shared/types/update-status.ts'

export type UpdatePhase =
  | 'checking'
  | 'latest'
  | 'readOnly'
  | 'ready'
  | 'downloading'
  | 'error'
  | 'reinstall'
  | 'availableAuth'
  | 'available'

/** Chooses what the user should know first about an update. */
export const resolveUpdatePhase = (
  status: UpdateStatus | undefined,
  isCheckingByHand: boolean,
): UpdatePhase => {
  // The first match wins, so the order is the rule: with downloaded and error both set, the result
  // is 'ready'.
  if (isCheckingByHand) return 'checking'
  if (!status) return 'latest'
  if (status.readOnlyVolume) return 'readOnly'
  if (status.downloaded) return 'ready'
  if (status.downloading) return 'downloading'
  if (status.error) return 'error'
  if (status.available && status.reinstallRequired) return 'reinstall'
  if (status.available && status.authRequired) return 'availableAuth'
  if (status.available) return 'available'
  // A background check shows only when there is nothing else to tell.
  return status.checking ? 'checking' : 'latest'
}
