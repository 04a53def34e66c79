// Finds the folder into which a change takes its mail, on the server and in the cache.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID, isGmailUserLabel, isGroupFolderId } from '#shared/mail/folder-ids.ts'
import type { FolderKey } from '#shared/mail/folders.ts'
import { filledText } from '#shared/read-fields.ts'
import { OP_KINDS } from '#shared/types/op-kinds.ts'
import type { QueuedOp } from '#shared/types/op-queue.ts'
import type { OpsCacheBridge } from '../cache-bridge.ts'
import { THREAD_OP_TYPES } from '../op-families.ts'
import type { StoredPayload } from '../op-payload.ts'

type Folders = Pick<OpsCacheBridge, 'resolveWellKnownFolderId'>
type Change = Pick<QueuedOp, 'accountId' | 'opType'>

/**
 * The kind of folder that the change implies, undefined when the user has chosen one. An IMAP server gets the folder
 * with the first such change.
 */
export const findTargetKey = ({ accountId, opType }: Change): FolderKey | undefined => {
  if (opType === 'report-phishing' && providerKindFromAccountId(accountId) === 'outlook') return 'trash'
  const { target } = OP_KINDS[opType]
  return target === 'chosen' ? undefined : target
}

/**
 * The folder that the mail is in afterwards on the server. Null when the change moves nothing, or the account has no
 * such folder.
 */
export const _resolvePhysicalTargetFolder = (
  folders: Folders,
  change: Change,
  { apply, destinationFolderId }: StoredPayload,
): string | null => {
  const { accountId, opType } = change
  if (OP_KINDS[opType].target === 'chosen') {
    const target = filledText(apply.targetFolderId)
    return target && !isGroupFolderId(target, accountId) ? target : null
  }
  const reportedTo = opType === 'report-phishing' ? filledText(destinationFolderId) : undefined
  const key = findTargetKey(change)
  return reportedTo ?? (key ? folders.resolveWellKnownFolderId(accountId, key) : null)
}

/**
 * The folder that the mail is in afterwards in the cache of a Gmail or Outlook account; it becomes the only one. Null
 * when the mail only leaves its source folder: so a Gmail message keeps its labels, and the change feed adds what it
 * has gained.
 */
export const _resolveCommitTargetFolder = (
  folders: Folders,
  change: Change,
  payload: StoredPayload,
): string | null => {
  const { accountId } = change
  const target = _resolvePhysicalTargetFolder(folders, change, payload)
  if (providerKindFromAccountId(accountId) !== 'gmail') return target
  const isUndoThroughInbox = payload.undoOf && target === folders.resolveWellKnownFolderId(accountId, 'inbox')
  return isGmailArchive(change) || isUndoThroughInbox ? null : target
}

/**
 * The folder that the mail leaves. Gmail archives by taking the inbox label away, whichever label the user was looking
 * at.
 */
export const resolvePhysicalSourceFolder = (folders: Folders, change: Change, sourceFolder: string): string =>
  (isGmailArchive(change) && folders.resolveWellKnownFolderId(change.accountId, 'inbox')) || sourceFolder

/**
 * Folders whose lists a change out of a folder touches, also the one on the screen. Null stands for all of the account.
 */
export const listTouchedFolders = (
  folders: Folders | undefined,
  change: Change,
  sourceFolder: string | null | undefined,
): readonly (string | null)[] =>
  sourceFolder && folders
    ? [sourceFolder, resolvePhysicalSourceFolder(folders, change, sourceFolder)]
    : [sourceFolder || null]

/** Whether mail in this Gmail folder can have other labels too: it is the inbox or one of the user's labels. */
export const isSharedGmailLabel = (accountId: string, folderId: string): boolean =>
  providerKindFromAccountId(accountId) === 'gmail' && (folderId === 'INBOX' || isGmailUserLabel(folderId))

/**
 * Whether Gmail keeps the user's labels: it does for a conversation that returns to the inbox, and for a message that
 * is no spam.
 */
export const keepsGmailLabels = ({ accountId, opType }: Change, target: string): boolean =>
  providerKindFromAccountId(accountId) === 'gmail' &&
  target === 'INBOX' &&
  (opType === 'not-spam' || THREAD_OP_TYPES.has(opType))

/** Whether a move from `source` into a shared label removes the given other label. Marks such as the star stay. */
export const isGmailLabelRemoved = (
  label: string,
  change: Change,
  source: string,
  target: string,
): boolean => {
  if (label === target) return false
  if (label === GMAIL_SYNTHETIC_ARCHIVE_ID) return target === 'INBOX'
  if (!isGmailUserLabel(label)) return ['INBOX', 'SPAM', 'TRASH'].includes(label)
  return label === source && !keepsGmailLabels(change, target)
}

export const isGmailArchive = ({ accountId, opType }: Change): boolean =>
  providerKindFromAccountId(accountId) === 'gmail' && OP_KINDS[opType].target === 'archive'
