// Sends one turn of a chat to the backend's mail agent, and passes its answer on as it arrives.

import { getLogger } from '#main/foundation/logger.ts'
import { resolveUserTimeZone } from '#main/foundation/time-zone.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import type { AIConversationEvent } from '#shared/types/ai-conversation.ts'
import { AnswerStreams } from './answer-streams.ts'
import { readObjects } from './object-streams.ts'

export type AIConversationRequest = Readonly<{
  /** Chosen by the caller. Every event of the turn contains it. */
  reqId: string
  userInput: string
  /** The conversation so far. */
  messages?: readonly unknown[]
  /** Continues the project of an earlier turn. */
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

  /** Starts a turn. Its answer arrives as events. */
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

  /** Does nothing for an unknown id. */
  cancel(reqId: string): void {
    this.#streams.cancel(reqId)
  }

  cancelAll(): void {
    this.#streams.cancelAll()
  }

  /**
   * Adds a listener for all events of all turns, which are sent to the windows first. Returns a function that removes
   * it.
   */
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
