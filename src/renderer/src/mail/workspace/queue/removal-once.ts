// Prevents the second half of a double click from removing the next message, which opens at once.

import { defineStore } from 'pinia'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { RemovalKind } from '#shared/types/op-kinds.ts'

export const REMOVAL_REPEAT_GUARD_MS = 300

const useRemovalGuard = defineStore('removalGuard', () => ({
  state: useUserScope().state(() => ({
    lastRemovalAt: new Map<RemovalKind, number>(),
    removalsInFlight: new Set<string>(),
  })),
}))

/** Call it for a key press: a second one is meant, however quick it is. */
export const allowNextRemoval = (): void => useRemovalGuard().state.lastRemovalAt.clear()

/** Runs a removal. Null if the same messages are being removed, or one of this kind has just succeeded. */
export const runRemovalOnce = async <Result>(
  ids: readonly string[],
  run: () => Promise<Result>,
  kind?: RemovalKind | null,
): Promise<Result | null> => {
  // Read before the wait: after a sign-out the removal must not change the state of the next user.
  const { lastRemovalAt, removalsInFlight } = useRemovalGuard().state
  if (kind && isJustNow(lastRemovalAt.get(kind))) return null
  const key = ids.toSorted().join('\n')
  if (removalsInFlight.has(key)) return null

  removalsInFlight.add(key)
  try {
    const result = await run()
    if (kind && result) lastRemovalAt.set(kind, performance.now())
    return result
  } finally {
    removalsInFlight.delete(key)
  }
}

const isJustNow = (time: number | undefined): boolean =>
  time !== undefined && performance.now() - time < REMOVAL_REPEAT_GUARD_MS
