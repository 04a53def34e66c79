// Stores which drafts still lack a file. If the application ends before the upload, the next start reports them.

import { getLogger } from '#renderer/core/logger.ts'
import { messageOf } from '#shared/outside-values.ts'

const PREFIX = 'vedovud.mail.unfinishedUpload:'

const log = getLogger('MailWorkspace')

/** Notes an upload. Call the returned function once the file is in the draft, or no longer wanted. */
export const recordUnfinishedUpload = (userId: string, subject: string): (() => void) => {
  const key = `${PREFIX}${crypto.randomUUID()}:${userId}`
  try {
    localStorage.setItem(key, subject)
  } catch (error) {
    log.warn(`[MailWorkspace] unfinished upload not noted reason:${messageOf(error)}`)
  }
  return () => localStorage.removeItem(key)
}

/**
 * Returns the subjects of the drafts that lack a file, and forgets them. Drafts that were open at a quit are noted
 * twice, but returned once.
 */
export const takeUnfinishedUploads = (userId: string): readonly string[] => {
  const keys = Object.keys(localStorage).filter(key => key.startsWith(PREFIX) && key.endsWith(`:${userId}`))
  const subjects = keys.map(key => localStorage.getItem(key) ?? '')
  for (const key of keys) localStorage.removeItem(key)
  return [...new Set(subjects)]
}
