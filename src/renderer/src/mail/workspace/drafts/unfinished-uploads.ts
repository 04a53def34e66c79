// The application can end before a file has come into its draft. Local storage then tells the next start of it.

import { getLogger } from '#renderer/core/logger.ts'
import { messageOf } from '#shared/outside-values.ts'

const PREFIX = 'vedovud.mail.unfinishedUpload:'

const log = getLogger('MailWorkspace')

/** Call what it answers once the file is in the draft, or no longer wanted. */
export const noteUnfinishedUpload = (userId: string, subject: string): (() => void) => {
  const key = `${PREFIX}${crypto.randomUUID()}:${userId}`
  try {
    localStorage.setItem(key, subject)
  } catch (error) {
    log.warn(`[MailWorkspace] unfinished upload not noted reason:${messageOf(error)}`)
  }
  return () => localStorage.removeItem(key)
}

/** Returns the subjects of the drafts that lack a file, and forgets them. Those open at a quit are noted twice. */
export const takeUnfinishedUploads = (userId: string): readonly string[] => {
  const keys = Object.keys(localStorage).filter(key => key.startsWith(PREFIX) && key.endsWith(`:${userId}`))
  const subjects = keys.map(key => localStorage.getItem(key) ?? '')
  for (const key of keys) localStorage.removeItem(key)
  return [...new Set(subjects)]
}
