// Finds out which work of the assistant is paused: the sorting of mail, or scheduled skills.

import { useEventListener } from '@vueuse/core'
import { computed, onMounted, toRef } from 'vue'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import type { HomeCreditState } from '#shared/types/agent-home.ts'

/** Limits the requests when the user often switches between windows. */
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
    /** Whether something is paused until the user resumes it. */
    manageDotVisible: computed(() => known.state?.autoSortEnabled === false || pausedSchedules.value > 0),
    pausedSchedules,
    refresh,
  }
}
