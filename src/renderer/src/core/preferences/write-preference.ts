import type { IpcResult } from '#shared/types/ipc-result.ts'
import { callMainPlain, type MainCall } from '../bridge.ts'
import { i18n } from '../i18n/messages.ts'
import { showToast, withdrawFailure } from '../toasts.ts'

/**
 * Stores a preference and answers whether that has worked. Otherwise the user is told, and the caller leaves on the
 * screen what is really stored. `setting` tells apart what one field holds.
 */
export const writePreference = async (
  field: string,
  write: MainCall<boolean>,
  setting = field,
): Promise<boolean> => confirmStored(field, await callMainPlain(write), setting)

/** The second half of `writePreference`, for a caller that needs the result of the write itself. */
export const confirmStored = (field: string, result: IpcResult<boolean>, setting = field): boolean => {
  const attempt = `setting ${setting}`
  withdrawFailure(attempt)
  if (result.success && result.data === true) return true
  const key = 'settings.preferenceSaveFailed'
  showToast({ tone: 'error', text: i18n.global.t(key), logKey: `${key}:${field}`, attempt })
  return false
}
