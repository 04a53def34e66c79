// Checks and defaults for the fields of a record on its way into the database.

import { accountEmailFromAccountId, isImapAccountId } from '#shared/mail/account-ids.ts'
import { addressSet } from '#shared/mail/addresses.ts'
import { IMAP_MESSAGE_REF_PREFIX } from '#shared/mail/message-ids.ts'
import { isRecord, listOf } from '#shared/outside-values.ts'
import { type IncomingEmail, toIsoDate } from './email-record.ts'

/** Days after the last write until a cached message may be deleted. */
const RETENTION_CONFIG = { defaultRetentionDays: 90, starredRetentionDays: 180 } as const

/** Fields with a draft's content. While the composer has unsaved text, nothing else may change them. */
export const CONTENT_PATCH_KEYS: ReadonlySet<string> = new Set([
  'subject',
  'body',
  'html_body',
  'htmlBody',
  'text_body',
  'textBody',
  'snippet',
  'from',
  'from_addr',
  'fromAddr',
  'sender',
  'to',
  'cc',
  'bcc',
  'toRecipients',
  'ccRecipients',
  'bccRecipients',
  'to_recipients',
  'cc_recipients',
  'bcc_recipients',
  'date',
  'received_time',
  'receivedAt',
  'timestamp',
])

export const _patchTouchesContent = (patch: IncomingEmail): boolean =>
  Object.keys(patch).some(key => CONTENT_PATCH_KEYS.has(key))

/**
 * Converts a value for a column, since the database takes only text, numbers and null. One odd value would
 * undo the whole page that came with it.
 */
export const columnText = (value: unknown): string | null => {
  if (typeof value === 'string') return value
  if (typeof value === 'number' || typeof value === 'boolean') return String(value)
  return value instanceof Date ? toIsoDate(value) : null
}

export const calculateExpiryIso = (email: IncomingEmail, nowMs: number): string => {
  const { defaultRetentionDays, starredRetentionDays } = RETENTION_CONFIG
  const expiry = new Date(nowMs)
  expiry.setDate(expiry.getDate() + (email.isStarred ? starredRetentionDays : defaultRetentionDays))
  return expiry.toISOString()
}

/** Returns 0 for a text that is no date. */
export const parseDateMs = (iso: string | null | undefined): number => Date.parse(iso ?? '') || 0

/** Rounds down to a whole number within the limits. Anything that is no number gives the lower one. */
export const clamp = (value: number, lowest: number, highest: number): number =>
  Math.min(Math.max(Math.floor(value) || lowest, lowest), highest)

type EmailItem = Readonly<{ email: IncomingEmail; folders: readonly string[] }>

/** Recognises a record with its folders: a list of messages may also hold bare records. */
export const isEmailItem = (value: unknown): value is EmailItem =>
  isRecord(value) && isRecord(value.email) && Array.isArray(value.folders)

/** Returns the folders of a message. Null leaves it where it is. */
export const resolveFoldersForWrite = (
  email: Readonly<{ folderId?: unknown }>,
  folders: readonly string[] | null | undefined,
): readonly string[] | null => {
  if (folders !== undefined) return folders
  return typeof email.folderId === 'string' && email.folderId ? [email.folderId] : null
}

export const _normaliseFolderIdList = (...sources: readonly unknown[]): readonly string[] =>
  sources
    .flatMap(source => listOf(source as readonly unknown[]))
    .filter((folderId): folderId is string => typeof folderId === 'string' && folderId !== '')

export const _normaliseFolderIdSet = (...sources: readonly unknown[]): ReadonlySet<string> =>
  new Set(_normaliseFolderIdList(...sources))

/** Starts the ids of messages that an IMAP server knows. */
export const SERVER_SIDE_IMAP_ID = `${IMAP_MESSAGE_REF_PREFIX}v2:`

/** Whether the user has sent the message from this very account. */
export const isOwnImapMessage = (email: Readonly<{ accountId: string; from?: string | null }>): boolean => {
  if (!isImapAccountId(email.accountId)) return false
  const ownAddress = accountEmailFromAccountId(email.accountId).toLowerCase()
  return ownAddress !== '' && addressSet([email.from]).has(ownAddress)
}
