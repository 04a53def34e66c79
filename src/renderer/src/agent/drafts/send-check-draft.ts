// Prepares a draft for a review that continues in the agent. The agent reads the draft from the mailbox, so it has to be
// saved there first.

import {
  localSendCheckDraftReference,
  type SendCheckDraftReference,
  savedSendCheckDraftReference,
  savedSendCheckDraftVersion,
  waitForQueuedSendCheckDraft,
  waitForSavedSendCheckDraft,
} from '#renderer/compose/saved-draft-reference.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { AgentDraftParams, DraftCardContext } from './card-context.ts'
import { type VedovudDraftBinding, writeVedovudDraftBinding } from './draft-binding.ts'
import type { createDraftParams } from './draft-params.ts'
import type { createDraftSaving } from './draft-saving.ts'
import type { createRealDraft } from './real-draft.ts'

/**
 * Both branches below save through the card's own saveDraft and share the same checks. They differ
 * in how they wait and in where the reference comes from.
 */
export const createSendCheckDraft = (
  card: DraftCardContext<typeof createDraftParams | typeof createRealDraft | typeof createDraftSaving>,
) => {
  const { scope, state, isClosed, mail, actions } = card

  // Null once the card is closed or is discarding, sending or switching its sender. Validation
  // reads through this too, so it also fails when one of these starts during the wait.
  const readParams = (): AgentDraftParams | null => {
    const isLeaving =
      isClosed.value || state.discarding || state.senderSwitching || state.sendState === 'sending'
    return isLeaving ? null : actions.buildParams()
  }

  return {
    /** Rejects when the draft cannot be saved, or is changed, sent or discarded in the meantime. */
    async prepareSendCheckDraft(signal: AbortSignal): Promise<SendCheckDraftReference> {
      const params = readParams()
      if (!params) throw new Error('Draft unavailable')
      const { accountId, email: fromAccount } = params
      // Taken before any save, so that later edits show up as a different version.
      const version = savedSendCheckDraftVersion(params)

      const validate = (): void => {
        const current = readParams()
        if (!current || savedSendCheckDraftVersion(current) !== version)
          throw new Error('Draft changed while saving')
        if (state.saveState === 'error') throw new Error('Draft save failed')
      }
      // An identity that belongs to another account counts as none, because its ids would not fit
      // the account read at the start.
      const findIdentity = (): VedovudDraftBinding | null => {
        const identity = actions.draftPersistence.identity()
        return identity?.accountId === accountId ? identity : null
      }

      if (isImapAccountId(accountId))
        return waitForQueuedSendCheckDraft({
          bridge: mail,
          accountId,
          fromAccount,
          signal,
          validate,
          // Forced every time, whereas the other branch forces only after a failed save or without
          // an identity.
          save: () => actions.saveDraft({ manual: false, force: true }),
          reference: saved => localSendCheckDraftReference(mail, accountId, saved, params, signal),
          identity() {
            const { messageId, draftId = null } = findIdentity() ?? {}
            return messageId ? { messageId, draftId } : null
          },
          replaceIdentity(ids) {
            const identity = findIdentity()
            if (!identity) throw new Error('Draft session changed')
            // The old binding is spread first, so its digests survive and later cards still
            // recognise the saved text. The new ids win.
            const renewed = { ...identity, ...ids }
            // Both copies have to change: this card continues with the first, and a later card of
            // the file finds the draft through the second.
            actions.draftPersistence.restore(renewed)
            writeVedovudDraftBinding(scope, renewed)
          },
        })

      // A draft that the user has not changed yet is not in the mailbox.
      const save = () =>
        actions.saveDraft({ manual: false, force: state.saveState === 'error' || !findIdentity() })
      const read = async (): Promise<SendCheckDraftReference | null> => {
        validate()
        // A save that is still running can change the ids, for example when the server recreates
        // the draft, so there is no reference yet.
        if (state.saveRequests > 0) return null
        const { messageId, draftId } = findIdentity() ?? {}
        const reference = savedSendCheckDraftReference(fromAccount, messageId, draftId)
        if (!reference) throw new Error('Saved draft identity unavailable')
        return reference
      }
      return waitForSavedSendCheckDraft(save, read, signal)
    },
  }
}
