import { isRecord } from '#shared/outside-values.ts'
import { filledText, wireList } from '#shared/read-fields.ts'
import type { QevFrame } from '../sandbox/frame.ts'

type Reading = Readonly<{
  messages: unknown
  projectId: string
  /** The id of the prompt whose answer is read. */
  clientMessageId: string | undefined
}>

/** Turns snapshots into frames. A snapshot always contains every message, and the owner gets only what is new. */
export class SnapshotMessages {
  /** The messages as they were last reported, by id. */
  readonly #told = new Map<string, string>()
  readonly #startedIds = new Set<string>()

  framesOf({ messages, projectId, clientMessageId }: Reading): readonly QevFrame[] {
    const frames: QevFrame[] = []
    const add = (messageType: 'message_start' | 'message_result', payload: object) =>
      frames.push({
        type: 'message',
        messageType,
        replay: false,
        payload: { ...payload, project_id: projectId },
      })

    for (const message of wireList(messages).filter(isRecord)) {
      const id = filledText(message.id)
      if (!id) continue
      // The window already shows the prompt with the id that it has chosen.
      if (clientMessageId && message.role === 'user' && !this.#startedIds.has(id)) {
        this.#startedIds.add(id)
        add('message_start', { message_id: id, role: 'user', client_message_id: clientMessageId })
      }
      const text = JSON.stringify(message)
      if (this.#told.get(id) === text) continue
      this.#told.set(id, text)
      add('message_result', { message_id: id, message })
    }
    return frames
  }
}
