// Names that Outlook's servers accept in place of a folder's id, such as "inbox". If one were stored as an
// id, the folder would have two identities.

import { isGroupFolderId } from '#shared/mail/folder-ids.ts'

/** The names that earlier versions stored as ids. */
export const OUTLOOK_WELL_KNOWN_LITERALS: ReadonlySet<string> = new Set([
  'inbox',
  'drafts',
  'sentitems',
  'deleteditems',
  'junkemail',
  'archive',
])

const GRAPH_WELL_KNOWN_FOLDER_NAMES: ReadonlySet<string> = new Set([
  ...OUTLOOK_WELL_KNOWN_LITERALS,
  'clutter',
  'conflicts',
  'conversationhistory',
  'localfailures',
  'msgfolderroot',
  'outbox',
  'recoverableitemsdeletions',
  'scheduled',
  'searchfolders',
  'serverfailures',
  'syncissues',
])

/** Whether the id belongs to a single account's folder. */
export const isMailboxScopedFolderId = (folderId: string): boolean =>
  !isGroupFolderId(folderId) && !GRAPH_WELL_KNOWN_FOLDER_NAMES.has(folderId.toLowerCase())
