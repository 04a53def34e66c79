// Handles drafts and the files that are uploaded for them.

import { deleteDraftViaOps, upsertDraft } from '#main/mail/mailbox/drafts/draft-writes.ts'
import {
  clearPendingDraft,
  getPendingDraft,
  isEmailInOwnDrafts,
  listFailedDraftIds,
} from '#main/mail/mailbox/drafts/pending-drafts.ts'
import { filledText } from '#shared/read-fields.ts'
import { answerMailCalls, type MailServices, readUpload, requireAccount, requireText } from '../mail-calls.ts'

export const draftHandlers = ({ emailApi, mailService }: MailServices) => {
  const mailbox = mailService.context
  return answerMailCalls(mailService, {
    // The fields from requireAccount come last, so they override the accountId in the page's
    // draft. The rest of the draft passes on as it came.
    upsertDraft: (_window, draft) =>
      upsertDraft(mailbox, { ...draft, ...requireAccount(mailService, draft?.accountId) }),
    // isReplaced holds only for exactly true, so a page that omits it asks for a plain deletion.
    // The draftId is optional, the emailId is not.
    deleteDraft: (_window, draft) =>
      deleteDraftViaOps(mailbox, {
        emailId: requireText(draft?.emailId),
        accountId: requireAccount(mailService, draft.accountId).accountId,
        draftId: filledText(draft.draftId),
        isReplaced: draft.isReplaced === true,
      }),
    // This call and the next receive the email id itself, not an object that contains it.
    getPendingDraft: (_window, emailId) => getPendingDraft(mailbox, requireText(emailId)),
    clearPendingDraft: (_window, emailId) => clearPendingDraft(mailbox, requireText(emailId)),
    isEmailInOwnDrafts: (_window, query) =>
      isEmailInOwnDrafts(mailbox, requireText(query?.emailId), requireText(query.accountId)),
    // Accepts either the bare account id or an object that holds it; both forms end in the same
    // requireText check.
    listFailedDraftIds: (_window, account) =>
      listFailedDraftIds(mailbox, requireText(typeof account === 'string' ? account : account?.accountId)),

    // The three uploads share readUpload, which runs before the API is called, and differ only in
    // the API method that receives the file.
    uploadAttachment: (_window, file) => emailApi.uploadAttachment(readUpload(file)),
    uploadInlineImage: (_window, file) => emailApi.uploadInlineImage(readUpload(file)),
    uploadAgentFile: (_window, file) => emailApi.uploadAgentFile(readUpload(file)),
  })
}
