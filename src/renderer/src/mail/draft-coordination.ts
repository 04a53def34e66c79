// What the places of this window that can show one draft must know of each other. A save that ended after its deletion would
// bring the draft back, and whoever went on with an old text would replace the newer one.

const savesByEmailId = new Map<string, Promise<unknown>>()
const deletingIds = new Set<string>()
const listeners = new Set<(emailId: string) => void>()

export const startSave = (emailId: string, save: Promise<unknown>): void => {
  const allSaves = Promise.allSettled([savesByEmailId.get(emailId), save]).then(() => {
    if (savesByEmailId.get(emailId) === allSaves) savesByEmailId.delete(emailId)
  })
  savesByEmailId.set(emailId, allSaves)
}

/** No save may start while this holds. */
export const isDeleting = (emailId: string): boolean => deletingIds.has(emailId)

/** Stops further saves and waits for the running ones, however they end. Each id needs a `clearDeleting` afterwards. */
export const quiesceDeletes = async (emailIds: readonly string[]): Promise<void> => {
  const ids = emailIds.filter(Boolean)
  for (const id of ids) {
    deletingIds.add(id)
    for (const hear of listeners) hear(id)
  }
  await Promise.all(ids.flatMap(id => savesByEmailId.get(id) ?? []))
}

/** For whoever would save a draft later on. Answers how to stop. */
export const listenToDeletions = (hear: (emailId: string) => void): (() => void) => {
  listeners.add(hear)
  return () => void listeners.delete(hear)
}

export const clearDeleting = (emailId: string): void => void deletingIds.delete(emailId)

const leavingIds = new Set<string>()

/** While the draft is sent: that it goes then is no news. Answers how to end that. */
export const expectLeaving = (emailId: string): (() => void) => {
  leavingIds.add(emailId)
  return () => void leavingIds.delete(emailId)
}

export const isLeaving = (emailId: string): boolean => leavingIds.has(emailId)

const departureListeners = new Set<(emailId: string) => void>()

/** The agent's card has scheduled the draft, or its failed send is tried again: nobody may send it once more from Drafts. */
export const tellOfDeparture = (emailId: string): void => {
  for (const hear of departureListeners) hear(emailId)
}

/** Answers how to stop. */
export const listenToDepartures = (hear: (emailId: string) => void): (() => void) => {
  departureListeners.add(hear)
  return () => void departureListeners.delete(hear)
}

const cancelledSendListeners = new Set<(opId: string) => void>()

/** A message that was still held back is a draft again: nothing is left to undo, and what was to follow it must not. */
export const tellOfCancelledSend = (opId: string): void => {
  for (const hear of cancelledSendListeners) hear(opId)
}

/** Answers how to stop. */
export const listenToCancelledSends = (hear: (opId: string) => void): (() => void) => {
  cancelledSendListeners.add(hear)
  return () => void cancelledSendListeners.delete(hear)
}

type DraftIds = Readonly<{ emailId?: string | null; draftId?: string | null }>

const cardSaves = new Set<DraftIds>()

/** While the agent's card saves the draft: others show it without these words. Answers how to end that. */
export const noteCardSave = (draft: DraftIds): (() => void) => {
  cardSaves.add(draft)
  return () => void cardSaves.delete(draft)
}

/** Gmail gives the draft another message before that save has answered. */
export const isSavedByCard = ({ emailId, draftId }: DraftIds): boolean =>
  cardSaves
    .values()
    .some(save => (emailId && save.emailId === emailId) || (draftId && save.draftId === draftId) || false)

const newTextListeners = new Set<(emailId: string) => void>()

/** The device has the new text by then. */
export const tellOfNewText = (emailId: string): void => {
  for (const hear of newTextListeners) hear(emailId)
}

/** For whoever shows a draft that is also written elsewhere in this window. Answers how to stop. */
export const listenToNewTexts = (hear: (emailId: string) => void): (() => void) => {
  newTextListeners.add(hear)
  return () => void newTextListeners.delete(hear)
}
