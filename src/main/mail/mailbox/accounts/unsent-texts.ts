// Keeps what was to leave from an account that was removed elsewhere, as a draft of another account: of the one through
// which a shared mailbox was reached, or else of the main one. Drafts that no server has are kept in the same way.

import { sameEmail } from '#shared/mail/addresses.ts'
import type { Account } from '#shared/types/account.ts'
import type { ComposeEmailData, PendingDraftPayload } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { OpType } from '#shared/types/op-kinds.ts'
import { ACCOUNT_DISCONNECTED, type SendFailure } from '#shared/types/op-queue.ts'
import type { SaveInOtherAccount } from '../../ops/account-fibers.ts'
import { upsertDraft } from '../drafts/draft-writes.ts'
import { clearPendingDraft } from '../drafts/pending-drafts.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'

type UnsavedDraft = ComposeEmailData & Readonly<{ emailId: string }>

const ENDS_DRAFT: ReadonlySet<OpType> = new Set([
  'send',
  'delete-server-draft',
  'delete-soft',
  'delete-permanent',
])

export const createSaveInOtherAccount = (
  mailbox: MailboxContext,
  accounts: readonly Account[],
  ownerEmail: string | null | undefined,
): SaveInOtherAccount => {
  const isSameSession = captureSessionLease(mailbox)
  // Others read along in a shared mailbox, so it takes no draft.
  const ownAccounts = accounts.filter(({ isShared }) => !isShared)
  return async ({ to, cc, bcc, subject, body, contentType, inReplyTo, references, attachments }) => {
    const target =
      ownAccounts.find(({ email }) => sameEmail(email, ownerEmail)) ??
      ownAccounts.find(({ isDefault }) => isDefault) ??
      ownAccounts[0]
    if (!target || !isSameSession()) return null
    const text = { to, cc, bcc, subject, body, contentType, inReplyTo, references }
    // Files of a message in the lost account can no longer be read.
    const files = attachments?.filter(({ storageUrl }) => storageUrl)
    await upsertDraft(mailbox, {
      ...text,
      accountId: target.id,
      accountEmail: target.email,
      attachments: files,
    })
    return target.displayEmail || target.email
  }
}

/** Lists the drafts that no server has, without those that are to be sent, and those that the user has deleted. */
export const listUnsavedDrafts = async (
  { storage, opsService }: MailboxContext,
  accountId: string,
): Promise<readonly UnsavedDraft[]> => {
  const pending = ((await storage?.listPendingDrafts(accountId)) ?? []).map(({ emailId, payload }) => ({
    ...(payload as PendingDraftPayload),
    emailId,
    accountId,
  }))
  const pendingIds = new Set(pending.map(({ emailId }) => emailId))
  const local = ((await storage?.listLocalDrafts(accountId)) ?? []).filter(({ id }) => !pendingIds.has(id))
  const drafts = [...pending, ...local.map(toComposeData)]
  const changes = drafts.length > 0 ? ((await opsService?.listOutbox(accountId)) ?? []) : []
  const endedIds = new Set(changes.filter(({ opType }) => ENDS_DRAFT.has(opType)).map(op => op.emailId))
  return drafts.filter(({ emailId }) => !endedIds.has(emailId))
}

const toComposeData = (draft: EmailRow): UnsavedDraft => ({
  emailId: draft.id,
  accountId: draft.accountId,
  to: draft.to ?? [],
  cc: draft.cc ?? [],
  bcc: draft.bcc ?? [],
  subject: draft.subject,
  body: draft.htmlBody || draft.textBody || '',
  contentType: draft.htmlBody ? 'html' : 'plain',
  inReplyTo: draft.inReplyTo,
  references: draft.references ?? [],
  attachments: draft.attachments?.map(({ id, isInlineFromApi, ...file }) => ({
    ...file,
    isInline: isInlineFromApi,
  })),
})

export const keepUnsavedDrafts = async (
  mailbox: MailboxContext,
  accountId: string,
  drafts: readonly UnsavedDraft[],
  saveInOtherAccount: SaveInOtherAccount,
): Promise<void> => {
  const sendFailures: SendFailure[] = []
  for (const draft of drafts) {
    const { emailId, subject } = draft
    const keptIn = await saveInOtherAccount(draft)
    if (!keptIn) return
    await clearPendingDraft(mailbox, emailId)
    sendFailures.push({
      opId: emailId,
      emailId,
      subject,
      errorClass: 'reject',
      message: ACCOUNT_DISCONNECTED,
      keptIn,
      canResendFromOwnAddress: false,
      canPostToGroupConversation: false,
      attachmentsUnsupportedForGroupReply: false,
    })
  }
  if (sendFailures.length > 0)
    mailbox.holdNotice(() =>
      mailbox.sendToRenderers('mail', 'onOpsDrainErrors', { accountId, groups: [], sendFailures }),
    )
}
