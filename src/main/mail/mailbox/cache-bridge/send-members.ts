// What the queue writes into the cache for a send: the mark that hides its draft, and the end of that draft.

import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { isOutlookAccountId } from '#shared/mail/account-ids.ts'
import { GROUP_FOLDER_PREFIX } from '#shared/mail/folder-ids.ts'
import type { OpsCacheBridge } from '../../ops/cache-bridge.ts'
import { emitDraftsFolder, removeCachedDraft } from '../drafts/draft-rows.ts'
import { _resolveSentItemsFolderId } from '../folder-lookups.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { runAfterDraftWrites } from '../sending/after-draft-writes.ts'
import { completeSendSuccess } from '../sending/send.ts'
import { startGroupUpdate, startSentFolderUpdate } from '../sending/sent-row.ts'
import { _emitAccountEmails, _emitOutboxFolder } from '../window-events.ts'
import { leaseStorage } from './leased-storage.ts'

export const sendMembers = (mailbox: MailboxContext) =>
  ({
    // Returns false, and tells no window, when there is no storage for the account or no row for
    // the draft. A draft that is marked already keeps the time of its first mark, but the windows
    // and the tracking hear of it again.
    async markSendingIfEligible(emailId, accountId) {
      const storage = leaseStorage(mailbox, accountId)
      const draft = await storage?.().getEmail(emailId)
      if (!storage || !draft) return false
      if (draft.draftState !== 'sending')
        await storage().markEmailSending(emailId, new Date(mailbox.now()).toISOString())
      emitAccountAndOutbox(mailbox, accountId)
      trackEvent('mail_send_submitted', {
        provider: isOutlookAccountId(accountId) ? 'outlook' : 'google',
        has_attachments: draft.hasAttachments === true,
        mode: draft.draftId && isSentByDraftId(mailbox) ? 'draft_by_id' : 'full',
      })
      return true
    },

    async clearSendingMark(emailId, accountId) {
      // The queue may have cleared the mark already, together with the row of the message.
      await leaseStorage(mailbox, accountId)?.().clearEmailSending(emailId)
      emitAccountAndOutbox(mailbox, accountId)
    },

    async setDraftState(emailId, accountId, state) {
      const storage = leaseStorage(mailbox, accountId)
      if (!storage) return
      await storage().setEmailDraftState(emailId, state)
      emitAccountAndOutbox(mailbox, accountId)
    },

    // Without a mark to clear, the windows are left alone.
    async clearSendFailedMark(emailId, accountId) {
      if (!(await leaseStorage(mailbox, accountId)?.().clearEmailSendFailed(emailId))) return
      emitDraftsFolder(mailbox, accountId)
      _emitOutboxFolder(mailbox, accountId)
    },

    // A row that is no draft and has no state confirms the send, while `sending` does not. With
    // `send_failed`, the place of the row decides: the send counts as confirmed if the message
    // lies in the Sent folder.
    async isSendConfirmed(emailId) {
      const { cache, storage } = mailbox
      const row = await cache?.getEmail(emailId)
      if (!row || row.isDraft) return false
      if (row.draftState !== 'send_failed') return !row.draftState
      // The mark of the failure stays on a Sent copy that has the draft's id.
      const { accountId } = row
      const sentId = _resolveSentItemsFolderId(mailbox, accountId)
      return (await storage?.isEmailInFolder(emailId, accountId, sentId)) === true
    },

    async isHiddenDraft(emailId) {
      const row = await mailbox.cache?.getEmail(emailId)
      return row?.isDraft === true && row.draftState === 'sending'
    },

    // Resolves without waiting for what it starts, so the queue is not held up by the folder
    // update.
    async expectSentCopy(accountId) {
      startSentFolderUpdate(mailbox, accountId)
    },

    // `isWanted` is asked inside the callback, not when the queue calls, so its answer is as fresh
    // as possible when the send is completed. Without that function the send is completed in any
    // case.
    completeSendSuccess: (sent, result, isWanted) =>
      runAfterDraftWrites(mailbox, sent, async data => {
        if (!isWanted || (await isWanted())) await completeSendSuccess(mailbox, data, result)
      }),

    // The draft goes first, so that the windows no longer find it when they are told about the
    // group. Without a group id, the work ends with the removal of the draft.
    completeGroupReplySuccess: sent =>
      runAfterDraftWrites(mailbox, sent, async ({ emailId, accountId, groupId }) => {
        if (emailId) await removeCachedDraft(mailbox, emailId, accountId)
        if (!groupId) return
        _emitAccountEmails(mailbox, accountId, GROUP_FOLDER_PREFIX + groupId)
        startGroupUpdate(mailbox, accountId, groupId)
      }),
  }) satisfies Partial<OpsCacheBridge>

/**
 * A flag that cannot be read counts as off. The result goes into the `mode` of the tracking event,
 * and an error here must not make `markSendingIfEligible` fail after the draft has been marked.
 */
const isSentByDraftId = ({ isSendByDraftRevisionEnabled, log }: MailboxContext): boolean => {
  try {
    return isSendByDraftRevisionEnabled()
  } catch (error) {
    log.warn('isSendByDraftRevisionEnabled threw', { msg: error })
    return false
  }
}

/**
 * Passes null where `completeGroupReplySuccess` names a folder, since these changes are not tied
 * to one group.
 */
const emitAccountAndOutbox = (mailbox: MailboxContext, accountId: string): void => {
  _emitAccountEmails(mailbox, accountId, null)
  _emitOutboxFolder(mailbox, accountId)
}
