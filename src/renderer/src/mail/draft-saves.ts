// Keeps the saves of a draft and its deletion apart: a save that ended after the deletion would bring the draft back.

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
