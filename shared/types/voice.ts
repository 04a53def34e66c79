/** What the dictation service asks to be done with the text that is being dictated to. */
export type VoiceAction =
  | Readonly<{ type: 'insert'; value: string }>
  /** Of a kind that this version does not know. `raw` is the server's own record. */
  | Readonly<{ type: 'unknown'; raw: Readonly<Record<string, unknown>> }>

export type VoiceMessage =
  | Readonly<{ type: 'opened' | 'session_started' | 'finish' | 'closed' }>
  | Readonly<{
      type: 'transcription_delta' | 'transcription_complete' | 'whisper_transcription'
      text: string
    }>
  | Readonly<{ type: 'computer'; actions: readonly VoiceAction[] }>
  | Readonly<{ type: 'error'; message: string }>

/** Every window hears of every dictation. `sessionId` is the one that the window has made up. */
export type VoiceEvent = VoiceMessage & Readonly<{ sessionId: string }>
