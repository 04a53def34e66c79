import type { IpcResult } from '#shared/types/ipc-result.ts'
import { callMainPlain, type MainCall } from '../bridge.ts'
import { i18n } from '../i18n/messages.ts'
import { dismissToast, showToast } from '../toasts.ts'

/** The notice that a setting was not stored, by setting. It stays until the user has tried again. */
const failureToasts = new Map<string, string>()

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
  dismissToast(failureToasts.get(setting) ?? '')
  if (result.success && result.data === true) return true
  const key = 'settings.preferenceSaveFailed'
  failureToasts.set(
    setting,
    showToast({ tone: 'error', text: i18n.global.t(key), logKey: `${key}:${field}` }),
  )
  return false
}
