// Stores what a user has chosen or begun on this device. Local storage outlives a sign-out, so each key ends with the
// user's id.

import { getLogger } from '#renderer/core/logger.ts'
import { messageOf } from '#shared/outside-values.ts'

type Choice =
  | 'accountScope'
  | 'agentPictures'
  | 'completedTodos'
  | 'inboxCategories'
  | 'openNames'
  | 'returnedSends'
  | 'snoozePreset'

const log = getLogger('EmailStore')

const keyOf = (choice: Choice, userId: string): string => `vedovud.mail.${choice}:${userId}`

/** Null when nothing readable is stored. */
export const readStoredChoice = (choice: Choice, userId: string | null): unknown => {
  try {
    return userId && JSON.parse(localStorage.getItem(keyOf(choice, userId)) ?? 'null')
  } catch {
    log.warn(`[EmailStore] stored choice unreadable choice:${choice}`)
    return null
  }
}

export const storeChoice = (choice: Choice, userId: string | null, value: unknown): void => {
  try {
    if (userId) localStorage.setItem(keyOf(choice, userId), JSON.stringify(value))
  } catch (error) {
    log.warn(`[EmailStore] choice not stored choice:${choice} reason:${messageOf(error)}`)
  }
}
