// One turn of a chat with the mail agent of the backend. What it says is handed on as it comes.

import { getLogger } from '#main/foundation/logger.ts'
import { resolveUserTimeZone } from '#main/foundation/time-zone.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import type { AIConversationEvent } from '#shared/types/ai-conversation.ts'
import { AnswerStreams } from './answer-streams.ts'
import { readObjects } from './object-streams.ts'

export type AIConversationRequest = Readonly<{
  /** Made up by the caller; every event of the turn carries it. */
  reqId: string
  userInput: string
  /** The conversation so far. */
  messages?: readonly unknown[]
  /** Goes on with the project of an earlier turn. */
  projectId?: string
  chatSessionId?: string
  sessionState?: Readonly<Record<string, unknown>>
}>

type Listener = (event: AIConversationEvent) => void

const log = getLogger('main')

export class AIConversationService {
  readonly #pushToWindows: Listener
  readonly #streams: AnswerStreams
  readonly #listeners = new Set<Listener>()

  constructor(pushToWindows: Listener, backend: BackendAccess) {
    this.#pushToWindows = pushToWindows
    this.#streams = new AnswerStreams('AIConversation', backend)
  }

  /** All that follows comes as events. */
  ask(request: AIConversationRequest): void {
    const { reqId, userInput, messages = [], projectId, chatSessionId, sessionState } = request
    if (!this.#streams.accepts('ask', reqId)) return
    log.info('[AIConversation] Start', {
      reqId,
      inputLen: userInput.length,
      history: messages.length,
      project: projectId ? 'reuse' : 'new',
    })
    const body = {
      type: 'email_agent',
      user_s_input: userInput,
      messages,
      ...(projectId && { project_id: projectId }),
      ...(chatSessionId && { chat_session_id: chatSessionId }),
      session_state: { user_timezone: resolveUserTimeZone(), ...sessionState },
    }
    this.#streams.start(
      reqId,
      { path: '/api/agent/ask_proxy', body, read: readObjects },
      {
        take: payload => this.#push({ reqId, type: 'event', payload }),
        end: () => this.#push({ reqId, type: 'done' }),
        fail: message => this.#push({ reqId, type: 'error', message }),
      },
    )
  }

  /** Safe with any id. */
  cancel(reqId: string): void {
    this.#streams.cancel(reqId)
  }

  cancelAll(): void {
    this.#streams.cancelAll()
  }

  /** Hears every event of every turn, after the windows. Returns its remover. */
  addEventListener(listener: Listener): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  #push(event: AIConversationEvent): void {
    this.#pushToWindows(event)
    for (const listener of this.#listeners)
      try {
        listener(event)
      } catch (error) {
        log.error('[AIConversation] local listener threw', { err: error })
      }
  }
}
