// Writes and reads the messages on the socket of a dictation. Each is a JSON record with `type` and its data.

import { isRecord, recordOf, textOf } from '#shared/outside-values.ts'
import { wireList } from '#shared/read-fields.ts'
import type { VoiceAction, VoiceMessage } from '#shared/types/voice.ts'

const OPERATING_SYSTEMS: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macos', win32: 'windows' }

/** Describes the first message. The service adapts its text to the place where it is inserted. */
export const describeStart = (sessionId: string, version: string) => ({
  type: 'start',
  context: {
    sessionId: `desktop-aiwrite-${sessionId}`,
    app: { version },
    os: { type: OPERATING_SYSTEMS[process.platform] ?? 'linux', version: '1.0' },
    cursorState: { isEditable: true, hasCursor: true, hasSelection: false, selectedText: '' },
  },
})

/** Undefined for messages that do not concern the windows. */
export const readVoiceMessage = (message: unknown): VoiceMessage | undefined => {
  const { type, data } = recordOf(message)
  const { text, actions, msg, message: reason } = recordOf(data)
  switch (type) {
    case 'session_started':
    case 'finish':
      return { type }
    case 'transcription_delta':
    case 'transcription_complete':
    case 'whisper_transcription':
      return textOf(text) ? { type, text: textOf(text) } : undefined
    case 'computer':
      return { type, actions: wireList(actions).flatMap(readAction) }
    case 'error': {
      const message = [msg, reason, 'voice error'].find(words => typeof words === 'string')
      return { type, message: textOf(message) }
    }
    default:
      return undefined
  }
}

const readAction = (entry: unknown): readonly VoiceAction[] => {
  if (!isRecord(entry)) return []
  const { type, value } = entry
  if (type === 'insert' && typeof value === 'string') return [{ type, value }]
  return [{ type: 'unknown', raw: entry }]
}
