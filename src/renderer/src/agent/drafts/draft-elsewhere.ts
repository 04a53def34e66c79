// Keeps the card in step with the Drafts folder, where the user can edit or send the same draft, also on other devices.
// Before a send, it checks whether the message was already sent from there.

import { promiseTimeout, useEventListener } from '@vueuse/core'
import { watch } from 'vue'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { DraftCardContext } from './card-context.ts'
import { type VedovudDraftBinding, writeVedovudDraftBinding } from './draft-binding.ts'
import type { createDraftParams } from './draft-params.ts'
import type { createDraftSaving } from './draft-saving.ts'
import { digestSaved, digestStored } from './draft-words.ts'
import type { createFileWriteBack } from './file-write-back.ts'
import type { createRealDraft } from './real-draft.ts'
import type { createStoredDraft } from './stored-draft.ts'

type Needed =
  | typeof createDraftParams
  | typeof createRealDraft
  | typeof createFileWriteBack
  | typeof createDraftSaving
  | typeof createStoredDraft

const MIN_PAUSE_MS = 60_000
/** A server that does not answer must not delay a send for longer. */
const MAX_LOOK_MS = 3000

export const createDraftElsewhere = (card: DraftCardContext<Needed>) => {
  const { scope, state, isClosed, mail, log, actions } = card
  let lastLookMs = Date.now()
  let isEndKnown = false

  /** During a review, a new text would end the review, and the message would silently not be sent. */
  const isUnderReview = (): boolean => card.composer.value?.sendCheckBusy === true
  const isBusy = (): boolean =>
    !state.ready ||
    isUnderReview() ||
    isClosed.value ||
    state.discarding ||
    state.senderSwitching ||
    state.sendState === 'sending'

  /** Waits until no save is running, because a save can change the draft's id. */
  const findSettledIdentity = async (emailId?: string): Promise<VedovudDraftBinding | null> => {
    await actions.waitForSaves()
    const identity = actions.draftPersistence.identity()
    const isMeant = identity?.messageId && (!emailId || identity.messageId === emailId)
    return isMeant && !isBusy() ? identity : null
  }

  /** Whether the composer has the same text as the draft. */
  const showsSameText = (draft: EmailRow): boolean => {
    const params = actions.buildParams()
    return params !== null && digestSaved(params) === digestStored(draft)
  }

  const showChanges = (
    identity: VedovudDraftBinding,
    draft: EmailRow | null,
    isWrittenHere = false,
  ): void => {
    if (!draft?.isDraft || draft.draftState === 'sending' || !(draft.htmlBody || draft.textBody)) return
    if (actions.draftPersistence.identity() !== identity || isBusy()) return
    const isShown = showsSameText(draft)
    const isNew = actions.rememberText(draft)
    if (isShown || !(isNew || isWrittenHere)) return
    // Neither text may replace the other, so the one in the card gets a draft of its own.
    if (!actions.hasUnsavedChanges()) card.showMailboxDraft({ ...draft, accountId: identity.accountId }, true)
    else if (isNew) actions.forgetStoredDraft()
  }

  const readCached = ({ accountId, messageId }: VedovudDraftBinding): Promise<EmailRow | null> =>
    mail
      .readEmail({ emailId: messageId ?? '', accountId, cacheOnly: true, skipSilentRefresh: true })
      .catch(() => null)

  const loadCachedChanges = async (emailId: string): Promise<void> => {
    // The cached text may only be an earlier one of the card. But when it waits to be saved, the user has written it in
    // Drafts, even if it matches an earlier text.
    const isOwnSave = state.saveRequests > 0
    const waiting = mail.getPendingDraft(emailId).catch(() => null)
    const identity = await findSettledIdentity(emailId)
    if (identity) showChanges(identity, await readCached(identity), !isOwnSave && (await waiting) !== null)
  }

  /**
   * Shows what the user has written in Drafts, so that the next save overwrites none of it. In Gmail, a draft becomes a new
   * message when another device saves it.
   */
  const loadChangesFromDrafts = async (emailId?: string): Promise<void> => {
    const identity = await findSettledIdentity(emailId)
    if (!identity) return
    try {
      const draft = await actions.readStoredDraft(identity)
      if (!draft?.isDraft || actions.draftPersistence.identity() !== identity) return
      const present = { ...identity, messageId: draft.id }
      actions.draftPersistence.restore(present)
      showChanges(present, draft)
    } catch (error) {
      log.info(`[AgentComposerHost] draft not looked for reason:${messageOf(error)}`)
    }
  }

  mail.onEmailDetailUpdated(({ emailId }) => void loadCachedChanges(emailId))
  mail.onEmailRemoved(({ emailId }) => void loadChangesFromDrafts(emailId))
  mail.onDraftIdRewired(({ oldId, newId, draftId }) => {
    const identity = actions.draftPersistence.identity()
    if (identity?.messageId !== oldId || oldId === newId) return
    const present = { ...identity, messageId: newId, draftId: draftId || identity.draftId }
    actions.draftPersistence.restore(present)
    writeVedovudDraftBinding(scope, present)
    // The check that was running for this text has ended with the old id.
    void loadCachedChanges(newId)
  })
  watch(isUnderReview, isReviewed => isReviewed || void loadChangesFromDrafts())
  // The user may have edited the draft on another device.
  useEventListener('focus', () => {
    if (Date.now() - lastLookMs < MIN_PAUSE_MS) return
    lastLookMs = Date.now()
    void loadChangesFromDrafts()
  })

  const isGone = async (identity: VedovudDraftBinding): Promise<boolean> =>
    (await readCached(identity))?.draftState === 'sending' ||
    (await actions.readStoredDraft(identity))?.isDraft !== true

  const forgetIfGone = async (): Promise<boolean> => {
    const identity = actions.draftPersistence.identity()
    const hasLeft = identity?.messageId ? await isGone(identity) : false
    if (hasLeft) actions.forgetStoredDraft()
    // What was saved since belongs to another draft.
    const hadLeft = state.hasLeftDrafts
    state.hasLeftDrafts = false
    return hasLeft || hadLeft
  }

  return {
    loadChangesFromDrafts,

    /** Returns true only once, so that the user can check whether the message was sent, and then try again. */
    async checkSentElsewhere(): Promise<boolean> {
      await actions.verifyIdentity()
      await actions.waitForSaves()
      // A draft that was saved by another device's card is a separate one, so only the file tells about it.
      const looking = isEndKnown ? false : actions.hasEndInFile()
      const hasEnded = (await Promise.race([looking, promiseTimeout(MAX_LOOK_MS)])) === true
      isEndKnown ||= hasEnded
      return (await forgetIfGone()) || hasEnded
    },
  }
}
