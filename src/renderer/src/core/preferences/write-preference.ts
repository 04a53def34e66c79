import { i18n } from '../i18n/messages.ts'
import { showToast } from '../toasts.ts'

/**
 * Stores a preference and answers whether that has worked. Otherwise the user is told, and the caller leaves on the
 * screen what is really stored.
 */
export const writePreference = async (
  field: string,
  write: () => Promise<unknown> | undefined,
): Promise<boolean> => {
  if (await isStored(write)) return true
  const key = 'settings.preferenceSaveFailed'
  showToast({ tone: 'error', text: i18n.global.t(key), logKey: `${key}:${field}` })
  return false
}

const isStored = async (write: () => Promise<unknown> | undefined): Promise<boolean> => {
  try {
    return (await write()) === true
  } catch {
    return false
  }
}
