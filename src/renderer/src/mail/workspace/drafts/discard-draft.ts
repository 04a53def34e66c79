// Deletes drafts that the user has discarded, or now sends from another account.

import { nextTick } from 'vue'
import { leavesFilesBehind } from '#renderer/compose/left-draft.ts'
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
  /** Deletes a draft. No further save of it starts, and what the running ones create is deleted afterwards. */
  const abandon = async (session: DraftSession, isReplaced: boolean): Promise<void> => {
    session.discarding = true
    session.pendingDirty = false
    if (session.successor) void abandon(session.successor, isReplaced)
    const composer = composerRef.value
    if (isReplaced && composer && (await leavesFilesBehind(composer))) return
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

    /** Changes the sender's account. A draft cannot be moved, so a new one is created in the new account. */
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
        // Nothing was written yet, so nothing was saved.
        if (!isSaved && state.session === renewed && state.composerSaveStatus === 'saving')
          state.composerSaveStatus = 'idle'
      } finally {
        state.senderSwitching = false
      }
    },
  }
}
