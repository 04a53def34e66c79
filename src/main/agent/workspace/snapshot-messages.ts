import { isRecord } from '#shared/outside-values.ts'
import { filledText, wireList } from '#shared/read-fields.ts'
import type { QevFrame } from '../sandbox/frame.ts'

type Reading = Readonly<{
  messages: unknown
  projectId: string
  /** Of the prompt whose answer is read. */
  clientMessageId: string | undefined
}>

/** A snapshot always holds every message, and the owner hears of what is new in it. */
export class SnapshotMessages {
  /** As they were last told, by id. */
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
      // The window shows the prompt already, under the id that it has made up.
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
