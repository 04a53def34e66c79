/** What the dictation service asks the client to do with the text field. */
export type VoiceAction =
  | Readonly<{ type: 'insert'; value: string }>
  /** An action that this version does not know. `raw` is the server's own record. */
  | Readonly<{ type: 'unknown'; raw: Readonly<Record<string, unknown>> }>

export type VoiceMessage =
  | Readonly<{ type: 'opened' | 'session_started' | 'finish' | 'closed' }>
  | Readonly<{
      type: 'transcription_delta' | 'transcription_complete' | 'whisper_transcription'
      text: string
    }>
  | Readonly<{ type: 'computer'; actions: readonly VoiceAction[] }>
  | Readonly<{ type: 'error'; message: string }>

/** Sent to every window, for every dictation. `sessionId` is the id that a window has made up for it. */
export type VoiceEvent = VoiceMessage & Readonly<{ sessionId: string }>
