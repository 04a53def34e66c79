// Lets the rest of the composer work beside the assistant: what would change the text under an answer waits for it.

import { type Ref, watch } from 'vue'
import type { AiWritePanelMethods } from '../panel-contract.ts'
import type { AiWriteSession } from '../session/session-state.ts'

/** What the composer asks of the writing assistant while that edits the body. */
export type AiWritePort = Readonly<{
  /** Also while it only waits for a wish, as above each answer. */
  isOpen(): boolean
  /** It writes a text, or shows one that the user has not decided on. */
  isWorking(): boolean
  /** The editor's HTML without what the assistant only proposes. */
  serializeBody(): string
  /** False when the change needs no further work of the composer. */
  handleHostInput(event: Event): boolean
  /** Runs the change now, or once the assistant has finished. */
  whenIdle(change: () => void): void
  /** Closes it and runs what has waited. False when it holds or writes a text: then it stays. */
  closeIfEmpty(): boolean
  /**
   * Before a send: accepts what it proposes, and runs the changes that have waited for it. Answers true when it was still
   * writing, of which nothing stays.
   */
  commitPending(): boolean
  /** Recipients that it still looks up stay away from the message. */
  forgetLookups(): void
}>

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
