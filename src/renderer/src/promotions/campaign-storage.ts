// What the campaign keeps on this device. Local storage outlives a sign-out, so each key ends with the user's id.

import { getLogger } from '#renderer/core/logger.ts'
import { messageOf } from '#shared/outside-values.ts'

type Subject = 'snapshot' | 'modal' | 'dismissed' | 'claimDay' | 'breatheDay'

const log = getLogger('Promotion')

/** Builds a key. The last part is the user's id. */
export const storageKey = (subject: Subject, ...parts: readonly [string, ...string[]]): string =>
  [`vedovud.promo.${subject}`, ...parts].join(':')

/** Returns the stored text, or null, also when the storage cannot be read. */
export const readStored = (key: string): string | null => {
  try {
    return localStorage.getItem(key)
  } catch (error) {
    log.warn(`[Promotion] Storage not readable reason:${messageOf(error)}`)
    return null
  }
}

/** Stores a text and returns whether that has worked. */
export const writeStored = (key: string, value: string): boolean => {
  try {
    localStorage.setItem(key, value)
    return true
  } catch (error) {
    log.warn(`[Promotion] Storage not writable reason:${messageOf(error)}`)
    return false
  }
}

export const removeStored = (key: string): void => {
  try {
    localStorage.removeItem(key)
  } catch (error) {
    log.warn(`[Promotion] Storage not writable reason:${messageOf(error)}`)
  }
}
