// Lets the rest of the composer work beside the assistant: what would change the text under an answer waits for it.

import { type Ref, watch } from 'vue'
import type { AiWritePort } from '../ai-write-port.ts'
import type { AiWritePanelMethods } from '../panel-contract.ts'
import type { AiWriteSession } from '../session/session-state.ts'

/** For names that the assistant gives as recipients. */
export type AiWriteLookups = {
  /** A search that began under another one has no effect any more. */
  aiLookupEpoch: number
  /** The message leaves now, so nothing is looked up. */
  isCommittingForSend: boolean
}

export const createAiWritePort = (
  session: AiWriteSession,
  panel: Readonly<Ref<AiWritePanelMethods | null>>,
  state: AiWriteLookups,
): AiWritePort => {
  const waiting: (() => void)[] = []
  const runWaiting = (): void => {
    for (const change of waiting.splice(0)) change()
  }
  const isWorking = (): boolean => session.isOpen && panel.value?.isWorking === true
  watch(isWorking, isBusy => isBusy || runWaiting(), { flush: 'post' })

  return {
    isOpen: () => session.isOpen,
    isWorking,
    serializeBody: () => session.serializeBody(),
    handleHostInput: session.handleHostInput,
    whenIdle(change) {
      if (isWorking()) waiting.push(change)
      else change()
    },
    closeIfEmpty() {
      if (isWorking()) return false
      session.commit('bail')
      runWaiting()
      return true
    },
    commitPending() {
      state.isCommittingForSend = true
      let wasWriting = false
      try {
        if (session.isOpen) wasWriting = panel.value?.forceCommit() === true
      } finally {
        state.isCommittingForSend = false
      }
      runWaiting()
      return wasWriting
    },
    forgetLookups() {
      state.aiLookupEpoch++
    },
  }
}
