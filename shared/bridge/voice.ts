import type { VoiceEvent } from '#shared/types/voice.ts'
import { event, operation } from './table.ts'

type Dictation = Readonly<{ sessionId: string }>

/** Dictation: speech that becomes text. */
export const voiceTable = {
  start: operation<[dictation: Dictation], true>(),
  /** 16-bit samples of one channel, 24,000 a second. */
  audioChunk: operation<[chunk: Dictation & Readonly<{ pcm: Uint8Array }>], true>(),
  /** The user has finished speaking. The rest of the text is still to come. */
  commit: operation<[dictation: Dictation], true>(),
  stop: operation<[dictation: Dictation], true>(),
  onEvent: event<VoiceEvent>(),
} as const
