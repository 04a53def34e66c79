// Folder ids that no provider gives out, and what the ids of a message's folders tell.

import { listOf, textOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { isImapAccountId, providerKindFromAccountId } from './account-ids.ts'

/** Starts the folder id of a group mailbox, before the group's id. */
export const GROUP_FOLDER_PREFIX = 'group-'

/** Starts the ids of folders that only this application has. */
export const OWN_FOLDER_PREFIX = '__vedovud_'

/** The archive that Gmail lacks: it holds mail without a label that places it elsewhere. */
export const GMAIL_SYNTHETIC_ARCHIVE_ID = '__vedovud_archive'

/** Ids of lists that no server has as a folder. */
export const SCHEDULED_FOLDER_ID = '__vedovud_scheduled'
export const SNOOZED_FOLDER_ID = '__vedovud_snoozed'

/** Stands for the parent of the top-level folders where the order of folders is stored. */
export const SIDEBAR_ROOT_SCOPE = '__vedovud_root'

const ACCOUNT_AGNOSTIC_PREFIXES = [GROUP_FOLDER_PREFIX, 'aggregate:', OWN_FOLDER_PREFIX] as const

/** Folder names that can occur in every account. */
const WELL_KNOWN_LITERALS: ReadonlySet<string> = new Set([
  'inbox',
  'draft',
  'drafts',
  'sent',
  'sentitems',
  'trash',
  'deleteditems',
  'archive',
  'spam',
  'junkemail',
  'starred',
  'important',
  'all',
  'allmail',
  'outbox',
])

/** Whether an id says nothing about the account to which its folder belongs. */
export const isAccountAgnosticFolderId = (folderId: string | null | undefined): boolean => {
  const id = textOf(folderId).toLowerCase()
  return !id || WELL_KNOWN_LITERALS.has(id) || ACCOUNT_AGNOSTIC_PREFIXES.some(prefix => id.startsWith(prefix))
}

const GMAIL_STAR = 'STARRED'

const isGmailBin = (labelId: string): boolean => labelId === 'SPAM' || labelId === 'TRASH'

const isGmailPlace = (labelId: string): boolean =>
  isGmailBin(labelId) || ['INBOX', 'SENT', 'DRAFT'].includes(labelId)

/**
 * Whether a folder is that of a group mailbox. Never for IMAP, where ids are names and "group-travel" is an
 * ordinary folder.
 */
export const isGroupFolderId = (
  folderId: string | null | undefined,
  accountId?: string | null | undefined,
): boolean =>
  typeof folderId === 'string' && folderId.startsWith(GROUP_FOLDER_PREFIX) && !isImapAccountId(accountId)

export const isScheduledFolderId = (folderId: string | null | undefined): boolean =>
  folderId === SCHEDULED_FOLDER_ID

export const isSnoozedFolderId = (folderId: string | null | undefined): boolean =>
  folderId === SNOOZED_FOLDER_ID

export const isVirtualFolderId = (folderId: string | null | undefined): boolean =>
  isScheduledFolderId(folderId) || isSnoozedFolderId(folderId)

/** Makes a key from a folder and its account. */
export const maskedFolderKey = (accountId: string, folderId: string): string => `${accountId}\0${folderId}`

/** Whether mail can be put back into a folder: a real folder or label, not a view of others. */
export const isRestorableFolder = (folderId: string | null | undefined): boolean =>
  folderId === GMAIL_SYNTHETIC_ARCHIVE_ID ||
  (Boolean(folderId) && !ACCOUNT_AGNOSTIC_PREFIXES.some(prefix => folderId?.startsWith(prefix)))

export const isGmailUserLabel = (folderId: string): boolean => folderId.startsWith('Label_')

/** Whether a Gmail label only repeats what the message itself tells: that it is unread, or its category. */
export const isGmailStateLabel = (labelId: string): boolean =>
  labelId.startsWith('UNREAD') || labelId.startsWith('CATEGORY_')

/**
 * Whether a Gmail label marks a message wherever it lies. Such labels list mail, but none can be moved into
 * them.
 */
export const isGmailMarkLabel = (folderId: string): boolean =>
  folderId === GMAIL_STAR || folderId === 'IMPORTANT' || isGmailStateLabel(folderId)

/**
 * Whether mail keeps the label when it moves to another one. Sent mail and drafts stay where Gmail lists
 * them.
 */
export const keepsGmailLabelOnMove = (labelId: string): boolean =>
  labelId === 'SENT' || labelId === 'DRAFT' || isGmailMarkLabel(labelId)

/**
 * Adds or removes Gmail's star label: starred mail is also listed under "Starred" wherever it lies, but not
 * in spam or trash.
 */
export const updateGmailStarLabel = (folderIds: readonly string[], isStarred: boolean): readonly string[] => {
  if (folderIds.some(isGmailBin)) return folderIds.filter(id => id !== GMAIL_STAR)
  return isStarred && !folderIds.includes(GMAIL_STAR) ? [...folderIds, GMAIL_STAR] : folderIds
}

export const isGroupEmail = (
  email:
    | (Pick<EmailRow, 'folderId' | 'folders' | 'groupId'> & Partial<Pick<EmailRow, 'accountId'>>)
    | null
    | undefined,
): boolean =>
  Boolean(email?.groupId) ||
  [email?.folderId, ...listOf(email?.folders)].some(folderId => isGroupFolderId(folderId, email?.accountId))

/** Whether a Gmail message with these labels is archived. One whose labels are unknown is not. */
export const isGmailArchivedFolderSet = (
  labelIds: readonly string[] | ReadonlySet<string> | null | undefined,
): boolean => typeof labelIds === 'object' && labelIds !== null && !listOf(labelIds).some(isGmailPlace)

/**
 * Returns the folders of a message after a move. At Gmail, sent mail and drafts keep the label that says so,
 * and starred and important mail its mark, except in spam and trash. Mail that has only the user's labels is
 * also in the archive.
 */
export const foldersAfterMove = (
  accountId: string,
  folderIds: readonly string[],
  targetFolderId: string,
): readonly string[] => {
  if (providerKindFromAccountId(accountId) !== 'gmail') return [targetFolderId]
  const kept = isGmailBin(targetFolderId) ? [] : folderIds.filter(keepsGmailLabelOnMove)
  const labels = [...new Set([targetFolderId, ...kept])].filter(id => id !== GMAIL_SYNTHETIC_ARCHIVE_ID)
  return isGmailArchivedFolderSet(labels) ? [...labels, GMAIL_SYNTHETIC_ARCHIVE_ID] : labels
}
