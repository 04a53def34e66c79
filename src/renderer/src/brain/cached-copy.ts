import { shallowRef, toRef } from 'vue'
import type { UserScope } from '#renderer/core/user-scope.ts'

/**
 * The store's own copy of what a screen edits, so that the screen shows at once when it opens again. Whoever was given
 * the original may change it.
 */
export const useCachedCopy = <Value>(
  user: UserScope,
  { fetch, copy }: Readonly<{ fetch: () => Promise<Value>; copy: (value: Value) => Value }>,
) => {
  const state = user.state<{ value: Value | null }>(() => ({ value: null }))
  /** Counts the writes. It never starts over, so that a refresh from before the sign-out is told apart too. */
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
    /** For a change that the server has made elsewhere: the next screen loads it anew. */
    drop(): void {
      state.value = null
      epoch.value += 1
    },
    /** For someone who waits for the answer: it is written whatever has happened in the meantime. */
    async load(): Promise<Value> {
      const isSameUser = user.fence()
      const fetched = await fetch()
      if (isSameUser()) write(fetched)
      return fetched
    },
    /** In the background: null where something newer has been written, which the copy then holds. */
    async refresh(): Promise<Value | null> {
      const started = epoch.value
      const fetched = await fetch()
      if (epoch.value !== started) return null
      write(fetched)
      return fetched
    },
  }
}
