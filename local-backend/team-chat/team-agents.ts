import { randomUUID } from 'node:crypto'
import { type PromptParts, textOf } from '../agent/client-frames.ts'
import { findScene } from '../agent/scenes.ts'
import { scriptedAgent } from '../agent/scripted-agent.ts'
import { CHAT_WORKSPACES, type ChatAgent } from '../sample/team-chat.ts'
import type { UserStore } from '../store/user-store.ts'
import { AgentTask } from './agent-task.ts'

type Message = Readonly<{
  projectId: string
  agent: ChatAgent
  parts: PromptParts
  sessionState: Readonly<Record<string, unknown>>
  origin: string
  onAnswer(text: string): void
}>

/** The user's own agents in the team chat, with their status and their tasks. */
export class TeamAgents {
  /** The status of each agent by its id. Tests change them, also to one that no application knows. */
  readonly statuses = new Map<string, string>(
    CHAT_WORKSPACES.flatMap(({ agents }) => agents).map(({ id, isOnline }) => [
      id,
      isOnline ? 'idle' : 'offline',
    ]),
  )
  /** New tasks stay queued until this settles. */
  startHeldUntil: Promise<unknown> | undefined
  readonly #store: UserStore
  readonly #tasks: AgentTask[] = []

  constructor(store: UserStore) {
    this.#store = store
    store.onClose(() => {
      for (const task of this.#tasks) task.act({ action: 'stop' })
    })
  }

  statusOf({ id }: ChatAgent): string {
    const status = this.statuses.get(id) ?? 'offline'
    const isBusy = this.#tasks.some(task => task.agentId === id && task.isBusy)
    return status === 'idle' && isBusy ? 'running_turn' : status
  }

  /** Gives the message to the agent. Returns undefined when the agent is offline or refuses it. */
  start({ projectId, agent, parts, sessionState, origin, onAnswer }: Message): AgentTask | undefined {
    const scene = findScene(textOf(parts), this.#store.of(scriptedAgent).scenes)
    if (scene.refusal || this.statusOf(agent) === 'offline') return undefined
    const task = new AgentTask(this.#store, {
      projectId,
      agentId: agent.id,
      ask: { ask_id: randomUUID(), parts, message_session_state: sessionState },
      scene,
      origin,
      heldUntil: this.startHeldUntil,
      onAnswer,
    })
    this.#tasks.push(task)
    void task.play()
    return task
  }

  /** Finds an agent's task in a conversation: the named one, or the latest. */
  find(projectId: string, agentId: string, taskId?: string): AgentTask | undefined {
    return this.#tasks.findLast(
      task => task.projectId === projectId && task.agentId === agentId && (!taskId || task.id === taskId),
    )
  }
}

export const teamAgents = (store: UserStore): TeamAgents => new TeamAgents(store)
