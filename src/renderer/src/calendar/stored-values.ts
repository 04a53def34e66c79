// What the user has chosen for the calendar in this window, as JSON. Most of it outlives a sign-out.

import { getLogger } from '#renderer/core/logger.ts'
import { messageOf } from '#shared/outside-values.ts'

const PREFIX = 'vedovud.calendar.'

export const STORED_NAMES = {
  visibility: 'visibility',
  defaultVisibility: 'defaultVisibility',
  colleagues: 'colleagues',
  holidays: 'holidays',
  disabledAccounts: 'disabledAccounts',
} as const

const log = getLogger('Calendar')

/** Null when nothing readable is stored. */
export const readStoredValue = (name: string): unknown => {
  try {
    return JSON.parse(localStorage.getItem(PREFIX + name) ?? 'null')
  } catch {
    log.warn(`[Calendar] stored value unreadable name:${name}`)
    return null
  }
}

/** A switch is stored as 1 or 0. */
export const storeValue = (name: string, value: unknown): void => {
  try {
    localStorage.setItem(PREFIX + name, JSON.stringify(typeof value === 'boolean' ? Number(value) : value))
  } catch (error) {
    log.warn(`[Calendar] value not stored name:${name} reason:${messageOf(error)}`)
  }
}

/** Of all that is stored, what names the calendars and colleagues of the user. The next one must not find it. */
export const forgetStoredUser = (): void => {
  for (const name of [STORED_NAMES.visibility, STORED_NAMES.defaultVisibility, STORED_NAMES.colleagues])
    try {
      localStorage.removeItem(PREFIX + name)
    } catch (error) {
      log.warn(`[Calendar] stored value not removed name:${name} reason:${messageOf(error)}`)
    }
}
