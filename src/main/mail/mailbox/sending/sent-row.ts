// Writes the row that Sent shows of a message until the provider's own copy has arrived.

import type { SendResult } from '#main/mail-api/sending/send.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { GROUP_FOLDER_PREFIX } from '#shared/mail/folder-ids.ts'
import { canonicalImapRfcThreadId, imapRfcThreadId } from '#shared/mail/imap-thread-ids.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { buildComposedFields } from '../drafts/composed-row.ts'
import { _bumpFolderTotalInCache } from '../drafts/draft-rows.ts'
import { _resolveSentItemsFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _emitAccountEmails } from '../window-events.ts'

/** Never fails, because the message has already left. */
export const writeLocalSentRow = async (
  mailbox: MailboxContext,
  data: ComposeEmailData,
  result: SendResult,
): Promise<void> => {
  const { cache, log } = mailbox
  if (!cache || !result.messageId) return
  const lease = captureAccountCacheLease(mailbox, data.accountId)
  try {
    // The change stream can be faster than the answer, and the provider's copy knows more than ours.
    if (await cache.getEmail(result.messageId)) return
    assertLease(lease)
    const row = _buildLocalSentRow(mailbox, data, result)
    await cache.setEmail(row, { bypassPendingGuard: true, extrasMode: 'overwrite' })
    assertLease(lease)
    _bumpFolderTotalInCache(mailbox, data.accountId, 'sent', 1)
    emitSentFolder(mailbox, data.accountId)
  } catch (error) {
    log.warn('sendEmail sent-row synthesise failed', { reason: error })
  }
}

export const _buildLocalSentRow = (
  mailbox: MailboxContext,
  data: ComposeEmailData,
  { messageId, messageIdProvisional }: SendResult,
): EmailRow => {
  const row = {
    ...buildComposedFields(mailbox, data),
    id: messageId,
    folderId: _resolveSentItemsFolderId(mailbox, data.accountId),
    isDraft: false,
  }
  if (!isImapAccountId(data.accountId)) return row
  return {
    ...row,
    threadId: _localImapSentThreadId(data, messageId),
    // By these fields the provider's copy, which has another id, replaces this row.
    messageId,
    localSmtpSent: true,
    ...(messageIdProvisional && { localSmtpSentIdProvisional: true }),
  }
}

/** Returns the conversation to which the provider's copy will belong. Null for a reply whose headers are unknown. */
export const _localImapSentThreadId = (
  { accountId, threadId, replyToMessageId, inReplyTo, references }: ComposeEmailData,
  messageId: string,
): string | null => {
  if (threadId) return canonicalImapRfcThreadId(threadId, accountId)
  if (replyToMessageId && !inReplyTo && !references?.length) return null
  return imapRfcThreadId(accountId, references, inReplyTo, messageId)
}

/**
 * Updates the Sent folder. Forced, because the change feed reports a copy only once. If that was before the send's
 * answer, the draft's snapshot has kept the copy out, or it has found no local row to replace.
 */
export const startSentFolderUpdate = (mailbox: MailboxContext, accountId: string): void =>
  startUpdateAfterSend(mailbox, accountId, _resolveSentItemsFolderId(mailbox, accountId))

/** Updates the folder of a group, because no change feed covers its posts. */
export const startGroupUpdate = (mailbox: MailboxContext, accountId: string, groupId: string): void =>
  startUpdateAfterSend(mailbox, accountId, GROUP_FOLDER_PREFIX + groupId)

const startUpdateAfterSend = (mailbox: MailboxContext, accountId: string, folderId: string): void => {
  mailbox.syncManager
    ?.updateFolder(accountId, folderId, { force: true, rerunAfterInFlight: true })
    .catch(error => mailbox.log.debug('Sent update failed', { accountId, reason: error }))
}

export const emitSentFolder = (mailbox: MailboxContext, accountId: string): void =>
  _emitAccountEmails(mailbox, accountId, _resolveSentItemsFolderId(mailbox, accountId))
