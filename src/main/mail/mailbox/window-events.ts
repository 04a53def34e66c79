// Pushes events that make the windows read their lists and counts again.

import { _resolveOutboxFolderId } from './folder-lookups.ts'
import type { MailboxContext } from './mailbox-context.ts'

type Windows = Pick<MailboxContext, 'sendToRenderers'>

/** A null `folderId` means the whole account; `folderIds` then narrows it to the folders that a change has touched. */
export const _emitAccountEmails = (
  { sendToRenderers }: Windows,
  accountId: string,
  folderId: string | null,
  folderIds?: readonly string[],
): void =>
  sendToRenderers('mail', 'onEmailsUpdated', { accountId, folderId, ...(folderIds && { folderIds }) })

export const _emitEmailRemoved = (
  { sendToRenderers }: Windows,
  accountId: string | null,
  emailId: string,
): void => sendToRenderers('mail', 'onEmailRemoved', { accountId, emailId })

/** Refreshes the Outbox, or the whole account where it has no such folder. */
export const _emitOutboxFolder = (mailbox: MailboxContext, accountId: string): void =>
  _emitAccountEmails(mailbox, accountId, _resolveOutboxFolderId(mailbox, accountId))

/** Refreshes the whole account, so that its Inbox, its Snoozed list and its counts all follow. */
export const _notifySnoozeListChanged = (windows: Windows, accountId: string): void =>
  _emitAccountEmails(windows, accountId, null)
