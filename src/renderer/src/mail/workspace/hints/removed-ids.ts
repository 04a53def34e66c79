// Remembers the messages that were just removed, so that answers to earlier requests do not bring them back.

export type RemovedIdLedger = ReturnType<typeof createRemovedIdLedger>

export const createRemovedIdLedger = (retentionMs: number, now: () => number = Date.now) => {
  const removals = new Map<string, Readonly<{ sequence: number; removedAt: number }>>()
  let sequence = 0

  const forget = (ids: Iterable<string>): void => {
    for (const id of ids) removals.delete(id)
  }

  return {
    /** The present position. Call it before a read, and pass the result to `removedSince`. */
    mark: (): number => sequence,

    add(ids: readonly string[]): void {
      const removedAt = now()
      const isOld = (id: string) => removedAt - (removals.get(id)?.removedAt ?? 0) > retentionMs
      forget([...removals.keys()].filter(isOld))
      sequence++
      for (const id of ids) removals.set(id, { sequence, removedAt })
    },

    forget,
    removedSince: (id: string, mark: number): boolean => (removals.get(id)?.sequence ?? 0) > mark,
    clear: (): void => removals.clear(),
    size: (): number => removals.size,
  }
}

/** Whether `after` is `before` without some of its ids. */
export const isPureRemoval = (before: readonly string[], after: readonly string[]): boolean => {
  if (after.length >= before.length) return false
  let found = 0
  for (const id of before) if (id === after[found]) found++
  return found === after.length
}
