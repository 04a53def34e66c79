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

/** What fails for good would else make the servers seem unwell again, and be asked for without end. */
const PAUSE_AFTER_SERVER_TROUBLE_MS = 30_000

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
    // What was told meanwhile is newer.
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

/** For what a component could not load without them, as long as it lives. */
export const whenServersAnswerAgain = (loadAgain: () => void): void => {
  const { state } = useNetworkStatus()
  watch(state, (current, before, onCleanup) => {
    if (current !== 'online') return
    if (before !== 'degraded') return loadAgain()
    const timer = setTimeout(loadAgain, PAUSE_AFTER_SERVER_TROUBLE_MS)
    onCleanup(() => clearTimeout(timer))
  })
}
