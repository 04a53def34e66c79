// Writes the cached row of a draft that this device has changed, ahead of its server.

import { isOutlookAccountId, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { updateGmailStarLabel } from '#shared/mail/folder-ids.ts'
import { FOLDER_MATCHERS } from '#shared/mail/folders.ts'
import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import type { Folder } from '#shared/types/account.ts'
import type { ComposeEmailData } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { getAccountEmail, listKnownAccounts } from '../accounts/lookups.ts'
import { _resolveDraftsFolderId } from '../folder-lookups.ts'
import { captureAccountCacheLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { hasBody } from '../reading/cached-messages.ts'
import { _emitAccountEmails } from '../window-events.ts'
import { buildComposedFields } from './composed-row.ts'
import { _composeRefsToCacheAttachments } from './draft-attachments.ts'

type DraftIds = Readonly<{ emailId: string; draftId: string | null }>

/** Never fails, because the row in the queue keeps the text. */
export const _writeLocalDraftRowToCache = async (
  mailbox: MailboxContext,
  data: ComposeEmailData,
  emailId: string,
  draftId: string | null,
): Promise<void> => {
  const { cache, log } = mailbox
  const { accountId } = data
  if (!cache) return
  const lease = captureAccountCacheLease(mailbox, accountId)
  try {
    assertLease(lease)
    // Null means a first save. After a failed read nobody knows.
    const cached = await cache.getEmail(emailId).catch(() => undefined)
    const row = _buildLocalDraftRow(mailbox, data, { emailId, draftId }, cached)
    assertLease(lease)
    const isGmail = providerKindFromAccountId(accountId) === 'gmail'
    const folders = isGmail ? updateGmailStarLabel([row.folderId], row.isStarred) : [row.folderId]
    await cache.setEmail(row, { folders, bypassPendingGuard: true, extrasMode: 'overwrite' })
    assertLease(lease)
    await mailbox.storage?.lowerFloorToDrafts(accountId, row.folderId)
    assertLease(lease)
    if (cached === null) _bumpFolderTotalInCache(mailbox, accountId, 'drafts', 1)
    mailbox.sendToRenderers('mail', 'onEmailDetailUpdated', { accountId, emailId })
    emitDraftsFolder(mailbox, accountId)
  } catch (error) {
    log.warn('draft row cache write failed', { emailId, reason: error })
  }
}

/** Builds the row. The star of the `cached` row stays, and its files too when the save has no list of them. */
export const _buildLocalDraftRow = (
  mailbox: MailboxContext,
  data: ComposeEmailData,
  { emailId, draftId }: DraftIds,
  cached?: EmailRow | null,
): EmailRow => {
  const { accountId } = data
  const attachments = data.attachments
    ? _composeRefsToCacheAttachments(data.attachments)
    : cached?.attachments
  return {
    ...buildComposedFields(mailbox, data),
    id: emailId,
    folderId: _resolveDraftsFolderId(mailbox, accountId),
    groupId: data.groupId ?? null,
    isDraft: true,
    isStarred: cached?.isStarred ?? false,
    ...(!data.attachments && { hasAttachments: cached?.hasAttachments ?? false }),
    ...(attachments && { attachments }),
    draftId: draftId || cached?.draftId || null,
    // Outlook keeps the Message-ID through every save, and the Sent copy or a bounce names the message by it.
    ...(isOutlookAccountId(accountId) && { messageId: cached?.messageId ?? null }),
    replyToMessageId: data.replyToMessageId ?? null,
  }
}

/** Deletes the cached draft. Nothing happens when a sync has removed it already. */
export const removeCachedDraft = async (
  mailbox: MailboxContext,
  emailId: string,
  accountId: string,
): Promise<void> => {
  const { cache } = mailbox
  const lease = captureAccountCacheLease(mailbox, accountId)
  if (!cache) return
  assertLease(lease)
  if (!(await cache.getEmail(emailId))) return
  assertLease(lease)
  await cache.removeDraft(emailId)
  assertLease(lease)
  _bumpFolderTotalInCache(mailbox, accountId, 'drafts', -1)
  emitDraftsFolder(mailbox, accountId)
}

/** Changes the cached total of a folder. The next sync corrects any drift. */
export const _bumpFolderTotalInCache = (
  mailbox: MailboxContext,
  accountId: string,
  key: 'drafts' | 'sent',
  delta: number,
): void => {
  const account = mailbox.accounts.get(accountId)
  if (!account?.folders || delta === 0) return
  const bump = (folders: readonly Folder[] = []) =>
    folders.map(folder =>
      FOLDER_MATCHERS[key](folder)
        ? { ...folder, totalCount: Math.max(0, (folder.totalCount ?? 0) + delta) }
        : folder,
    )
  const { primary, more } = account.folders
  mailbox.accounts.set(accountId, { ...account, folders: { primary: bump(primary), more: bump(more) } })
  const accounts = listKnownAccounts(mailbox)
  mailbox.cache
    ?.setAccountsMetaWithPersist(accounts)
    .catch(error => mailbox.log.warn('persisting the accounts failed', { reason: error }))
  mailbox.sendToRenderers('mail', 'onAccountsUpdated', { accounts })
}

/**
 * Reads the draft back after a save, because a server rewrites its body and gives its pictures new content ids. Never
 * fails.
 */
export const _pullDraftDetailIntoCache = async (
  mailbox: MailboxContext,
  emailId: string,
  accountId: string,
): Promise<void> => {
  const { api, cache, log } = mailbox
  if (!cache) return
  if (isClientTempEmailId(emailId)) return log.warn('_pullDraftDetailIntoCache skipped temp id', { emailId })
  const accountEmail = getAccountEmail(mailbox, accountId)
  if (accountEmail === null) return
  const lease = captureAccountCacheLease(mailbox, accountId)
  const guard = { skipsNewerSave: true }
  try {
    const detail = await api.readEmail({ emailId, accountEmail, accountId })
    assertLease(lease)
    // The save has stored that there is no text. Written again, the message would count as not read yet, and not open
    // offline.
    if (hasBody(detail)) await cache.setEmailBodyWithPersist(emailId, detail, guard)
    if (!detail.isDraft || !detail.attachments) return
    assertLease(lease)
    await cache.setEmailAttachmentsWithPersist(emailId, detail.attachments, guard)
  } catch (error) {
    log.warn('_pullDraftDetailIntoCache failed', { emailId, accountId, reason: error })
  }
}

export const emitDraftsFolder = (mailbox: MailboxContext, accountId: string): void =>
  _emitAccountEmails(mailbox, accountId, _resolveDraftsFolderId(mailbox, accountId))
