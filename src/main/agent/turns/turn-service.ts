// Runs the conversations with the agent. They belong to the main process and not to a window, so that they go on when
// their view closes.

import { randomUUID } from 'node:crypto'
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { normalizeDezarudTarget } from '#shared/agent/dezarud-target.ts'
import { messageOf } from '#shared/outside-values.ts'
import type {
  AgentAnswerRequest,
  AgentDeckRequest,
  AgentInjectRequest,
  AgentRating,
  AgentResumeRequest,
  AgentSendRequest,
  AgentStartRequest,
  SubagentRequest,
} from '#shared/types/agent-requests.ts'
import type { AgentAsk } from '../agent-session.ts'
import type { PrewarmLease, QevPrewarmService } from '../sandbox/prewarmed-slot.ts'
import type { AgentTurn } from './agent-turn.ts'
import { describeForUser } from './error-keys.ts'
import { LiveTurns, type TurnCollaborators } from './live-turns.ts'
import { abortSubagent, createProject, submitRating } from './project-requests.ts'
import { projectTitleOf } from './typed-words.ts'

export type AgentCollaborators = TurnCollaborators &
  Readonly<{
    auth: BackendAccess['auth']
    environment: Pick<EnvProvider, 'getURL' | 'httpDomain'>
    /** Provides a sandbox that starts while the user still writes. */
    prewarm: Pick<QevPrewarmService, 'arm' | 'claim' | 'abort'>
    projectCreated?: (projectId: string, title: string) => void
    /** Resolves when the server has the new name. */
    renameProject?: (projectId: string, title: string) => Promise<unknown>
  }>

/**
 * The session state that the project of a prewarmed sandbox already contains. A conversation with more state needs its
 * own project.
 */
const PREWARMED_STATE_KEYS: ReadonlySet<string> = new Set(['user_timezone'])

const VIEW_CLOSED = 'view closed'

const log = getLogger('main')

export class NativeAgentService {
  readonly #needs: AgentCollaborators
  readonly #turns: LiveTurns
  /** The starts whose project is not known yet, by request. An aborted start is no longer wanted. */
  readonly #starts = new Map<string, AbortController>()

  constructor(needs: AgentCollaborators) {
    this.#needs = needs
    this.#turns = new LiveTurns(needs)
  }

  /**
   * Starts or resumes a conversation once `check` has passed, and throws if that does. Does nothing if the request was
   * cancelled or detached meanwhile, or the user has signed out. Only a prompt for an existing conversation is still
   * sent after its view has closed.
   */
  async openAfter(
    check: () => Promise<void>,
    request: AgentStartRequest | AgentResumeRequest,
  ): Promise<void> {
    const { reqId, projectId } = request
    if (this.#isActive(reqId)) return
    const wait = new AbortController()
    this.#starts.set(reqId, wait)
    try {
      await check()
    } finally {
      if (!wait.signal.aborted) this.#starts.delete(reqId)
    }
    const isLeft = wait.signal.reason === VIEW_CLOSED
    const isSaid = 'prompt' in request && Boolean(projectId)
    if (wait.signal.aborted && !(isLeft && isSaid)) return
    if ('prompt' in request) this.start(request)
    else this.resume(request)
    if (isLeft) this.detach(reqId)
  }

  /** Resolves when the user's unsent messages are known again. */
  startForUser(userId: string): Promise<void> {
    return this.#turns.openForUser(userId)
  }

  /** Starts or continues a conversation, and sends the prompt. The results arrive as events. */
  start(request: AgentStartRequest): void {
    const { reqId } = request
    if (!reqId) log.warn('[NativeAgent] start without reqId')
    if (!reqId || this.#isActive(reqId)) return
    const start = new AbortController()
    this.#starts.set(reqId, start)
    void this.#run(request, start.signal)
  }

  /** Opens a conversation again. The server repeats its messages. */
  resume({ reqId, projectId, useModel, dezarudTarget }: AgentResumeRequest): void {
    const isComplete = Boolean(reqId && projectId)
    if (!isComplete) log.warn('[NativeAgent] resume missing reqId/projectId')
    if (!isComplete || this.#isActive(reqId)) return
    const turn = this.#turns.open({ reqId, projectId, dezarudTarget })
    this.#turns.push({ reqId, kind: 'project', projectId })
    log.info('[NativeAgent] resume', { reqId, projectId })
    this.#turns.attach(turn, useModel).catch((error: unknown) => {
      if (this.#turns.isLive(turn)) this.#fail('resume threw', reqId, error)
    })
  }

  send(request: AgentSendRequest): void {
    const turn = this.#find(request.reqId, 'send')
    if (!turn) return
    this.#turns.ask(turn, askOf(request))
  }

  /** Adds a message to the running turn. Returns false if it was not sent, so that the window keeps it. */
  inject({ reqId, ...injection }: AgentInjectRequest): boolean {
    const turn = this.#find(reqId, 'inject')
    if (!turn) return false
    if (turn.session.inject) return turn.session.inject(injection)
    log.warn('[NativeAgent] inject unsupported', { reqId })
    return false
  }

  answer(request: AgentAnswerRequest): void {
    const session = this.#find(request.reqId, 'answer')?.session
    if (request.kind === 'question') session?.answerQuestion(request.id, request.answer ?? [])
    else session?.answerPermission(request.id, request.reply ?? 'reject', request.message)
    this.#turns.noteUndelivered()
  }

  deckWatch({ reqId, deck }: AgentDeckRequest): boolean {
    return this.#find(reqId, 'deckWatch')?.session.deckWatch(deck) ?? false
  }

  /** Stops the agent. Does nothing for an unknown id. */
  cancel(reqId: string): void {
    this.#dropStart(reqId)
    const turn = this.#turns.find(reqId)
    if (turn) this.#turns.cancel(turn)
  }

  /** Called when no window shows the conversation any more. The agent finishes its work. */
  detach(reqId: string): void {
    if (this.#dropStart(reqId, VIEW_CLOSED)) log.info('[NativeAgent] detach before attach → drop', { reqId })
    const turn = this.#turns.find(reqId)
    if (turn) this.#turns.detach(turn)
  }

  /** Called when the page that has shown the conversations is gone and could not report that. */
  detachAll(): void {
    for (const reqId of [...this.#starts.keys(), ...this.#turns.reqIds]) this.detach(reqId)
  }

  /** Called when the user signs out, and when the application ends. */
  cancelAll(): Promise<void> {
    for (const reqId of this.#starts.keys()) this.#dropStart(reqId)
    this.#needs.prewarm.abort()
    return this.#turns.cancelAll()
  }

  /** Called while the user writes the first prompt of a conversation. Cheap enough for every key press. */
  armPrewarm(): void {
    this.#needs.prewarm.arm()
  }

  submitRating(rating: AgentRating, userId: string | undefined): Promise<void> {
    const { projectId, reason, comment } = rating
    log.info('[NativeAgent] submitRating', {
      projectId,
      rating: rating.rating,
      hasReason: Boolean(reason),
      hasComment: Boolean(comment),
    })
    return submitRating(this.#needs, rating, userId)
  }

  /** Stops one task that the agent has delegated. Returns false when it had already ended. */
  async abortSubagent(request: SubagentRequest): Promise<boolean> {
    const { projectId, callId } = request
    log.info('[NativeAgent] abortSubagent', { projectId, callId })
    const aborted = await abortSubagent(this.#needs, request)
    log.info('[NativeAgent] abortSubagent done', { callId, aborted })
    return aborted
  }

  async #run(request: AgentStartRequest, signal: AbortSignal): Promise<void> {
    const { reqId } = request
    let lease: PrewarmLease | undefined
    let turn: AgentTurn | undefined
    try {
      if (canTakePrewarmed(request)) {
        lease = await this.#needs.prewarm.claim(undefined, signal)
        if (!lease && signal.aborted)
          return log.info('[NativeAgent] start cancelled during prewarm claim', { reqId })
      }
      const dezarudTarget = request.dezarudTarget && normalizeDezarudTarget(request.dezarudTarget)
      const title = projectTitleOf(request.displayText || request.prompt)
      const { useModel, createSessionState: sessionState } = request
      const projectId =
        request.projectId ||
        lease?.projectId ||
        (await createProject(this.#needs, { title, sessionState, dezarudTarget, useModel }))
      if (signal.aborted) return log.info('[NativeAgent] start cancelled before attach', { reqId })
      this.#starts.delete(reqId)

      this.#turns.push({ reqId, kind: 'project', projectId })
      if (!request.projectId) this.#needs.projectCreated?.(projectId, title)
      if (lease) this.#renameProject(projectId, title)
      turn = this.#turns.open({ reqId, projectId, dezarudTarget, firstAsk: askOf(request) })
      log.info('[NativeAgent] start', { reqId, projectId })
      await this.#turns.attach(turn, useModel)
    } catch (error) {
      // If it was ended on purpose, the window has been told already or does not wait any more.
      const isWanted = turn ? this.#turns.isLive(turn) : !signal.aborted
      if (isWanted) this.#fail('run threw', reqId, error)
    } finally {
      lease?.commit()
    }
  }

  #renameProject(projectId: string, title: string): void {
    this.#needs.renameProject?.(projectId, title).catch((error: unknown) => {
      log.warn('[NativeAgent] prewarm rename failed', { projectId, err: error })
    })
  }

  #fail(words: string, reqId: string, error: unknown): void {
    const message = messageOf(error)
    log.error(`[NativeAgent] ${words}`, { reqId, err: message })
    const { host } = new URL(this.#needs.environment.httpDomain)
    this.#turns.push({ reqId, kind: 'error', message, ...describeForUser(error, host) })
    this.#turns.push({ reqId, kind: 'done' })
    this.#starts.delete(reqId)
    const turn = this.#turns.find(reqId)
    if (turn) this.#turns.tearDown(turn)
  }

  #isActive(reqId: string): boolean {
    const isActive = this.#starts.has(reqId) || this.#turns.find(reqId) !== undefined
    if (isActive) log.warn('[NativeAgent] reqId already active', { reqId })
    return isActive
  }

  /** Returns whether there was a start without a project. */
  #dropStart(reqId: string, reason?: string): boolean {
    this.#starts.get(reqId)?.abort(reason)
    return this.#starts.delete(reqId)
  }

  #find(reqId: string, operation: string): AgentTurn | undefined {
    const turn = this.#turns.find(reqId)
    if (!turn) log.warn(`[NativeAgent] ${operation} for unknown`, { reqId })
    return turn
  }
}

const canTakePrewarmed = ({ projectId, dezarudTarget, createSessionState }: AgentStartRequest): boolean =>
  !projectId &&
  !dezarudTarget &&
  Object.keys(createSessionState ?? {}).every(key => PREWARMED_STATE_KEYS.has(key))

const askOf = (request: AgentStartRequest | AgentSendRequest): AgentAsk => ({
  prompt: request.prompt,
  clientMessageId: request.clientMessageId ?? randomUUID(),
  images: request.images,
  files: request.files,
  sessionState: request.sessionState,
})
