// Prepares a draft for the assistant, in which the check before a send can be continued. The assistant reads the
// stored draft, so the draft must be saved first and not change meanwhile.

import {
  changesDraft,
  localSendCheckDraftReference,
  type SendCheckDraftReference,
  savedSendCheckDraftReference,
  waitForSavedSendCheckDraft,
} from '#renderer/compose/saved-draft-reference.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { createAutosave } from '../drafts/autosave.ts'
import { contentEqualsBaseline, toDraftContent } from '../drafts/draft-content.ts'
import type { DraftContent } from '../drafts/draft-session.ts'
import type { WorkspaceContext } from '../workspace-context.ts'

/**
 * Hands two steps to the waiting helper: one saves, the other tries to read a reference. The read
 * step gives null while the draft is not settled yet, and throws when the session or the text is
 * no longer the same.
 */
export const createSendCheckDraft = (context: WorkspaceContext<typeof createAutosave>) => {
  const { state, mail, composerRef, findAccount, actions } = context
  // Read anew at each use, because the text can change during each wait. Undefined without a
  // composer.
  const readSnapshot = () => composerRef.value?.snapshot()

  return {
    /**
     * Saves the draft and returns its ids. Rejects if that fails, or the draft changes, is sent or closed meanwhile.
     */
    async prepareSendCheckDraft(signal: AbortSignal): Promise<SendCheckDraftReference> {
      // The session and the account are fixed here, and each later check compares the current
      // state with them.
      const { session } = state
      const account = findAccount(readSnapshot()?.accountId)
      if (!session || !account) throw new Error('Draft session unavailable')
      const isImap = isImapAccountId(account.id)

      // Call it again after each wait, since the user can close, send or switch the sender in
      // between.
      const assertCurrent = (): void => {
        const isCurrent =
          state.session === session &&
          !session.discarding &&
          !state.composerSending &&
          !state.senderSwitching &&
          readSnapshot()?.accountId === account.id
        if (!isCurrent) throw new Error('Draft session changed')
      }
      // Returns the composer's present content if it equals the expected one. A missing composer
      // counts as a change.
      const readUnchanged = (expected: DraftContent, failure: string): DraftContent => {
        const snapshot = readSnapshot()
        const content = snapshot && toDraftContent(snapshot)
        if (!content || !contentEqualsBaseline(content, expected)) throw new Error(failure)
        return content
      }

      const save = async (): Promise<void> => {
        assertCurrent()
        // Set before triggerSave, so that the save it starts finds the flag. A stored draft of
        // another kind of account whose last save did not fail goes without it.
        if (isImap || !session.emailId || state.composerSaveStatus === 'failed') session.forceSaveOnce = true
        await actions.triggerSave()
      }

      const read = async (): Promise<SendCheckDraftReference | null> => {
        assertCurrent()
        // A save is running or still due, so the stored draft may be behind the composer.
        if (session.firstSavePromise || session.updateInFlight || session.pendingDirty) return null
        if (state.composerSaveStatus === 'failed') throw new Error('Draft save failed')
        const { emailId, draftId } = session
        const reference = savedSendCheckDraftReference(account.email, emailId, draftId)
        // An IMAP draft needs only its email id here, because its reference is made by the export
        // further down.
        if (state.composerSaveStatus !== 'saved' || !emailId || !(reference || isImap)) return null

        // A failed request becomes null, which is not the same as an empty outbox: null rejects
        // below, while an empty list lets the draft through.
        const outbox = await mail.opsListOutbox().catch(() => null)
        assertCurrent()
        if (!outbox) throw new Error('Draft queue unavailable')
        // A queued operation that still changes this draft would make the reference outdated.
        if (outbox.some(op => changesDraft(op, account.id, emailId))) return null
        const content = readUnchanged(session.baseline, 'Draft changed while saving')
        if (!isImap) return reference

        const local = { fromAccount: account.email, messageId: emailId, draftId }
        // The export is one more wait, so the abort, the session and the text are all checked
        // again before its result is returned.
        const exported = await localSendCheckDraftReference(mail, account.id, local, content, signal)
        signal.throwIfAborted()
        assertCurrent()
        readUnchanged(content, 'Draft changed while exporting')
        return exported
      }

      return waitForSavedSendCheckDraft(save, read, signal)
    },
  }
}
