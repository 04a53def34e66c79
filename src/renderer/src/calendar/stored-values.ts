// Reads and writes the calendar's choices in the window's local storage, as JSON. Most of them outlive a sign-out.

import { useEventListener } from '@vueuse/core'
import { getLogger } from '#renderer/core/logger.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { LogoutReason } from '#shared/types/session.ts'

const PREFIX = 'vedovud.calendar.'

export const STORED_NAMES = {
  userId: 'userId',
  visibility: 'visibility',
  defaultVisibility: 'defaultVisibility',
  colleagues: 'colleagues',
  holidays: 'holidays',
  disabledAccounts: 'disabledAccounts',
} as const

const log = getLogger('Calendar')

/** Returns null when nothing readable is stored. */
export const readStoredValue = (name: string): unknown => {
  try {
    return JSON.parse(localStorage.getItem(PREFIX + name) ?? 'null')
  } catch {
    log.warn(`[Calendar] stored value unreadable name:${name}`)
    return null
  }
}

/** Stores a value. Booleans are written as 1 or 0. */
export const storeValue = (name: string, value: unknown): void => {
  try {
    localStorage.setItem(PREFIX + name, JSON.stringify(typeof value === 'boolean' ? Number(value) : value))
  } catch (error) {
    log.warn(`[Calendar] value not stored name:${name} reason:${messageOf(error)}`)
  }
}

/**
 * Calls `readAgain` when another window has changed one of the values: every window has its own calendar, but they
 * share the storage.
 */
export const onStoredElsewhere = (names: readonly string[], readAgain: () => void): void => {
  useEventListener('storage', ({ key }) => {
    if (names.some(name => key === PREFIX + name)) readAgain()
  })
}

/** Removes the values that name the user's calendars and colleagues, so that the next user does not find them. */
const forgetStoredUser = (): void => {
  const { userId, visibility, defaultVisibility, colleagues } = STORED_NAMES
  for (const name of [userId, visibility, defaultVisibility, colleagues])
    try {
      localStorage.removeItem(PREFIX + name)
    } catch (error) {
      log.warn(`[Calendar] stored value not removed name:${name} reason:${messageOf(error)}`)
    }
}

/**
 * Forgets the user's values when they signed out themselves. After a session that the server ended, mostly the same
 * user signs in again; `updateStoredUser` then decides.
 */
export const forgetUserAfterLogout = (reason: LogoutReason): void => {
  if (reason === 'user_initiated') forgetStoredUser()
}

/**
 * Runs after each sign-in, and forgets the stored values if somebody else has signed in. That can happen without a
 * sign-out before, since a session also ends while the application is closed. Where no keychain keeps the session, the
 * same user signs in at every start.
 */
export const updateStoredUser = (userId: string | null): void => {
  if (userId && readStoredValue(STORED_NAMES.userId) === userId) return
  forgetStoredUser()
  storeValue(STORED_NAMES.userId, userId)
}
