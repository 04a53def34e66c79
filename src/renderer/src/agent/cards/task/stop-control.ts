// Stops one helper of the agent while the agent itself continues. It takes two separate presses, so that a double click stops
// nothing.

import { useTimeoutFn } from '@vueuse/core'
import { computed, type Ref, ref } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import type { SubagentRequest } from '#shared/types/agent-requests.ts'

const STOP_ARM_WINDOW_MS = 4000
const STOP_DEADZONE_MS = 400

type StopState = 'idle' | 'armed' | 'stopping'

export const useStopControl = (
  readRequest: () => SubagentRequest | null,
): Readonly<{ state: Readonly<Ref<StopState>>; press(): void }> => {
  const isStopping = ref(false)
  let armedAt = 0
  const armed = useTimeoutFn(() => {}, STOP_ARM_WINDOW_MS, { immediate: false })

  const stop = async (): Promise<void> => {
    const request = readRequest()
    if (!request) return
    isStopping.value = true
    // The helper's activity shows whether it worked.
    await callMain(main => main.nativeAgent?.abortSubagent(request))
    isStopping.value = false
  }

  return {
    state: computed(() => {
      if (isStopping.value) return 'stopping'
      return armed.isPending.value ? 'armed' : 'idle'
    }),
    press() {
      if (isStopping.value) return
      if (!armed.isPending.value) {
        armedAt = Date.now()
        return armed.start()
      }
      if (Date.now() - armedAt < STOP_DEADZONE_MS) return
      armed.stop()
      void stop()
    },
  }
}
