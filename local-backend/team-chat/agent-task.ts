import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import type { AskPayload, PermissionReply } from '../agent/client-frames.ts'
import type { AgentWireEvent } from '../agent/event-log.ts'
import { projectFiles } from '../agent/project-files.ts'
import type { StoredMessage } from '../agent/project-records.ts'
import type { PlayedScene } from '../agent/scene.ts'
import { scriptedAgent } from '../agent/scripted-agent.ts'
import { Turn } from '../agent/turn.ts'
import type { UserStore } from '../store/user-store.ts'

/** How long a task stays queued, so that a person can see this state. */
const QUEUED_MS = 1_200

const PHASES = {
  completed: 'completed',
  aborted: 'aborted',
  error: 'failed',
  /** The agent has left before the task was done. */
  server_closed: 'needs_attention',
} as const

type Phase = 'queued' | 'working' | (typeof PHASES)[keyof typeof PHASES]

export type TaskAction =
  | Readonly<{ action: 'stop' }>
  | Readonly<{ action: 'question'; request_id: string; answers: readonly (readonly string[])[] }>
  | (Readonly<{ action: 'permission'; request_id: string }> & PermissionReply)

type Given = Readonly<{
  projectId: string
  agentId: string
  ask: AskPayload
  scene: PlayedScene
  /** The origin at which the application reaches this backend. */
  origin: string
  /** The task stays queued until this settles. */
  heldUntil: Promise<unknown> | undefined
  onAnswer(text: string): void
}>

/**
 * The work of a team agent on one message. Clients have no connection to it: they ask for a snapshot to see
 * its progress.
 */
export class AgentTask {
  readonly id = `inbox_${randomUUID()}`
  readonly projectId: string
  readonly agentId: string
  readonly #store: UserStore
  readonly #given: Given
  readonly #turn: Turn
  readonly #messages = new Map<string, StoredMessage>()
  readonly #stopped = new AbortController()
  #phase: Phase = 'queued'
  #failureCode: string | undefined

  constructor(store: UserStore, given: Given) {
    this.projectId = given.projectId
    this.agentId = given.agentId
    this.#store = store
    this.#given = given
    const { projectId, origin } = given
    const { conduct, projects } = store.of(scriptedAgent)
    const files = store.of(projectFiles)
    this.#turn = new Turn(given.ask, {
      projectId,
      store,
      origin,
      emit: event => this.#follow(event),
      keep: message => this.#keep(message),
      save: delivered => {
        // The conversation may have been deleted meanwhile.
        if (projects.get(projectId)) for (const file of delivered) files.put(projectId, file)
      },
      isLifelike: () => conduct.isLifelike,
      cutConnections: () => {},
      sayGoodbye: () => {},
    })
    this.#keep({
      id: randomUUID(),
      role: 'user',
      content: given.ask.parts,
      session_state: given.ask.message_session_state ?? {},
      created_at: new Date().toISOString(),
    })
  }

  get isBusy(): boolean {
    return this.#phase === 'queued' || this.#phase === 'working'
  }

  get snapshot(): object {
    return {
      inbox_id: this.id,
      busy: this.isBusy,
      phase: this.#phase,
      history_pending: false,
      ...(this.#failureCode && { failure_code: this.#failureCode }),
      messages: [...this.#messages.values()],
    }
  }

  /** Plays the task to its end. Never rejects. */
  async play(): Promise<void> {
    const { heldUntil, scene } = this.#given
    const { signal } = this.#stopped
    const isStopped = new Promise<void>(resolve => signal.addEventListener('abort', () => resolve()))
    if (this.#store.of(scriptedAgent).conduct.isLifelike)
      await Promise.race([pause(QUEUED_MS, undefined, { ref: false }), isStopped])
    await Promise.race([heldUntil, isStopped])
    if (signal.aborted) {
      this.#phase = 'aborted'
      return
    }
    this.#phase = 'working'
    this.#phase = PHASES[await this.#turn.play(scene)]
  }

  /**
   * Passes on the user's answer, or stops the task. Returns false when the task has not asked for this
   * answer. Does nothing after the end.
   */
  act(action: TaskAction): boolean {
    if (!this.isBusy) return true
    if (action.action === 'stop') {
      this.#stopped.abort()
      this.#turn.stop()
      return true
    }
    if (action.action === 'question')
      return this.#turn.answer('question', action.request_id, { answers: action.answers })
    const { reply, message } = action
    return this.#turn.answer('permission', action.request_id, { reply, message })
  }

  #follow({ type, message_id: id, delta, code }: AgentWireEvent): void {
    if (type === 'sys.error') this.#failureCode = String(code)
    if (type !== 'message_field_delta') return
    const before = this.#messages.get(String(id))
    this.#messages.set(String(id), {
      id: String(id),
      role: 'assistant',
      created_at: new Date().toISOString(),
      ...before,
      content: `${before?.content ?? ''}${delta}`,
    })
  }

  #keep(message: StoredMessage): void {
    this.#messages.set(message.id, message)
    this.#store.of(scriptedAgent).projects.addMessage(this.projectId, message)
    if (message.role === 'assistant' && typeof message.content === 'string' && message.content)
      this.#given.onAnswer(message.content)
  }
}
