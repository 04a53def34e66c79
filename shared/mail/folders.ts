// The folders that every mailbox has in some form, and the names by which the providers know them.

import type { Folder } from '#shared/types/account.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID } from './folder-ids.ts'

/** Ids and well-known names in lower case. The first name of each row is the one that requests carry as a hint. */
const NAMES = {
  inbox: ['inbox'],
  starred: ['starred', 'flagged'],
  important: ['important'],
  drafts: ['drafts', 'draft'],
  sent: ['sentitems', 'sent'],
  outbox: ['outbox'],
  archive: ['archive', GMAIL_SYNTHETIC_ARCHIVE_ID],
  allmail: ['allmail', 'all'],
  spam: ['junkemail', 'junk', 'spam'],
  trash: ['deleteditems', 'trash'],
} as const

export type FolderKey = keyof typeof NAMES

type NamedFolder = Pick<Folder, 'id' | 'wellKnownName'>

export const FOLDER_KEYS = Object.keys(NAMES) as readonly FolderKey[]

const forEachKey = <Value>(makeValue: (key: FolderKey) => Value) =>
  Object.fromEntries(FOLDER_KEYS.map(key => [key, makeValue(key)])) as Readonly<Record<FolderKey, Value>>

const keyOfName: ReadonlyMap<string, FolderKey> = new Map(
  FOLDER_KEYS.flatMap(key => NAMES[key].map(name => [name, key] as const)),
)

/** Also turns a received hint back into the key. */
export const folderKeyOfName = (name: string | null | undefined): FolderKey | null =>
  (typeof name === 'string' && keyOfName.get(name.toLowerCase())) || null

/** The provider's well-known name outweighs the id: on IMAP the id is a path that the user may have chosen. */
export const folderKeyOf = (folder: NamedFolder | null | undefined): FolderKey | null =>
  folderKeyOfName(folder?.wellKnownName) ?? folderKeyOfName(folder?.id)

export const FOLDER_MATCHERS = forEachKey(key => (folder: NamedFolder) => folderKeyOf(folder) === key)

export const FOLDER_KEY_WELL_KNOWN = forEachKey(key => NAMES[key][0])

/** Pinned folders stand in front of those that the user made. */
export const isPinnedFolder = (folder: NamedFolder): boolean => folderKeyOf(folder) !== null

export const isTrashWellKnownName = (name: string | null | undefined): boolean =>
  folderKeyOfName(name) === 'trash'

/** The folders that can be shown for all accounts together. */
export const AGGREGATE_KEYS = ['inbox', 'drafts', 'sent', 'archive', 'spam', 'trash'] as const

export const AGGREGATE_MARK_READ_KEYS = ['inbox', 'archive', 'spam', 'trash'] as const
