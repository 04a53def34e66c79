// Keeps the draft in the mailbox up to date with the card. Saves run one after the other, and waiting ones are combined.

import type { VedovudDraftBinding } from './draft-binding.ts'

type PersistedDraft = Readonly<{
  accountId: string
  replyToMessageId?: string | null
  forwardFromMessageId?: string | null
  draftId?: string | null
  emailId?: string | null
  autoSave?: boolean
}>

type DraftPlace<Draft> = Readonly<{
  initial?: VedovudDraftBinding | null
  /** Saves the draft in the mailbox. Creates a new one unless the draft has an id. */
  upsert: (draft: Draft) => Promise<Readonly<{ draftId?: string | null; messageId?: string | null }>>
  /** Deletes the draft from the mailbox. */
  remove: (binding: VedovudDraftBinding) => Promise<void>
  /** Records what was saved. The save only counts as successful if this works too. */
  write: (draft: Draft, binding: VedovudDraftBinding) => Promise<void>
  platform: (accountId: string) => string
}>

export type VedovudDraftPersistence<Draft> = Readonly<{
  /** Resolves with the draft that was finally saved, which can be a later one. */
  save(draft: Draft): Promise<Draft>
  /** Waits for all saves, and rejects when the last one has failed. */
  flush(): Promise<void>
  /** Deletes the draft from the mailbox. Later saves are refused, unless the deletion fails. */
  discard(): Promise<void>
  /** Adds the ids of the draft in the mailbox. */
  withIdentity(draft: Draft): Draft
  /** Does the same after all saves have ended, so that sending also removes the current draft. */
  prepareTransport(draft: Draft): Promise<Draft>
  identity(): VedovudDraftBinding | null
  /** With null, the next save creates another draft. */
  restore(binding: VedovudDraftBinding | null): void
}>

type SaveRequest<Draft> = Readonly<{ draft: Draft; callers: readonly PromiseWithResolvers<Draft>[] }>

export const createVedovudDraftPersistence = <Draft extends PersistedDraft>(
  place: DraftPlace<Draft>,
): VedovudDraftPersistence<Draft> => {
  let identity = place.initial ?? null
  let isDiscarded = false
  let running: Promise<void> | null = null
  let waiting: SaveRequest<Draft> | null = null
  let failure: Readonly<{ draft: Draft; error: unknown }> | null = null
  /** False after a failed save. A failure to record the save does not count. */
  let isMailboxCurrent = true

  const save = (draft: Draft): Promise<Draft> => {
    if (isDiscarded) return Promise.reject(createDiscardedError())
    const caller = Promise.withResolvers<Draft>()
    waiting = { draft, callers: [...(waiting?.callers ?? []), caller] }
    running ??= saveWaiting()
    return caller.promise
  }

  const saveWaiting = async (): Promise<void> => {
    while (waiting) {
      const { draft, callers } = waiting
      waiting = null
      try {
        await store(draft)
        failure = null
        for (const caller of callers) caller.resolve(draft)
      } catch (error) {
        failure = { draft, error }
        for (const caller of callers) caller.reject(error)
      }
    }
    running = null
  }

  const store = async (draft: Draft): Promise<void> => {
    isMailboxCurrent = false
    await removeOther(draft)
    identity = await upload(draft)
    isMailboxCurrent = true
    await place.write(draft, identity)
  }

  const upload = async (draft: Draft): Promise<VedovudDraftBinding> => {
    const saved = await place.upsert(withIdentity(draft))
    return {
      accountId: draft.accountId,
      platform: place.platform(draft.accountId),
      draftId: saved.draftId ?? identity?.draftId ?? null,
      messageId: saved.messageId ?? identity?.messageId ?? null,
      ...quotedIdsOf(draft),
    }
  }

  /** Removes the old draft after the user has chosen another account. */
  const removeOther = async (draft: Draft): Promise<void> => {
    if (!identity || belongsTo(draft, identity)) return
    await place.remove(identity)
    identity = null
  }

  const withIdentity = (draft: Draft): Draft => {
    const own = identity && belongsTo(draft, identity) ? identity : null
    return { ...draft, draftId: own?.draftId ?? null, emailId: own?.messageId ?? null }
  }

  const settle = async (): Promise<void> => {
    while (running) await running
  }

  return {
    save,
    async flush() {
      await settle()
      if (failure) throw failure.error
    },
    async discard() {
      isDiscarded = true
      for (const caller of waiting?.callers ?? []) caller.reject(createDiscardedError())
      waiting = null
      try {
        await settle()
        // A first save may have created a draft although its answer was lost. Saving again finds it.
        if (!identity && failure) identity = await upload(failure.draft).catch(() => null)
        if (identity) await place.remove(identity)
        identity = null
      } catch (error) {
        isDiscarded = false
        throw error
      }
    },
    withIdentity,
    async prepareTransport(draft) {
      await settle()
      if (!isMailboxCurrent)
        await save({ ...draft, autoSave: true }).catch(error => {
          if (!isMailboxCurrent) throw error
        })
      await removeOther(draft)
      return withIdentity(draft)
    },
    identity: () => identity,
    restore(binding) {
      identity = binding
    },
  }
}

const createDiscardedError = (): Error => new Error('Draft was discarded')

const quotedIdsOf = ({ replyToMessageId, forwardFromMessageId }: PersistedDraft) => ({
  replyToMessageId: replyToMessageId ?? null,
  forwardFromMessageId: forwardFromMessageId ?? null,
})

const belongsTo = (draft: PersistedDraft, binding: VedovudDraftBinding): boolean => {
  const quoted = quotedIdsOf(draft)
  return (
    binding.accountId === draft.accountId &&
    binding.replyToMessageId === quoted.replyToMessageId &&
    binding.forwardFromMessageId === quoted.forwardFromMessageId
  )
}
