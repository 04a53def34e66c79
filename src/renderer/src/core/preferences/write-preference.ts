import type { IpcResult } from '#shared/types/ipc-result.ts'
import { callMainPlain, type MainCall } from '../bridge.ts'
import { i18n } from '../i18n/messages.ts'
import { showToast } from '../toasts.ts'

/**
 * Stores a preference and returns whether that has worked. If not, the user is told, and the caller goes on showing
 * what is really stored.
 */
export const writePreference = async (field: string, write: MainCall<boolean>): Promise<boolean> =>
  confirmStored(field, await callMainPlain(write))

/** The second half of `writePreference`, for a caller that needs the result of the write itself. */
export const confirmStored = (field: string, result: IpcResult<boolean>): boolean => {
  if (result.success && result.data === true) return true
  const key = 'settings.preferenceSaveFailed'
  showToast({ tone: 'error', text: i18n.global.t(key), logKey: `${key}:${field}` })
  return false
}
