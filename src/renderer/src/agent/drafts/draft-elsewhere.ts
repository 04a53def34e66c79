// The draft of the card also stands in Drafts, here and on the user's other devices. The card follows what is written there,
// and asks whether the message has left from there before it sends.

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
/** A storage that does not answer holds up no send. */
const MAX_LOOK_MS = 3000

export const createDraftElsewhere = (card: DraftCardContext<Needed>) => {
  const { scope, state, isClosed, mail, log, actions } = card
  let lastLookMs = Date.now()
  let isEndKnown = false

  /** Another text would end the review, and the message would stay here without a word. */
  const isUnderReview = (): boolean => card.composer.value?.sendCheckBusy === true
  const isBusy = (): boolean =>
    !state.ready ||
    isUnderReview() ||
    isClosed.value ||
    state.discarding ||
    state.senderSwitching ||
    state.sendState === 'sending'

  /** Once no save is under way, which would change its id. */
  const findResting = async (emailId?: string): Promise<VedovudDraftBinding | null> => {
    await actions.waitForSaves()
    const identity = actions.draftPersistence.identity()
    const isMeant = identity?.messageId && (!emailId || identity.messageId === emailId)
    return isMeant && !isBusy() ? identity : null
  }

  /** Whether the composer holds just this text. */
  const showsWords = (draft: EmailRow): boolean => {
    const params = actions.buildParams()
    return params !== null && digestSaved(params) === digestStored(draft)
  }

  const follow = (identity: VedovudDraftBinding, draft: EmailRow | null, isWrittenHere = false): void => {
    if (!draft?.isDraft || draft.draftState === 'sending' || !(draft.htmlBody || draft.textBody)) return
    if (actions.draftPersistence.identity() !== identity || isBusy()) return
    const isShown = showsWords(draft)
    const isNew = actions.noticeWords(draft)
    if (isShown || !(isNew || isWrittenHere)) return
    // Neither text may replace the other, so this one gets a draft of its own.
    if (!actions.hasUnsavedWords()) card.showMailboxDraft({ ...draft, accountId: identity.accountId }, true)
    else if (isNew) actions.forgetStoredDraft()
  }

  const readCached = ({ accountId, messageId }: VedovudDraftBinding): Promise<EmailRow | null> =>
    mail
      .readEmail({ emailId: messageId ?? '', accountId, cacheOnly: true, skipSilentRefresh: true })
      .catch(() => null)

  const followCached = async (emailId: string): Promise<void> => {
    // A server can tell of an earlier text of the card. In Drafts the user can have gone back to it.
    const isOwnSave = state.saveRequests > 0
    const waiting = mail.getPendingDraft(emailId).catch(() => null)
    const identity = await findResting(emailId)
    if (identity) follow(identity, await readCached(identity), !isOwnSave && (await waiting) !== null)
  }

  /**
   * Takes up what the user has written in Drafts, so that the next save replaces none of it. Gmail gives a draft another
   * message when another device saves it.
   */
  const followServer = async (emailId?: string): Promise<void> => {
    const identity = await findResting(emailId)
    if (!identity) return
    try {
      const draft = await actions.readStoredDraft(identity)
      if (!draft?.isDraft || actions.draftPersistence.identity() !== identity) return
      const present = { ...identity, messageId: draft.id }
      actions.draftPersistence.restore(present)
      follow(present, draft)
    } catch (error) {
      log.info(`[AgentComposerHost] draft not looked for reason:${messageOf(error)}`)
    }
  }

  mail.onEmailDetailUpdated(({ emailId }) => void followCached(emailId))
  mail.onEmailRemoved(({ emailId }) => void followServer(emailId))
  mail.onDraftIdRewired(({ oldId, newId, draftId }) => {
    const identity = actions.draftPersistence.identity()
    if (identity?.messageId !== oldId || oldId === newId) return
    const present = { ...identity, messageId: newId, draftId: draftId || identity.draftId }
    actions.draftPersistence.restore(present)
    writeVedovudDraftBinding(scope, present)
    // The look at what was written there has ended with the old id.
    void followCached(newId)
  })
  watch(isUnderReview, isReviewed => isReviewed || void followServer())
  // The user may come from another device.
  useEventListener('focus', () => {
    if (Date.now() - lastLookMs < MIN_PAUSE_MS) return
    lastLookMs = Date.now()
    void followServer()
  })

  const isGone = async (identity: VedovudDraftBinding): Promise<boolean> =>
    (await readCached(identity))?.draftState === 'sending' ||
    (await actions.readStoredDraft(identity))?.isDraft !== true

  const forgetIfGone = async (): Promise<boolean> => {
    const identity = actions.draftPersistence.identity()
    const hasLeft = identity?.messageId ? await isGone(identity) : false
    if (hasLeft) actions.forgetStoredDraft()
    // What was saved since is another draft.
    const hadLeft = state.hasLeftDrafts
    state.hasLeftDrafts = false
    return hasLeft || hadLeft
  }

  return {
    followServer,

    /** True once: the user can look whether the message was sent from there, and try again. */
    async noticeLeaving(): Promise<boolean> {
      await actions.verifyIdentity()
      await actions.waitForSaves()
      // The other device has a draft of its own in the mailbox.
      const looking = isEndKnown ? false : actions.hasEndInFile()
      const hasEnded = (await Promise.race([looking, promiseTimeout(MAX_LOOK_MS)])) === true
      isEndKnown ||= hasEnded
      return (await forgetIfGone()) || hasEnded
    },
  }
}
