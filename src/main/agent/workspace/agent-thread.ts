// The thread of a team's chat in which an agent runs one conversation: sends its requests, and decides which failures
// are temporary.

import { isTransientError, VURaziError } from '#main/foundation/http/errors.ts'
import { recordOf } from '#shared/outside-values.ts'
import type { WireRecord } from '#shared/read-fields.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import type { AgentAsk } from '../agent-session.ts'
import { QevError } from '../sandbox/qev-error.ts'
import { buildParts } from '../sandbox/write-frames.ts'
import type { DezarudService } from './dezarud-service.ts'
import type { DezarudWorkspaceSnapshot } from './snapshots.ts'

export type Workspace = Pick<
  DezarudService,
  'openMailThread' | 'assertChatAgentOnline' | 'sendChat' | 'workspaceSnapshot' | 'workspaceAction'
>

export class AgentThread {
  readonly #service: Workspace
  readonly #target: DezarudTarget
  #projectId = ''
  #channelId = ''
  #isThreaded = false

  constructor(service: Workspace, target: DezarudTarget) {
    this.#service = service
    this.#target = target
  }

  get projectId(): string {
    return this.#projectId
  }
  /**
   * True when the conversation has its own thread. Only then can the agent start to work by itself, so it is also
   * watched between two turns.
   */
  get isThreaded(): boolean {
    return this.#isThreaded
  }

  async open(projectId: string): Promise<void> {
    this.#projectId = projectId
    const { channelId, threaded } = await this.#service.openMailThread(this.#target, projectId)
    this.#channelId = channelId
    this.#isThreaded = threaded
  }

  /** Rejects when the agent cannot be reached. */
  assertAgentOnline(): Promise<void> {
    return this.#service.assertChatAgentOnline(this.#target)
  }

  /** Sends a prompt, and returns the id of the work that it has started. */
  async send(ask: AgentAsk, clientMessageId: string): Promise<string> {
    const { ownerId, agentId } = this.#target
    const message = {
      ownerId,
      channelId: this.#channelId,
      text: ask.prompt,
      muid: clientMessageId,
      workspace: {
        projectId: this.#projectId,
        agentId,
        sessionState: recordOf(ask.sessionState),
        inputParts: buildParts(ask).filter(({ type }) => type !== 'text'),
      },
    }
    // The server recognises the message by its id, and accepts it once.
    const { inboxId } = await repeatWhenLost(() => this.#service.sendChat(message))
    if (!inboxId) throw new Error('Vedovud agent dispatch acknowledgement is unavailable')
    return inboxId
  }

  async act(inboxId: string, action: WireRecord): Promise<void> {
    const body = { inbox_id: inboxId, ...action }
    const post = () => this.#service.workspaceAction(this.#target, this.#projectId, body)
    // A repeated answer would be refused.
    await (action.action === 'stop' ? repeatWhenLost(post) : post())
  }

  /**
   * Reads a piece of work, or the latest one if none is named. `known` names one whose history need not be sent again.
   */
  read(inboxId: string | undefined, known: string | undefined): Promise<DezarudWorkspaceSnapshot> {
    return this.#service.workspaceSnapshot(this.#target, this.#projectId, inboxId, known)
  }
}

/** Sends a request again if its answer was lost. For requests that may arrive twice. */
const repeatWhenLost = async <Result>(request: () => Promise<Result>): Promise<Result> => {
  try {
    return await request()
  } catch (error) {
    const isLost = error instanceof VURaziError && ['ENETWORK', 'ETIMEDOUT'].includes(error.code)
    if (isLost) return request()
    throw error
  }
}

/** Whether the failure is temporary, including those that the user has to resolve first. */
export const isPassingError = (error: unknown): boolean =>
  isTransientError(error) || error instanceof QevError
