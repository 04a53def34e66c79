// What the writing panel can also do when somebody provides it. Null hides its controls.

import type { ComputedRef, Ref } from 'vue'

/** Speech that becomes text in the prompt. */
export type DictationPort = Readonly<{
  recordingStatus: Ref<'start' | 'connecting' | 'speech' | 'processing'>
  statusText: ComputedRef<string>
  interimText: Readonly<Ref<string>>
  handleMicClick(): void
  /** Ends it and inserts nothing. */
  cleanup(): void
}>
