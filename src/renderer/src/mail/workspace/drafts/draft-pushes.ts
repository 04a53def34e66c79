// What happens to the open draft elsewhere: a server gives it new ids, or it is deleted.

import type { WorkspaceContext } from '../workspace-context.ts'
import { contentOfSnapshot, withPresentFiles } from './draft-content.ts'

type Context = WorkspaceContext<'emptyComposer' | 'forgetAiWriteOfDraft' | 'moveAiWriteOfDraft'>

export const createDraftPushes = ({ store, state, mail, composerRef, actions }: Context) => {
  mail.onDraftIdRewired(({ oldId, newId, draftId, attachments, savedAttachments }) => {
    actions.moveAiWriteOfDraft(oldId, newId)
    const { session } = state
    if (session?.emailId === oldId) {
      session.emailId = newId
      session.draftId = draftId || session.draftId
      state.composerEmailId = newId
      state.composerDraftId = session.draftId
    }
    if (attachments && session?.emailId === newId && composerRef.value) {
      composerRef.value.applyReconciledAttachments(attachments, savedAttachments)
      const { attachments: files } = contentOfSnapshot(composerRef.value.snapshot())
      session.baseline = withPresentFiles(session.baseline, files)
    }
    if (store.selectedEmailId === oldId) store.markSelectedById(newId, store.selectedThreadId)
  })

  mail.onEmailRemoved(({ accountId, emailId }) => {
    const { session } = state
    actions.forgetAiWriteOfDraft(emailId)
    // Two accounts can use the same id.
    if (session?.emailId !== emailId || (accountId && accountId !== session.senderAccountId)) return
    actions.emptyComposer()
  })

  return {}
}
