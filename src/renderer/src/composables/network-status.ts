// Whether the application reaches its servers, as the main process knows it from its own requests. All screens of a window
// share one state.

import { createGlobalState, useEventListener } from '@vueuse/core'
import { computed, readonly, ref, watch } from 'vue'
import { callMain, listenToMain, readFromMain } from '#renderer/core/bridge.ts'
import { getLogger } from '#renderer/core/logger.ts'
import type { NetworkState } from '#shared/types/op-queue.ts'

type Connectivity = 'connected' | 'disconnected' | 'unknown'

const CONNECTIVITY: Readonly<Record<NetworkState, Connectivity>> = {
  online: 'connected',
  degraded: 'connected',
  recovering: 'connected',
  offline: 'disconnected',
  unknown: 'unknown',
}

/**
 * The pauses before loading again after server trouble. A request that fails for good makes the servers seem unwell
 * again, so it is repeated less and less often.
 */
const FIRST_PAUSE_MS = 30_000
const LONGEST_PAUSE_MS = 600_000
/** Server trouble this soon after a request may be caused by that request. */
const OWN_TROUBLE_MS = 300_000

const log = getLogger('NetworkStatus')

export const useNetworkStatus = createGlobalState(() => {
  const state = ref<NetworkState>('unknown')

  listenToMain(main =>
    main.mail?.onOpsNetworkStateChanged(pushed => {
      state.value = pushed.state
    }),
  )

  const readFirstState = async (): Promise<void> => {
    const answer = await callMain(main => main.mail?.opsGetNetworkState())
    // A state that was pushed meanwhile is newer.
    if (answer.success && state.value === 'unknown') state.value = answer.data.state
    else if (!answer.success) log.warn(`[NetworkStatus] initial pull failed reason:${answer.error.message}`)
  }
  const followBrowser = (): void => {
    const read = () => {
      state.value = navigator.onLine ? 'online' : 'offline'
    }
    read()
    useEventListener(['online', 'offline'], read)
  }
  if (readFromMain(main => main.mail?.opsGetNetworkState)) void readFirstState()
  else followBrowser()

  const connectivity = computed(() => CONNECTIVITY[state.value] ?? 'unknown')
  return {
    state: readonly(state),
    connectivity,
    isConnected: computed(() => connectivity.value === 'connected'),
  }
})

/** Loads again, as long as the component lives, what it could not load without the servers. */
export const whenServersAnswerAgain = (loadAgain: () => void): void => {
  const { state } = useNetworkStatus()
  let pauseMs = FIRST_PAUSE_MS
  let askedAt = 0
  watch(state, (current, before, onCleanup) => {
    if (current !== 'online') return
    if (before !== 'degraded') return loadAgain()
    if (Date.now() - askedAt > OWN_TROUBLE_MS) pauseMs = FIRST_PAUSE_MS
    const timer = setTimeout(() => {
      askedAt = Date.now()
      pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)
      loadAgain()
    }, pauseMs)
    onCleanup(() => clearTimeout(timer))
  })
}
