// What the writing panel can also do when somebody provides it. Null hides its controls.

import type { ComputedRef, Ref } from 'vue'
import type { AiWriteRequest } from '#shared/types/ai-write.ts'

export type ProposalTurnResult =
  | 'aborted'
  /** The same wish goes on as a plain text, under a new request id. */
  | 'fallback'
  | 'rejected'
  /** Nothing was to change, and the answer says why. */
  | 'completed'
  | 'clarified'
  /** A proposal is shown. */
  | 'applied'

/** Proposals that show in the body as struck and added words. They live in the fields of the panel that opened it. */
export type ProposalPort = Readonly<{
  runTurn(reqId: string, request: AiWriteRequest, signal: AbortSignal): Promise<ProposalTurnResult>
  /** Asks again after a rejection. */
  regenerate(): Promise<void>
  /** These two end the pending proposal, reset the panel and close it. */
  accept(): void
  discard(): void
  /** Takes it out of the body, and the panel stays. */
  revertPreview(): void
  /** Puts the panel back to where it stood before a proposal moved it. */
  restoreAnchorHome(): void
}>

/** Speech that becomes text in the prompt. */
export type DictationPort = Readonly<{
  recordingStatus: Ref<'start' | 'connecting' | 'speech' | 'processing'>
  statusText: ComputedRef<string>
  interimText: Readonly<Ref<string>>
  handleMicClick(): void
  /** Ends it and inserts nothing. */
  cleanup(): void
}>
