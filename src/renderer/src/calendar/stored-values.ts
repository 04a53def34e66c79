// What the user has chosen for the calendar in this window, as JSON. Most of it outlives a sign-out.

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

/** Each window has a calendar of its own, and all of them store their choices in the same place. */
export const onStoredElsewhere = (names: readonly string[], readAgain: () => void): void => {
  useEventListener('storage', ({ key }) => {
    if (names.some(name => key === PREFIX + name)) readAgain()
  })
}

/** Of all that is stored, what names the calendars and colleagues of the user. The next one must not find it. */
const forgetStoredUser = (): void => {
  const { userId, visibility, defaultVisibility, colleagues } = STORED_NAMES
  for (const name of [userId, visibility, defaultVisibility, colleagues])
    try {
      localStorage.removeItem(PREFIX + name)
    } catch (error) {
      log.warn(`[Calendar] stored value not removed name:${name} reason:${messageOf(error)}`)
    }
}

/** A session that the server has ended is mostly begun anew by the same user: the next sign-in tells. */
export const endStoredUser = (reason: LogoutReason): void => {
  if (reason === 'user_initiated') forgetStoredUser()
}

/**
 * After a sign-in. It is often the same user, at every start where no keychain keeps the session. Somebody else can come
 * without a sign-out before: a session also ends while the application is closed.
 */
export const keepStoredUser = (userId: string | null): void => {
  if (userId && readStoredValue(STORED_NAMES.userId) === userId) return
  forgetStoredUser()
  storeValue(STORED_NAMES.userId, userId)
}
