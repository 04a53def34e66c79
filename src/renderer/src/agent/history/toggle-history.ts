import { nextTick } from 'vue'
import { focusableIn } from '#renderer/components/dialog-focus.ts'
import { useNativeAgentShellStore } from '../agent-shell-store.ts'

/** Folds the list of conversations, or brings it back. Each has a button of its own, and the keyboard goes on at the other. */
export const toggleHistory = async (): Promise<void> => {
  useNativeAgentShellStore().toggleHistory()
  await nextTick()
  focusableIn(document.body, '[data-toggles-history]')[0]?.focus()
}
