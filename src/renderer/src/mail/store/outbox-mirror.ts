// The changes of all accounts that have not reached their server, as the main process lists them.

import { createSharedComposable } from '@vueuse/core'
import { computed } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { repeatWhileAsked } from '#shared/repeat-while-asked.ts'
import type { OutboxEntry } from '#shared/types/op-queue.ts'

/** All callers share one list. It stays current until the last caller has gone. */
export const useOpsOutbox = createSharedComposable(() => {
  const user = useUserScope()
  const state = user.state<{ entries: readonly OutboxEntry[] }>(() => ({ entries: [] }))

  /** Reads the list. After a failure the last one stays. */
  const read = async (): Promise<void> => {
    const isSameUser = user.fence()
    const answer = await callMain(main => main.mail?.opsListOutbox())
    if (answer.success && isSameUser())
      state.entries = answer.data.filter(({ status }) => status !== 'confirmed')
  }
  // A draining queue reports more often than its list can be read.
  const reading = user.state(() => ({ refresh: repeatWhileAsked(read) }))
  const refresh = (): Promise<void> => reading.refresh()

  user.listen(main => main.mail?.onOpsQueueChanged(() => void refresh()))
  void refresh()

  return { entries: computed(() => state.entries), refresh }
})
