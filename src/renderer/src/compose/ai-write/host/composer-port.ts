// Lets the rest of the composer work beside the assistant: a change of the text waits while an answer is open.

import { type Ref, watch } from 'vue'
import type { AiWritePanelMethods } from '../panel-contract.ts'
import type { AiWriteSession } from '../session/session-state.ts'

/** What the composer asks of the writing assistant while that edits the body. */
export type AiWritePort = Readonly<{
  /** The panel is open, also while it only waits for a prompt, as above each answer. */
  isOpen(): boolean
  /** The assistant writes a text, or shows one that the user has not decided on. */
  isWorking(): boolean
  /** The editor's HTML without what the assistant only proposes. */
  serializeBody(): string
  /** Handles an input event in the editor. False when the composer has nothing more to do for it. */
  handleHostInput(event: Event): boolean
  /** Runs the change now, or once the assistant has finished. */
  whenIdle(change: () => void): void
  /** Closes the panel and runs what has waited. False when it holds or writes a text: then it stays. */
  closeIfEmpty(): boolean
  /**
   * Accepts what the assistant proposes, and runs the changes that have waited for it. Call it before a send. Returns
   * true when the assistant was still writing, of which nothing stays.
   */
  commitPending(): boolean
  /** Lets no recipient into the message who is still being looked up. */
  forgetLookups(): void
}>

/** State of the search for recipients whom the assistant gives by name. */
export type AiWriteLookups = {
  /** A search has no effect any more once this number has changed. */
  aiLookupEpoch: number
  /** The message is leaving, so nobody is looked up. */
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
