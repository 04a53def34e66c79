// Keeps the snapshot of a draft whose text no server has confirmed. While it exists, nothing from a server changes the
// draft.

import { isLocalImapDraft } from '#shared/mail/local-imap-rows.ts'
import type { ComposeEmailData, PendingDraft, PendingDraftPayload } from '#shared/types/compose.ts'
import { _resolveDraftsFolderId } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { findWaitingText } from './draft-requests.ts'
import { emitDraftsFolder } from './draft-rows.ts'
import { presentEmailId } from './present-email-id.ts'

export const _composeToPendingPayload = (data: ComposeEmailData): PendingDraftPayload => ({
  to: data.to ?? [],
  cc: data.cc ?? [],
  bcc: data.bcc ?? [],
  subject: data.subject ?? '',
  body: data.body ?? '',
  contentType: data.contentType,
  replyToMessageId: data.replyToMessageId ?? null,
  threadId: data.threadId ?? null,
  conversationId: data.conversationId ?? null,
  groupId: data.groupId ?? null,
  inReplyTo: data.inReplyTo ?? null,
  references: data.references,
  originalMessageId: data.originalMessageId ?? null,
  fromAddress: data.fromAddress,
  accountEmail: data.accountEmail,
  attachments: data.attachments,
})

export const getPendingDraft = async (
  mailbox: MailboxContext,
  emailId: string,
): Promise<PendingDraft | null> => {
  const presentId = presentEmailId(mailbox, emailId)
  const waitingText = findWaitingText(mailbox, presentId)
  const draft = await mailbox.cache?.getPendingDraft(presentId)
  if (!waitingText) return draft ? { ...draft, payload: draft.payload as PendingDraftPayload } : null
  return {
    emailId: presentId,
    accountId: waitingText.accountId,
    payload: _composeToPendingPayload(waitingText),
    failedAt: null,
    createdAt: draft?.createdAt ?? new Date().toISOString(),
  }
}

export const clearPendingDraft = async (
  { cache, accounts }: MailboxContext,
  emailId: string,
): Promise<void> => {
  await cache?.clearPendingDraft(emailId)
  const draft = await cache?.getEmail(emailId)
  // The account of this draft is gone, and its text is a draft of another account by now. It would become one more.
  if (draft && isLocalImapDraft(draft) && !accounts.has(draft.accountId)) await cache?.removeDraft(emailId)
}

export const listFailedDraftIds = async (
  { cache }: MailboxContext,
  accountId: string,
): Promise<readonly string[]> => (await cache?.listFailedDrafts(accountId))?.map(draft => draft.emailId) ?? []

/**
 * Marks drafts as not uploaded after a restart, because no upload outlasts one. Must end before the first save is
 * accepted, which it would mark as well.
 */
export const promotePendingDraftsOnStartup = async (mailbox: MailboxContext): Promise<number> => {
  const count = (await mailbox.cache?.promoteAllPendingToFailed(new Date().toISOString())) ?? 0
  if (count === 0) return 0
  mailbox.log.info('Promoted orphaned pending drafts to failed', { count })
  for (const accountId of mailbox.accounts.keys()) emitDraftsFolder(mailbox, accountId)
  return count
}

/**
 * Whether the message lies in Drafts. One that was filed before the account's folders were known lies under one of the
 * two literals.
 */
export const isEmailInOwnDrafts = async (
  mailbox: MailboxContext,
  emailId: string,
  accountId: string,
): Promise<boolean> => {
  for (const folderId of new Set(['drafts', 'DRAFT', _resolveDraftsFolderId(mailbox, accountId)]))
    if (await mailbox.storage?.isEmailInFolder(presentEmailId(mailbox, emailId), accountId, folderId))
      return true
  return false
}
