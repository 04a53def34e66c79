// Coordinates the parts of this window that can show the same draft. A save that ended after its deletion would bring
// the draft back, and a save of an old text would replace the newer one.

const savesByEmailId = new Map<string, Promise<unknown>>()
const deletingIds = new Set<string>()
const listeners = new Set<(emailId: string) => void>()

export const startSave = (emailId: string, save: Promise<unknown>): void => {
  const allSaves = Promise.allSettled([savesByEmailId.get(emailId), save]).then(() => {
    if (savesByEmailId.get(emailId) === allSaves) savesByEmailId.delete(emailId)
  })
  savesByEmailId.set(emailId, allSaves)
}

/** While this is true, no save of the draft may start. */
export const isDeleting = (emailId: string): boolean => deletingIds.has(emailId)

/** Stops further saves and waits for the running ones, however they end. Each id needs a `clearDeleting` afterwards. */
export const quiesceDeletes = async (emailIds: readonly string[]): Promise<void> => {
  const ids = emailIds.filter(Boolean)
  for (const id of ids) {
    deletingIds.add(id)
    for (const listener of listeners) listener(id)
  }
  await Promise.all(ids.flatMap(id => savesByEmailId.get(id) ?? []))
}

/** Calls `listener` when a draft is about to be deleted, so that nobody saves it later. Returns how to stop. */
export const listenToDeletions = (listener: (emailId: string) => void): (() => void) => {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

export const clearDeleting = (emailId: string): void => void deletingIds.delete(emailId)

const sendingIds = new Set<string>()

/** Marks a draft that is being sent, so that its removal is not reported to the user. Returns how to end that. */
export const markDraftSending = (emailId: string): (() => void) => {
  sendingIds.add(emailId)
  return () => void sendingIds.delete(emailId)
}

export const isDraftSending = (emailId: string): boolean => sendingIds.has(emailId)

const sentDraftListeners = new Set<(emailId: string) => void>()

/**
 * Tells the composer that a draft was scheduled from the agent's card, or that its failed send is tried again. Nobody
 * may send it once more from Drafts.
 */
export const announceSentDraft = (emailId: string): void => {
  for (const listener of sentDraftListeners) listener(emailId)
}

/** Returns a function that stops it. */
export const listenToSentDrafts = (listener: (emailId: string) => void): (() => void) => {
  sentDraftListeners.add(listener)
  return () => void sentDraftListeners.delete(listener)
}

const cancelledSendListeners = new Set<(opId: string) => void>()

/**
 * Reports that a message was taken back before it left. It is a draft again: the offer to undo the send ends, and so
 * does whatever was to follow the send.
 */
export const announceCancelledSend = (opId: string): void => {
  for (const listener of cancelledSendListeners) listener(opId)
}

/** Returns a function that stops it. */
export const listenToCancelledSends = (listener: (opId: string) => void): (() => void) => {
  cancelledSendListeners.add(listener)
  return () => void cancelledSendListeners.delete(listener)
}

type DraftIds = Readonly<{ emailId?: string | null; draftId?: string | null }>

const cardSaves = new Set<DraftIds>()

/**
 * Marks a draft that the agent's card is saving. Meanwhile others show it without that text. Returns how to end that.
 */
export const markSavedByCard = (draft: DraftIds): (() => void) => {
  cardSaves.add(draft)
  return () => void cardSaves.delete(draft)
}

/** Compares the draft id too: Gmail gives the draft another message id before the card's save has ended. */
export const isSavedByCard = ({ emailId, draftId }: DraftIds): boolean =>
  cardSaves
    .values()
    .some(save => (emailId && save.emailId === emailId) || (draftId && save.draftId === draftId) || false)

const newTextListeners = new Set<(emailId: string) => void>()

/** Reports that the draft has a new text. Call it when this device has stored that text. */
export const announceNewText = (emailId: string): void => {
  for (const listener of newTextListeners) listener(emailId)
}

/** Calls `listener` when a shown draft was changed elsewhere in this window. Returns how to stop. */
export const listenToNewTexts = (listener: (emailId: string) => void): (() => void) => {
  newTextListeners.add(listener)
  return () => void newTextListeners.delete(listener)
}
