import { readonly, ref, watch } from 'vue'
import type { ImapAgentCardTarget } from '#renderer/core/shell-requests.ts'
import { type ImapCardResult, useImapAgentCardStore } from '../imap-agent-card.ts'

/** Lets a card open the form that connects an account, and reports how that ended. */
export const useImapWizard = (cardId: string, onEnd: (result: ImapCardResult) => void) => {
  const cards = useImapAgentCardStore()
  const isConnecting = ref(false)
  watch(
    () => cards.resultNonce,
    () => {
      const result = cards.lastResult
      if (result?.callId !== cardId) return
      isConnecting.value = false
      onEnd(result)
    },
    // Two cards may get results at the same moment, and the store keeps only the last one.
    { flush: 'sync' },
  )
  return {
    isConnecting: readonly(isConnecting),
    connect(prefill: ImapAgentCardTarget['prefill']): void {
      if (isConnecting.value) return
      isConnecting.value = true
      cards.requestOpen({ callId: cardId, prefill })
    },
  }
}
