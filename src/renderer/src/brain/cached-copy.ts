import { shallowRef, toRef } from 'vue'
import type { UserScope } from '#renderer/core/user-scope.ts'

/**
 * Keeps the store's own copy of what a screen edits, so that the screen shows at once when it opens again. The screen
 * may change the original.
 */
export const useCachedCopy = <Value>(
  user: UserScope,
  { fetch, copy }: Readonly<{ fetch: () => Promise<Value>; copy: (value: Value) => Value }>,
) => {
  const state = user.state<{ value: Value | null }>(() => ({ value: null }))
  /** Counts the writes. It never starts over, so that a refresh from before a sign-out is recognised too. */
  const epoch = shallowRef(0)
  user.onSignOut(() => (epoch.value += 1))

  const write = (value: Value): void => {
    state.value = copy(value)
    epoch.value += 1
  }

  return {
    value: toRef(state, 'value'),
    epoch,
    write,
    /** Forgets the copy after the server has changed it elsewhere. The next screen loads it again. */
    drop(): void {
      state.value = null
      epoch.value += 1
    },
    /** Loads and writes the value for a caller that waits, whatever has happened in the meantime. */
    async load(): Promise<Value> {
      const isSameUser = user.fence()
      const fetched = await fetch()
      if (isSameUser()) write(fetched)
      return fetched
    },
    /**
     * Loads the value in the background. Returns null if something newer was written meanwhile, which the copy then
     * holds.
     */
    async refresh(): Promise<Value | null> {
      const started = epoch.value
      const fetched = await fetch()
      if (epoch.value !== started) return null
      write(fetched)
      return fetched
    },
  }
}
