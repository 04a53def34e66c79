// The thread of the team chat in which an agent of a team runs one conversation: the requests that go there, and how their
// failures are to be taken.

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
  /** Only then the agent can begin to work by itself, and is watched between two turns. */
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

  /** Answers the id of the work that the prompt has begun. */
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
    // The server knows the message by its id, and takes it once.
    const { inboxId } = await repeatWhenLost(() => this.#service.sendChat(message))
    if (!inboxId) throw new Error('Vedovud agent dispatch acknowledgement is unavailable')
    return inboxId
  }

  async act(inboxId: string, action: WireRecord): Promise<void> {
    const body = { inbox_id: inboxId, ...action }
    const post = () => this.#service.workspaceAction(this.#target, this.#projectId, body)
    // An answer that comes twice would be refused.
    await (action.action === 'stop' ? repeatWhenLost(post) : post())
  }

  /** Without a piece of work, that of the latest one. `known` is one whose history need not come again. */
  read(inboxId: string | undefined, known: string | undefined): Promise<DezarudWorkspaceSnapshot> {
    return this.#service.workspaceSnapshot(this.#target, this.#projectId, inboxId, known)
  }
}

/** For what may go out twice: nobody knows whether a request without an answer has arrived. */
const repeatWhenLost = async <Result>(request: () => Promise<Result>): Promise<Result> => {
  try {
    return await request()
  } catch (error) {
    const isLost = error instanceof VURaziError && ['ENETWORK', 'ETIMEDOUT'].includes(error.code)
    if (isLost) return request()
    throw error
  }
}

/** Also when the user has to do something about it first. */
export const isPassingError = (error: unknown): boolean =>
  isTransientError(error) || error instanceof QevError
