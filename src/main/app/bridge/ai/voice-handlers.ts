/*
 * Passes the steps of a voice session to its service, with `answer` around each call. The session
 * id comes with each request, so the audio, the commit and the stop name the session they belong
 * to.
 */
import type { VoiceRealtimeService } from '#main/ai/voice.ts'
import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'

export type VoiceServices = Readonly<{ voice: VoiceRealtimeService }>

export const voiceHandlers = ({ voice }: VoiceServices) =>
  ({
    start: (_window, { sessionId }) => answer(() => voice.start(sessionId)),
    audioChunk: (_window, { sessionId, pcm }) => answer(() => voice.sendAudioChunk(sessionId, pcm)),
    commit: (_window, { sessionId }) => answer(() => voice.commit(sessionId)),
    stop: (_window, { sessionId }) => answer(() => voice.stop(sessionId)),
  }) satisfies HandlersOf<'voice'>
