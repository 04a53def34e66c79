// Codes of changes that are refused before anything is queued. The code is the whole message of the error,
// so that it survives the way to the windows, which know their own words for it.

import { recordOf, textOf } from '#shared/outside-values.ts'

/** Group mailboxes allow only reading and answering. */
export const GROUP_OP_UNSUPPORTED_CODE = 'GROUP_OP_UNSUPPORTED'

/** Snoozed mail can be neither moved nor removed. */
export const SNOOZE_IMMOVABLE_CODE = 'SNOOZED_MAIL_IMMOVABLE'

export const SNOOZE_DISABLED_CODE = 'SNOOZE_DISABLED'

const CODES = [GROUP_OP_UNSUPPORTED_CODE, SNOOZE_IMMOVABLE_CODE, SNOOZE_DISABLED_CODE] as const

/** Returns null for every other failure. */
export const refusalCodeOf = (error: unknown): (typeof CODES)[number] | null => {
  const message = typeof error === 'object' && error && 'message' in error ? error.message : error
  return CODES.find(code => code === message) ?? null
}

export const isGroupOpUnsupportedError = (error: unknown): boolean =>
  refusalCodeOf(error) === GROUP_OP_UNSUPPORTED_CODE

/**
 * Codes of changes that an IMAP server can't do. Unlike the refusals above, they come only when the change
 * is tried.
 */
export const IMAP_UNSUPPORTED_CODES = ['unsupported'] as const

/** Finds such a code in a code, a message or an error. In a message it counts only as a whole word. */
export const imapUnsupportedCodeOf = (error: unknown): (typeof IMAP_UNSUPPORTED_CODES)[number] | null => {
  const { code, message } = recordOf(error)
  const words = textOf(message ?? error).split(/[^\p{L}\p{N}_]+/u)
  const findAmong = (values: readonly unknown[]) =>
    IMAP_UNSUPPORTED_CODES.find(known => values.includes(known))
  return findAmong([code]) ?? findAmong(words) ?? null
}
