// Asks before a message is thrown away in which the user has written something, because nothing can restore it.

import { nextTick, onScopeDispose, shallowRef } from 'vue'
import { hasQuoteAnchor } from '../body/quote-boundary.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createBodySelection } from '../editor/body-selection.ts'
import { useSignatures } from '../store/signature-store.ts'
import { composerIsUnedited } from '../unedited-rule.ts'
import type { createDraftSnapshot } from './draft-snapshot.ts'

export const createDiscardQuestion = (
  composer: ComposerContext<typeof createBodySelection | typeof createDraftSnapshot>,
) => {
  const { inputs, emit, state, selectedAccount, actions } = composer
  const signatureStore = useSignatures()
  /** The open question, which waits for the user's answer. */
  const discardQuestion = shallowRef<PromiseWithResolvers<boolean> | null>(null)

  const answer = (isConfirmed: boolean): void => {
    discardQuestion.value?.resolve(isConfirmed)
    discardQuestion.value = null
  }
  onScopeDispose(() => answer(false))

  const hasWrittenSomething = (): boolean => {
    const { mode, originMail = null, initialDraft, prefillTo, prefillCc, prefillSubject } = inputs
    // The agent has written this draft, so only edits by the user count.
    if (initialDraft && !initialDraft.isEdited) return state.isEdited
    const snapshot = actions.snapshot()
    const isDraft = mode === 'draft'
    // An answer was only stored because something was written, which can stand between the lines of the quote.
    if (isDraft && hasQuoteAnchor(snapshot.body)) return true
    const { loaded, signatures } = signatureStore
    return !composerIsUnedited({
      ...snapshot,
      // For the draft of a new message, the people and the subject count as written by the user too.
      mode: isDraft ? 'new' : mode,
      originMail,
      prefillTo,
      prefillCc,
      prefillSubject: prefillSubject ?? undefined,
      groupEmail: selectedAccount.value?.groups?.find(({ id }) => id === originMail?.groupId)?.email,
      signatures: loaded ? signatures.map(({ content }) => content) : undefined,
    })
  }

  /** Returns whether the message may be thrown away. */
  const confirmDiscard = async (): Promise<boolean> => {
    if (!hasWrittenSomething()) return true
    answer(false)
    const question = Promise.withResolvers<boolean>()
    discardQuestion.value = question
    return question.promise
  }

  return {
    discardQuestion,
    confirmDiscard,

    async answerDiscardQuestion(isConfirmed: boolean): Promise<void> {
      answer(isConfirmed)
      if (isConfirmed) return
      // The dialog first gives the focus back to the discard button.
      await nextTick()
      actions.focusBody()
    },

    /** Call it for the discard button of the host. */
    async discard(): Promise<void> {
      if (await confirmDiscard()) emit('discard')
    },
  }
}
