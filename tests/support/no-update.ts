/*
 * Holds an update status with every flag false and no progress, to use or spread from.
 */
import type { UpdateStatus } from '#shared/types/update-status.ts'

export const NO_UPDATE: UpdateStatus = {
  checking: false,
  available: false,
  downloading: false,
  progress: 0,
  downloaded: false,
  installing: false,
  authRequired: false,
  authDeclined: false,
  reinstallRequired: false,
  readOnlyVolume: false,
}
