// Highlights a line for a moment when something about it has just changed.

import { nextTick, onScopeDispose, shallowRef, watch } from 'vue'
import type { ListModel } from '../list-model.ts'

const FLAG_PULSE_MS = 700

/** A set of keys that each stay for `lengthMs`. */
export const usePulses = (lengthMs: number) => {
  const keys = shallowRef<ReadonlySet<string>>(new Set())
  const timers = new Map<string, ReturnType<typeof setTimeout>>()

  const stop = (stopped: readonly string[]): void => {
    for (const key of stopped) {
      clearTimeout(timers.get(key))
      timers.delete(key)
    }
    const left = keys.value.difference(new Set(stopped))
    if (left.size < keys.value.size) keys.value = left
  }

  const start = (started: readonly string[]): void => {
    for (const key of started) {
      clearTimeout(timers.get(key))
      timers.set(
        key,
        setTimeout(() => stop([key]), lengthMs),
      )
    }
    keys.value = keys.value.union(new Set(started))
  }

  onScopeDispose(() => stop([...timers.keys()]))
  return { keys, start, stop }
}

export const useFlagPulses = ({ listedEmails }: Pick<ListModel, 'listedEmails'>) => {
  const { keys: justFlaggedIds, start, stop } = usePulses(FLAG_PULSE_MS)
  let isStarredById: ReadonlyMap<string, boolean> = new Map()

  const flashFlagPulse = async (id: string): Promise<void> => {
    if (justFlaggedIds.value.has(id)) {
      stop([id])
      // The animation only starts again after a render without it.
      await nextTick()
      if (!isStarredById.has(id)) return
    }
    start([id])
  }

  // Only messages that were listed before can have changed.
  watch(
    listedEmails,
    emails => {
      const before = isStarredById
      isStarredById = new Map([...emails].map(([id, { isStarred }]) => [id, isStarred]))
      stop([...before.keys()].filter(id => !isStarredById.has(id)))
      for (const [id, isStarred] of isStarredById)
        if (before.has(id) && before.get(id) !== isStarred) void flashFlagPulse(id)
    },
    { immediate: true },
  )
  onScopeDispose(() => {
    isStarredById = new Map()
  })

  return { justFlaggedIds }
}
