// What usage events carry in place of exact counts, ids and texts.

import { digestOf } from '#shared/digest.ts'
import { GROUP_FOLDER_PREFIX } from '#shared/mail/folder-ids.ts'
import { type FolderKey, folderKeyOfName } from '#shared/mail/folders.ts'
import { type ImapProfile, isImapSmtpProfileToken } from '#shared/mail/imap-profiles.ts'

const BUCKETS = [
  [0, '0'],
  [1, '1'],
  [5, '2-5'],
  [10, '6-10'],
  [20, '11-20'],
  [50, '21-50'],
  [100, '51-100'],
  [500, '101-500'],
] as const

export const bucketCount = (count: number): string => BUCKETS.find(([most]) => count <= most)?.[1] ?? '501+'

export const rounded = (value: number | undefined): number | undefined =>
  value === undefined ? undefined : Math.round(value)

export const roundedFromZero = (value: number | null | undefined): number | undefined =>
  typeof value === 'number' ? Math.max(0, Math.round(value)) : undefined

/**
 * Hashes an id, so that events of one account or message can be told from those of another, and nothing
 * else.
 */
export const shortHash = (id: string | null | undefined): string | undefined =>
  id ? digestOf(id).toHex().slice(0, 12) : undefined

/** Hashes the folder unless it is a well-known one: on IMAP the id is the name that the user has given it. */
export const folderForLog = (folderId: string): string =>
  folderKeyOfName(folderId) ? folderId : (shortHash(folderId) ?? '-')

export const folderTypeOf = (
  folderId: string | null | undefined,
): FolderKey | 'group' | 'aggregate' | 'custom' | undefined => {
  if (!folderId) return undefined
  if (String(folderId).startsWith(GROUP_FOLDER_PREFIX)) return 'group'
  if (String(folderId).startsWith('aggregate:')) return 'aggregate'
  return folderKeyOfName(folderId) ?? 'custom'
}

/** Returns a code as it is, and "unknown" for a sentence, which may name a person or a server. */
export const telemetryCode = (code: string | null | undefined): string | undefined => {
  if (code === undefined || code === null) return undefined
  return typeof code === 'string' && /^[\w.-]{1,64}$/.test(code) ? code : 'unknown'
}

/** Checks a text that need not be a code at all, such as one out of a link. An empty one is left out. */
export const checkedCode = (code: string | null | undefined): string | undefined =>
  telemetryCode(code || undefined)

/** Returns a server's own code as it is, unless it could be somebody's address. */
export const givenCode = (code: string | null | undefined): string | undefined =>
  String(code).includes('@') ? 'unknown' : code || undefined

export const imapTelemetryProfile = (profile: unknown): ImapProfile | 'unknown' =>
  isImapSmtpProfileToken(profile) ? profile : 'unknown'
