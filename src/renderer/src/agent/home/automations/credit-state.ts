// What stands still of the assistant's work for the user: the sorting of their mail, or skills that run at fixed times.

import { useEventListener } from '@vueuse/core'
import { computed, onMounted, toRef } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { HomeCreditState } from '#shared/types/agent-home.ts'

/** Whoever switches between windows asks no more often. */
const FOCUS_REFRESH_MIN_INTERVAL_MS = 30_000

export const useCreditState = () => {
  const user = useUserScope()
  const known = user.state(() => ({ state: null as HomeCreditState | null }))
  let refreshedAtMs = 0
  let hasFailed = false

  const refresh = async (): Promise<void> => {
    refreshedAtMs = performance.now()
    const isLatest = user.fenceLatest('refresh')
    const answer = await callMain(main => main.nativeAgent?.homeCreditState())
    if (!isLatest()) return
    hasFailed = !answer.success
    if (answer.success) known.state = answer.data
  }
  onMounted(refresh)
  whenServersAnswerAgain(() => hasFailed && void refresh())
  useEventListener('focus', () => {
    if (performance.now() - refreshedAtMs >= FOCUS_REFRESH_MIN_INTERVAL_MS) void refresh()
  })

  const pausedSchedules = computed(() => known.state?.pausedSchedules ?? 0)
  return {
    state: toRef(known, 'state'),
    /** Something waits for the user to set it going again. */
    manageDotVisible: computed(() => known.state?.autoSortEnabled === false || pausedSchedules.value > 0),
    pausedSchedules,
    refresh,
  }
}
