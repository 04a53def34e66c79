// What the composer asks of the assistant's panel while that is mounted.

import type { AiWritePanelState } from '../panel-state.ts'

export type AiWritePanelMethods = Readonly<{
  /** A turn runs, or its result waits for the user. */
  isWorking: boolean
  /** Fills the field and sends nothing. */
  prefillPrompt(text: string): void
  /** Ends the running turn. What has arrived stays as a result. */
  handleStop(): void
  /** Before a send: accepts what is shown, and closes. */
  forceCommit(): void
  exportState(): AiWritePanelState
  importState(state: AiWritePanelState): void
  /** An accepted proposal was taken back. */
  markV2Undone(interactionId: string): void
}>
