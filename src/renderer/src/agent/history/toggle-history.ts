import { nextTick } from 'vue'
import { focusableIn } from '#renderer/components/dialog-focus.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'

/**
 * Hides the list of conversations, or shows it again. Each action has its own button, and the focus moves to the other one.
 */
export const toggleHistory = async (): Promise<void> => {
  useNativeAgentShellStore().toggleHistory()
  await nextTick()
  focusableIn(document.body, '[data-toggles-history]')[0]?.focus()
}
