// Drafts that have to go: the user has thrown the message away, or sends it from another account now.

import { nextTick } from 'vue'
import { stillHoldsFiles } from '#renderer/compose/left-draft.ts'
import { resolveFolderId } from '#shared/mail/folder-tree.ts'
import type { createListPosition } from '../list-position.ts'
import type { createViewSwitch } from '../view-switch.ts'
import type { WorkspaceContext } from '../workspace-context.ts'
import type { createAutosave } from './autosave.ts'
import type { createComposerSession } from './composer-session.ts'
import { discardServerDraft } from './discard-server-draft.ts'
import type { DraftSession } from './draft-session.ts'
import type { createWriterPanelParking } from './writer-panel-parking.ts'

type Context = WorkspaceContext<
  | typeof createComposerSession
  | typeof createWriterPanelParking
  | typeof createListPosition
  | typeof createViewSwitch
  | typeof createAutosave
>

export const createDiscardDraft = ({ store, state, mail, composerRef, actions, findAccount }: Context) => {
  /** No save of it starts from here on. What the running ones make is deleted afterwards. */
  const abandon = async (session: DraftSession, isReplaced: boolean): Promise<void> => {
    session.discarding = true
    session.pendingDirty = false
    if (session.successor) void abandon(session.successor, isReplaced)
    const composer = composerRef.value
    if (isReplaced && composer && (await stillHoldsFiles(composer))) return
    return discardServerDraft(mail, { ...session, isReplaced })
  }

  return {
    async onComposerDiscard(): Promise<void> {
      const { session } = state
      actions.endComposeFunnel('cancelled')
      actions.forgetParkedAiWrite()
      actions.emptyComposer()
      state.pendingArchiveAfterSend = null
      actions.leaveOpenEmail()
      if (session) await abandon(session, false)
    },

    /** A draft never moves between mailboxes: it is made anew in the one that sends it now. */
    async onComposerSenderChange(accountId: string): Promise<void> {
      const { session, composer } = state
      const account = findAccount(accountId)
      if (!session || composer?.mode !== 'new' || !account || state.senderSwitching) return
      state.senderSwitching = true
      try {
        void abandon(session, true)
        const renewed = actions.startSession('new', null)
        renewed.senderAccountId = account.id
        renewed.senderAccountEmail = account.email
        state.composerSaveStatus = 'saving'
        store.clearSelection()
        actions.navigateToView(account.id, resolveFolderId(account, 'drafts'), { preserveComposer: true })
        await nextTick()
        const isSaved = await actions.triggerSave()
        // Nothing is written yet, so there is nothing to save.
        if (!isSaved && state.session === renewed && state.composerSaveStatus === 'saving')
          state.composerSaveStatus = 'idle'
      } finally {
        state.senderSwitching = false
      }
    },
  }
}
