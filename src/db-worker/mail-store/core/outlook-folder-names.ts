// Names that Outlook's servers accept in place of a folder's id, such as "inbox". A stored one would give the folder a
// second identity.

import { isGroupFolderId } from '#shared/mail/folder-ids.ts'

/** Those that earlier versions stored as ids. */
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

/** Whether only one mailbox can have a folder of this id. */
export const isMailboxScopedFolderId = (folderId: string): boolean =>
  !isGroupFolderId(folderId) && !GRAPH_WELL_KNOWN_FOLDER_NAMES.has(folderId.toLowerCase())
