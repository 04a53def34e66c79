import type { UserStore } from '../store/user-store.ts'
import type { AttachPayload } from './client-frames.ts'
import { createConduct } from './conduct.ts'
import type { AgentConnection } from './connection.ts'
import { Conversation, refuseForNow } from './conversation.ts'
import { projectFiles } from './project-files.ts'
import { agentProjects } from './projects.ts'
import type { Scene } from './scene.ts'
import { findScene, loadScenes } from './scenes.ts'

const sampleScenes = await loadScenes()

/**
 * The agent of a user with sample data. It plays the scenes of `sample/scenes/` over the real socket
 * protocol.
 */
export class ScriptedAgent {
  readonly conduct = createConduct()
  /** All scenes. Tests add their own. */
  readonly scenes: Scene[] = [...sampleScenes]
  readonly projects: ReturnType<typeof agentProjects>
  readonly #files: ReturnType<typeof projectFiles>
  readonly #store: UserStore
  readonly #conversations = new Map<string, Conversation>()

  constructor(store: UserStore) {
    this.projects = agentProjects(store)
    this.#files = store.of(projectFiles)
    this.#store = store
    store.onClose(() => {
      for (const conversation of this.#conversations.values()) conversation.close()
    })
  }

  /** Connects an application to a conversation and returns it, or undefined when it is refused. */
  async attach(connection: AgentConnection, payload: AttachPayload): Promise<Conversation | undefined> {
    const refuse = (code: string, message: string) =>
      void connection.send('sys.error', { code, message, fatal: true })
    if (!this.#store.sample)
      return refuse(payload.prewarm ? 'prewarm_disabled' : 'agent_unavailable', 'Your own mail has no agent')
    if (!payload.project_id) {
      if (payload.init) return this.#createSandbox(connection, payload, payload.init)
      return refuse('missing_project', 'An attach names a project, or what to create')
    }
    const conversation = this.find(payload.project_id)
    if (!conversation) return refuse('unknown_project', 'There is no such project')
    const { conduct } = this
    if (conversation.isBooting || conduct.bootingRefusals > 0) {
      if (!conversation.isBooting) conduct.bootingRefusals -= 1
      return void refuseForNow(connection, 'context_booting', conduct.retryAfterMs)
    }
    if (!payload.prewarm && this.projects.get(payload.project_id)?.isPrepared)
      this.projects.change(payload.project_id, { isPrepared: false })
    conversation.attach(connection, payload)
    connection.send('sys.ready')
    return conversation
  }

  /** Returns the conversation of a project, and opens it if nobody has done so since the start. */
  find(projectId: string): Conversation | undefined {
    const open = this.#conversations.get(projectId)
    if (open || !this.projects.get(projectId)) return open
    const conversation = new Conversation({
      projectId,
      store: this.#store,
      projects: this.projects,
      files: this.#files,
      conduct: this.conduct,
      findScene: prompt => findScene(prompt, this.scenes),
    })
    this.#conversations.set(projectId, conversation)
    return conversation
  }

  /** Closes the sandbox of a conversation, as after a crash. The next one knows only what was stored. */
  loseSandbox(projectId: string): void {
    this.#conversations.get(projectId)?.close()
    this.#conversations.delete(projectId)
  }

  /** Returns whether there was a conversation to delete. */
  delete(projectId: string): boolean {
    this.loseSandbox(projectId)
    this.#files.delete(projectId)
    return this.projects.delete(projectId)
  }

  async #createSandbox(
    connection: AgentConnection,
    payload: AttachPayload,
    { project_type: type, name, session_state: sessionState }: NonNullable<AttachPayload['init']>,
  ): Promise<Conversation | undefined> {
    const { id } = this.projects.create({
      type,
      name,
      sessionState,
      isPrepared: payload.prewarm === true,
    })
    const conversation = this.find(id)
    if (!conversation) return undefined
    conversation.isBooting = true
    const mint = async () => {
      await this.conduct.mintHeldUntil
      connection.send('sys.project_minted', { project_id: id })
      // Without a connection, no application would ever learn of this project.
      if (!connection.isOpen) this.delete(id)
    }
    const boot = async () => {
      await this.conduct.bootHeldUntil
      conversation.isBooting = false
      conversation.attach(connection, payload)
      connection.send('sys.ready')
    }
    const minted = mint()
    await boot()
    void minted
    return conversation
  }
}

/** Opens the user's agent: `store.of(scriptedAgent)`. */
export const scriptedAgent = (store: UserStore): ScriptedAgent => new ScriptedAgent(store)
