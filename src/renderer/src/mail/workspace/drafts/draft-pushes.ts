// What happens to the open draft elsewhere: a server gives it new ids, or it is deleted.

import type { WorkspaceContext } from '../workspace-context.ts'
import { followNewIds } from './draft-content.ts'

type Context = WorkspaceContext<
  'emptyComposer' | 'forgetAiWriteOfDraft' | 'keepAsNewDraft' | 'moveAiWriteOfDraft'
>

export const createDraftPushes = ({ store, state, mail, composerRef, actions }: Context) => {
  mail.onDraftIdRewired(rewire => {
    const { oldId, newId } = rewire
    actions.moveAiWriteOfDraft(oldId, newId)
    const { session } = state
    if (session) {
      followNewIds({ session, composer: composerRef.value }, rewire)
      state.composerEmailId = session.emailId
      state.composerDraftId = session.draftId
    }
    if (store.selectedEmailId === oldId) store.markSelectedById(newId, store.selectedThreadId)
  })

  mail.onEmailRemoved(({ accountId, emailId }) => {
    const { session } = state
    actions.forgetAiWriteOfDraft(emailId)
    // Two accounts can use the same id.
    if (session?.emailId !== emailId || (accountId && accountId !== session.senderAccountId)) return
    // Gmail also removes the old message of a draft that another device has saved.
    if (!actions.keepAsNewDraft()) actions.emptyComposer()
  })

  return {}
}
