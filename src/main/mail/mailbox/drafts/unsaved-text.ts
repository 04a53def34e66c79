// Keeps words whose save has failed for good when another device has sent, saved or discarded their draft. They are
// nowhere else, so they become a draft of their own: at Outlook the Sent copy keeps the id of the former one.

import { isStoredOnDraftOnly } from '#shared/mail/draft-files.ts'
import type { PendingDraftPayload } from '#shared/types/compose.ts'
import { listUnsavedDrafts } from '../accounts/unsent-texts.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _emitEmailRemoved } from '../window-events.ts'
import { _runOnDraftChain } from './draft-requests.ts'
import { upsertDraft } from './draft-writes.ts'
import { isEmailInOwnDrafts } from './pending-drafts.ts'

/** Called for any message that is about to be deleted here. Two runs of the sync may delete it at the same time. */
export const keepUnsavedText = async (
  mailbox: MailboxContext,
  emailId: string,
  accountId: string,
): Promise<void> => {
  if (!(await readUnsavedText(mailbox, emailId, accountId))) return
  await _runOnDraftChain(mailbox, emailId, async () => {
    // Gmail can report a save before it answers, and the agent's card saves newer words past the queue, so there may be
    // no such text any more.
    const unsaved = await readUnsavedText(mailbox, emailId, accountId)
    if (!unsaved) return
    const { versions, originalMessageId, attachments, ...text } = unsaved
    const files = attachments?.filter(file => !isStoredOnDraftOnly(file))
    const kept = await upsertDraft(mailbox, { ...text, accountId, attachments: files })
    await mailbox.storage?.clearPendingDraft(emailId)
    // A composer that went on with the other device's text would replace it with this one.
    _emitEmailRemoved(mailbox, accountId, emailId)
    mailbox.log.info('kept the unsaved text of a lost draft', { emailId, copyId: kept.emailId })
  })
}

const readUnsavedText = async (
  mailbox: MailboxContext,
  emailId: string,
  accountId: string,
): Promise<PendingDraftPayload | null> => {
  const { storage } = mailbox
  const unsaved = await storage?.getPendingDraft(emailId)
  // A save that still waits brings the draft back.
  if (!storage || !unsaved?.failedAt || (await storage.hasQueuedDraftUpsert(emailId))) return null
  // The text of a send is in the queue as well.
  if ((await storage.getEmail(emailId))?.draftState) return null
  // The text of a draft in the trash need not be kept.
  if (!(await isEmailInOwnDrafts(mailbox, emailId, accountId))) return null
  // Nor does that of a draft that the user has just thrown away here.
  const drafts = await listUnsavedDrafts(mailbox, accountId)
  return drafts.some(draft => draft.emailId === emailId) ? (unsaved.payload as PendingDraftPayload) : null
}
