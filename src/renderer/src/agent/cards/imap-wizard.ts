import { readonly, ref, watch } from 'vue'
import type { ImapAgentCardTarget } from '#renderer/core/shell-requests.ts'
import { type ImapCardResult, useImapAgentCardStore } from '../imap-agent-card.ts'

/** Lets a card connect a mailbox in the settings, and tells it how that has ended. */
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
    // One card may be told in the same moment as another, and only the last result is kept.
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
