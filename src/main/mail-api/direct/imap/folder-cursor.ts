// The position of a listing in a folder, as a text that the caller stores. The session itself remembers
// nothing.

import { recordOf } from '#shared/outside-values.ts'
import { NativeMailError } from '../native-mail-error.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'

/** A UID with its sorted flags. */
export type KnownMessage = readonly [uid: number, flags: readonly string[]]

export type NativeFolderCursor = Readonly<{
  validity: number
  /** The highest UID that the cursor covers. */
  lastUid: number
  /** The messages whose flags and deletion are watched. */
  known: readonly KnownMessage[]
  /** Only in the cursor of a page: the next page lists the UIDs below it. */
  before?: number
  /** Only in the cursor of a page that has left a gap: the pages are complete down to this date. */
  floorMs?: number | undefined
}>

/** Owner of the cursor. It is invalid for another account or folder, and after the login has changed. */
type Owner = Pick<MailCredentials, 'account_id' | 'credential_generation'>

const CURSOR_PREFIX = 'native-imap:v1:'
const MAX_CURSOR_LENGTH = 100_000
const MAX_KNOWN_MESSAGES = 500
const MAX_FLAGS = 100
const MAX_FLAG_LENGTH = 255

/** Encodes a cursor. Keeps the highest UIDs of `known`, as many as can be read back. */
export const encodeCursor = (owner: Owner, folder: string, cursor: NativeFolderCursor): string => {
  const { validity, lastUid, before, floorMs } = cursor
  const { account_id: account, credential_generation: generation } = owner
  const known = cursor.known.toSorted(([a], [b]) => a - b).slice(-MAX_KNOWN_MESSAGES)
  const json = JSON.stringify({ account, folder, generation, validity, lastUid, known, before, floorMs })
  const text = CURSOR_PREFIX + Buffer.from(json).toString('base64url')
  if (text.length <= MAX_CURSOR_LENGTH || known.length === 0) return text
  return encodeCursor(owner, folder, { ...cursor, known: known.slice(Math.ceil(known.length / 10)) })
}

export const decodeCursor = (
  owner: Owner,
  folder: string,
  token: string | undefined,
): NativeFolderCursor | undefined => {
  if (!token) return undefined
  if (token.length > MAX_CURSOR_LENGTH || !token.startsWith(CURSOR_PREFIX))
    throw new NativeMailError('history_expired', 'Switching to native IMAP requires a folder bootstrap')
  const fields = parseFields(token.slice(CURSOR_PREFIX.length))
  const { validity, lastUid, known, before, floorMs } = fields
  const isValid =
    fields.account === owner.account_id &&
    fields.folder === folder &&
    fields.generation === owner.credential_generation &&
    isAtLeast(0, validity) &&
    isAtLeast(0, lastUid) &&
    Array.isArray(known) &&
    known.length <= MAX_KNOWN_MESSAGES &&
    known.every(isKnownMessage) &&
    (before === undefined || isAtLeast(1, before)) &&
    (floorMs === undefined || isAtLeast(-Infinity, floorMs))
  if (!isValid) throw invalidCursor()
  return {
    validity,
    lastUid,
    known,
    ...(before !== undefined && { before }),
    ...(floorMs !== undefined && { floorMs }),
  }
}

/**
 * Returns the flags that a cursor stores. When a message has too many, the system's flags come before its
 * keywords.
 */
export const flagsToRemember = (flags: Iterable<string> = []): readonly string[] => {
  const sorted = [...flags].filter(flag => flag.length <= MAX_FLAG_LENGTH).sort()
  if (sorted.length <= MAX_FLAGS) return sorted
  const systemFirst = sorted.toSorted((a, b) => Number(b.startsWith('\\')) - Number(a.startsWith('\\')))
  return systemFirst.slice(0, MAX_FLAGS).sort()
}

const parseFields = (encoded: string) => {
  try {
    return recordOf(JSON.parse(Buffer.from(encoded, 'base64url').toString()))
  } catch (cause) {
    throw invalidCursor({ cause })
  }
}

const invalidCursor = (options?: ErrorOptions) =>
  new NativeMailError('history_expired', 'Invalid native IMAP cursor', options)

const isAtLeast = (lowest: number, value: unknown): value is number =>
  typeof value === 'number' && Number.isSafeInteger(value) && value >= lowest

const isKnownMessage = (value: unknown): value is KnownMessage => {
  if (!Array.isArray(value) || value.length !== 2) return false
  const [uid, flags]: unknown[] = value
  return (
    isAtLeast(1, uid) &&
    Array.isArray(flags) &&
    flags.length <= MAX_FLAGS &&
    flags.every(flag => typeof flag === 'string' && flag.length <= MAX_FLAG_LENGTH)
  )
}
