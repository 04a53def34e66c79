import { type ComputedRef, computed, getCurrentScope, shallowRef } from 'vue'
import type { useNativeAgentShellStore } from '../../agent/agent-shell-store.ts'

/** Whether the agent has answered where the user was not looking. The code for this loads beside the first screen. */
export const useAgentActivity = (): ComputedRef<boolean> => {
  const scope = getCurrentScope()
  const shell = shallowRef<ReturnType<typeof useNativeAgentShellStore>>()
  void import('../../agent/agent-shell-store.ts').then(store => {
    if (!scope?.active) return
    shell.value = store.useNativeAgentShellStore()
    return shell.value.readCachedRecents()
  })
  return computed(() => shell.value?.hasAgentActivity ?? false)
}
