// Translates between well-known folder names ("inbox", "sentitems" …), called keys, and an account's own folder ids.

import type { AccountSnapshot, FolderSnapshot, SyncContext } from '../sync-types.ts'

/** The folders of an Outlook account that are followed through a delta link, in the order in which they are polled. */
export const TRACKED_FOLDER_KEYS = [
  'inbox',
  'sentitems',
  'drafts',
  'archive',
  'junkemail',
  'deleteditems',
] as const

export type TrackedFolderKey = (typeof TRACKED_FOLDER_KEYS)[number]

/** Finds a folder's id, for accounts of every provider. A well-known name wins over a folder's own name or id. */
export const resolveOutlookFolderGuid = (
  accounts: readonly AccountSnapshot[],
  accountId: string,
  folderName: string,
): string | null => {
  if (!folderName) return null
  const folders = listFolders(accounts, accountId)
  const matches = isNamed(folderName)
  const folder =
    folders.find(({ well_known_name: key }) => matches(key)) ??
    folders.find(({ name, id }) => matches(name) || matches(id))
  return folder?.id ?? null
}

/** Returns the key in lower case. `folderId` may also be a well-known name. */
export const resolveOutlookWellKnownKey = (
  accounts: readonly AccountSnapshot[],
  accountId: string,
  folderId: string,
): string | null => {
  const folders = listFolders(accounts, accountId).filter(folder => folder.well_known_name)
  const folder =
    folders.find(({ id }) => id === folderId) ??
    folders.find(({ well_known_name: key }) => isNamed(folderId)(key))
  return folder?.well_known_name?.toLowerCase() ?? null
}

export const resolveInboxId = (sync: SyncContext, accountId: string): string =>
  resolveOutlookFolderGuid(sync.mailboxAccounts, accountId, 'inbox') ?? 'INBOX'

/** Returns the id under which the folder's cursors and messages are stored. */
export const resolveFolderId = (sync: SyncContext, accountId: string, key: string): string =>
  resolveOutlookFolderGuid(sync.mailboxAccounts, accountId, key) ?? key

/** Returns the tracked folder of this account that the user is viewing. */
export const _activeOutlookWellKnownKey = (sync: SyncContext, accountId: string): TrackedFolderKey | null => {
  const active = sync.getActiveFolder()
  return active?.accountId === accountId ? trackedKeyOf(sync, accountId, active.folderId) : null
}

export const isTrackedFolder = (sync: SyncContext, accountId: string, folderId: string): boolean =>
  trackedKeyOf(sync, accountId, folderId) !== null

const trackedKeyOf = (sync: SyncContext, accountId: string, folderId: string): TrackedFolderKey | null =>
  findTrackedKey(resolveOutlookWellKnownKey(sync.mailboxAccounts, accountId, folderId) ?? '')

/** Returns the key of a folder. An id that is no key is recognised by the folder that its delta link names. */
export const _normalizeOutlookFolderId = (rawFolderId: string, deltaLink = ''): string => {
  if (!rawFolderId) return 'inbox'
  const linked = /mailFolders[/(]?'?(\w+)/.exec(deltaLink)?.[1]
  return findTrackedKey(rawFolderId) ?? linked?.toLowerCase() ?? 'inbox'
}

const findTrackedKey = (name: string): TrackedFolderKey | null =>
  TRACKED_FOLDER_KEYS.find(isNamed(name)) ?? null

const isNamed = (wanted: string) => (name: string | null | undefined) =>
  name?.toLowerCase() === wanted.toLowerCase()

const listFolders = (accounts: readonly AccountSnapshot[], accountId: string): readonly FolderSnapshot[] => {
  const { primary = [], more = [] } = accounts.find(({ id }) => id === accountId)?.folders ?? {}
  return [...primary, ...more].flatMap(withDescendants)
}

const withDescendants = (folder: FolderSnapshot): readonly FolderSnapshot[] => [
  folder,
  ...(folder.children ?? []).flatMap(withDescendants),
]
