// Drafts, and the files that are uploaded for them.

import { deleteDraftViaOps, upsertDraft } from '#main/mail/mailbox/drafts/draft-writes.ts'
import {
  clearPendingDraft,
  getPendingDraft,
  isEmailInOwnDrafts,
  listFailedDraftIds,
} from '#main/mail/mailbox/drafts/pending-drafts.ts'
import { filledText } from '#shared/read-fields.ts'
import type { HandlersOf } from '../registrar.ts'
import {
  answerMail,
  confirmMail,
  type MailServices,
  readUpload,
  requireAccount,
  requireText,
} from './mail-calls.ts'

/**
 * Arguments are read inside the callbacks, so that a refused value becomes the failed result of
 * its call. The drafts are handled on the context of the mailbox, while the uploads go to
 * emailApi.
 */
export const draftHandlers = ({ emailApi, mailService }: MailServices) => {
  const mailbox = mailService.context
  return {
    // The checked account is spread last, so it replaces the accountId that came with the draft.
    upsertDraft: (_window, draft) =>
      answerMail(mailService, 'upsertDraft', () =>
        upsertDraft(mailbox, { ...draft, ...requireAccount(mailService, draft?.accountId) }),
      ),
    // Reading emailId first refuses a missing draft, which is why the fields after it need no
    // check for null. The draftId is optional, and isReplaced counts only if it is exactly true.
    deleteDraft: (_window, draft) =>
      confirmMail(mailService, 'deleteDraft', () =>
        deleteDraftViaOps(mailbox, {
          emailId: requireText(draft?.emailId),
          accountId: requireAccount(mailService, draft.accountId).accountId,
          draftId: filledText(draft.draftId),
          isReplaced: draft.isReplaced === true,
        }),
      ),
    getPendingDraft: (_window, emailId) =>
      answerMail(mailService, 'getPendingDraft', () => getPendingDraft(mailbox, requireText(emailId))),
    clearPendingDraft: (_window, emailId) =>
      confirmMail(mailService, 'clearPendingDraft', () => clearPendingDraft(mailbox, requireText(emailId))),
    // The first requireText also catches a missing query, before accountId is read from it.
    isEmailInOwnDrafts: (_window, query) =>
      answerMail(mailService, 'isEmailInOwnDrafts', () =>
        isEmailInOwnDrafts(mailbox, requireText(query?.emailId), requireText(query.accountId)),
      ),
    // Takes the account as plain text or as an object: 'a1' and { accountId: 'a1' } lead to the
    // same call.
    listFailedDraftIds: (_window, account) =>
      answerMail(mailService, 'listFailedDraftIds', () =>
        listFailedDraftIds(mailbox, requireText(typeof account === 'string' ? account : account?.accountId)),
      ),

    // The three uploads share readUpload for checking the file and differ only in the endpoint
    // method that receives it.
    uploadAttachment: (_window, file) =>
      answerMail(mailService, 'uploadAttachment', () => emailApi.uploadAttachment(readUpload(file))),
    uploadInlineImage: (_window, file) =>
      answerMail(mailService, 'uploadInlineImage', () => emailApi.uploadInlineImage(readUpload(file))),
    uploadAgentFile: (_window, file) =>
      answerMail(mailService, 'uploadAgentFile', () => emailApi.uploadAgentFile(readUpload(file))),
  } satisfies Partial<HandlersOf<'mail'>>
}
