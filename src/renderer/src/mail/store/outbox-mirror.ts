// The changes of all accounts that have not reached their server, as the main process lists them.

import { createSharedComposable } from '@vueuse/core'
import { computed } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { OutboxEntry } from '#shared/types/op-queue.ts'

/** All callers share one list, which is followed from the first one on until the last has gone. */
export const useOpsOutbox = createSharedComposable(() => {
  const user = useUserScope()
  const state = user.state<{ entries: readonly OutboxEntry[]; isReading: boolean; isStale: boolean }>(() => ({
    entries: [],
    isReading: false,
    isStale: false,
  }))

  /** One read at a time: a draining queue reports more often than its list can be read. A failure keeps the last list. */
  const refresh = async (): Promise<void> => {
    state.isStale = true
    if (state.isReading) return
    state.isReading = true
    const isSameUser = user.fence()
    while (state.isStale) {
      state.isStale = false
      const answer = await callMain(main => main.mail?.opsListOutbox())
      if (!isSameUser()) return
      if (answer.success) state.entries = answer.data.filter(({ status }) => status !== 'confirmed')
    }
    state.isReading = false
  }

  user.listen(main => main.mail?.onOpsQueueChanged(() => void refresh()))
  void refresh()

  return { entries: computed(() => state.entries), refresh }
})
