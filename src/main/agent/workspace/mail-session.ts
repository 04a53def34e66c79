// Runs one conversation with an agent of a Dezarud team. Prompts are messages in its thread, and the agent's work is
// read from snapshots. The owner gets the same frames and states as from the sandbox.

import { randomUUID } from 'node:crypto'
import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'
import { isTransientError } from '#main/foundation/http/errors.ts'
import { oneAtATime } from '#main/foundation/one-at-a-time.ts'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { RETURNED_ASK } from '#shared/agent/returned-ask.ts'
import { messageOf, parseJson, recordOf } from '#shared/outside-values.ts'
import { filledText, type WireRecord } from '#shared/read-fields.ts'
import type { AgentSessionState } from '#shared/types/agent-event.ts'
import type { AgentPermissionReply, AgentQuestionAnswers } from '#shared/types/agent-prompt.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import type { AgentAsk, AgentSession, AgentSessionEvents, Undelivered } from '../agent-session.ts'
import type { QevFrame } from '../sandbox/frame.ts'
import { QevError, type QevErrorReason } from '../sandbox/qev-error.ts'
import { AgentThread, isPassingError, type Workspace } from './agent-thread.ts'
import { SnapshotMessages } from './snapshot-messages.ts'
import type { DezarudWorkspaceSnapshot } from './snapshots.ts'

type Options = AgentSessionEvents &
  Readonly<{ dezarudService: Workspace; target: DezarudTarget; clock?: Clock }>

/** A prompt that is being sent, and after that the turn that it has started. */
type Sending = {
  readonly generation: number
  readonly clientMessageId: string
  stopRequested: boolean
  /** Resolves when the agent has the prompt, or will not get it. */
  arrived: Promise<unknown>
}

const BUSY_POLL_MS = 750
const IDLE_POLL_MS = 5000
const EXECUTION_FAILED = 'vedovud_agent_execution_failed'
const TOOLS_UNAVAILABLE = 'vedovud_agent_tools_unavailable'
/** The reasons that the user can resolve, which have their own codes. */
const CODED_REASONS: ReadonlySet<QevErrorReason> = new Set([
  'local_update_required',
  'gateway_setup_required',
  'agent_offline',
])

const log = taggedLog('[DezarudMailSession]')

export class DezarudMailSession implements AgentSession {
  readonly #thread: AgentThread
  readonly #events: AgentSessionEvents
  readonly #pollTimer: SingleTimer
  readonly #inTurn = oneAtATime()
  readonly #messages = new SnapshotMessages()
  #isClosed = false
  /** Increases with each prompt, each failure and the close. Results of earlier work are ignored. */
  #generation = 0
  #askId: string | undefined
  #sending: Sending | undefined
  /** Prompts that the agent may not have yet, including those that were followed by a newer one. */
  readonly #underWay = new Set<Sending>()
  readonly #inOrder = oneAtATime()
  /** Prompts of earlier generations have failed with the session, and their window offers to send them again. */
  #firstGeneration = 0
  /** The piece of work that is followed at the moment. */
  #inboxId: string | undefined
  /** Work that was followed by a newer prompt, with its own prompt. It is followed again when the newer one is done. */
  readonly #overtaken = new Map<string, Sending | undefined>()
  /** The earlier work that was last followed again. */
  #returnedInboxId: string | undefined
  /** The last snapshots of all unfinished work. An answer is sent to the work that has asked. */
  readonly #openWork = new Map<string, DezarudWorkspaceSnapshot>()
  /** The last finished work with a complete history. */
  #completedInboxId: string | undefined
  #isHistoryPending = false
  /** Prompts that the agent may not have received, by their ids. It accepts each of them once. */
  readonly #undeliveredPrompts = new Map<string, AgentAsk>()
  /** Answers that the agent may not have received, by the ids of their questions or requests. */
  readonly #undeliveredAnswers = new Map<string, WireRecord>()
  /** True when an answer has failed for a temporary reason, so that it is sent again after the next read. */
  #isAnswerLost = false
  /** The state of the running turn. */
  #workState: 'asking' | 'queued' | undefined
  #hasLastRunFailed = false
  #failureCode = EXECUTION_FAILED

  constructor({ dezarudService, target, clock = systemClock, onFrame, onState }: Options) {
    this.#thread = new AgentThread(dezarudService, target)
    this.#events = { onFrame, onState }
    this.#pollTimer = new SingleTimer(clock)
  }

  get activeAskId(): string | undefined {
    return this.#askId
  }

  async connectAndAttach({ projectId }: Readonly<{ projectId: string }>): Promise<void> {
    if (!projectId) throw new Error('Vedovud conversation is missing')
    this.#report('connecting')
    await this.#thread.open(projectId)
    if (this.#isClosed) return
    await this.#read()
    if (this.#isClosed) return
    await this.#repeatAnswers()
    if (this.#isClosed) return
    this.#report('ready')
    this.#tell({ type: 'sys.ready' })
    if (this.#workState) this.#report(this.#workState)
    if (this.#hasLastRunFailed) this.#tell({ type: 'sys.error', fatal: false, code: this.#failureCode })
    for (const prompt of [...this.#undeliveredPrompts.values()]) this.ask(prompt)
  }

  ask(ask: AgentAsk): string {
    if (this.#isClosed) throw new Error('Vedovud conversation is closed')
    const { clientMessageId = randomUUID() } = ask
    this.#undeliveredPrompts.set(clientMessageId, { ...ask, clientMessageId })
    this.#pollTimer.cancel()
    this.#generation += 1
    this.#hasLastRunFailed = false
    if (this.#thread.isThreaded && this.#inboxId) this.#overtaken.set(this.#inboxId, this.#sending)
    this.#inboxId = undefined
    const askId = randomUUID()
    this.#askId = askId
    this.#workState = 'asking'
    this.#report('asking')
    const generation = this.#generation
    const sending: Sending = {
      generation,
      clientMessageId,
      stopRequested: false,
      arrived: Promise.resolve(),
    }
    this.#sending = sending
    this.#underWay.add(sending)
    sending.arrived = this.#send(ask, askId, sending)
      .catch((error: unknown) => {
        if (!isPassingError(error)) this.#undeliveredPrompts.delete(clientMessageId)
        // The window shows the prompt as sent, even after a newer one.
        this.#fail(generation < this.#firstGeneration ? generation : this.#generation, error)
      })
      .finally(() => this.#underWay.delete(sending))
    return askId
  }

  answerQuestion(requestId: string, answers: AgentQuestionAnswers): void {
    void this.#answer(requestId, { action: 'question', request_id: requestId, answers })
  }

  answerPermission(requestId: string, reply: AgentPermissionReply, message?: string): void {
    void this.#answer(requestId, { action: 'permission', request_id: requestId, reply, message })
  }

  readUndelivered(): Undelivered {
    const answers = [...this.#undeliveredAnswers]
    const prompts = [...this.#undeliveredPrompts]
    return {
      answers: answers.map(([id, answer]) => [id, { frame: JSON.stringify(answer), timesSent: 1 }]),
      ...(prompts.length > 0 && { prompts }),
    }
  }

  resend({ answers, prompts = [] }: Undelivered): void {
    for (const [id, { frame }] of answers) this.#undeliveredAnswers.set(id, recordOf(parseJson(frame)))
    for (const [id, prompt] of prompts) this.#undeliveredPrompts.set(id, prompt)
  }

  abort(): void {
    void this.#stop()
  }

  /** Always false, because slides are shown only when they are finished. */
  deckWatch(): boolean {
    return false
  }

  async abortAndClose(): Promise<void> {
    const stopped = (this.#askId || this.#underWay.size > 0) && this.#stop()
    this.close()
    await stopped
  }

  close(): void {
    this.#isClosed = true
    this.#generation += 1
    this.#pollTimer.cancel()
  }

  async #send(ask: AgentAsk, askId: string, sending: Sending): Promise<void> {
    const { generation, clientMessageId } = sending
    const inboxId = await this.#inOrder(async () => {
      await this.#thread.assertAgentOnline()
      if (generation < this.#firstGeneration || sending.stopRequested) return undefined
      return this.#thread.send(ask, clientMessageId)
    })
    if (!inboxId) {
      if (sending.stopRequested && this.#isCurrent(generation)) this.#dropAsk(askId)
      return
    }
    this.#undeliveredPrompts.delete(clientMessageId)
    // Also done after the close, because nobody else would stop the new work.
    if (sending.stopRequested) await this.#thread.act(inboxId, { action: 'stop' })
    if (!this.#isCurrent(generation)) {
      this.#overtaken.set(inboxId, sending)
      return
    }
    // An agent may accept both prompts together.
    this.#overtaken.delete(inboxId)
    this.#inboxId = inboxId
    this.#tell({ type: 'qev.ack', accepted: true, askId })
    void this.#poll()
  }

  /** Ends a prompt that the user has stopped before the agent got it. */
  #dropAsk(askId: string): void {
    this.#askId = undefined
    this.#sending = undefined
    this.#workState = undefined
    this.#tell({ type: 'qev.ask.ended', askId, reason: 'aborted' })
    this.#report('ready')
    if (this.#thread.isThreaded) this.#pollAfter(IDLE_POLL_MS)
  }

  /** Resolves when the agent has been told. */
  async #stop(): Promise<void> {
    const underWay = [...this.#underWay]
    for (const sending of underWay) sending.stopRequested = true
    const all = [this.#inboxId, ...this.#overtaken.keys()]
    await Promise.all([
      ...underWay.map(({ arrived }) => arrived),
      ...all.map(inboxId => this.#act({ action: 'stop' }, inboxId)),
    ])
  }

  async #answer(requestId: string, answer: WireRecord): Promise<void> {
    this.#undeliveredAnswers.set(requestId, answer)
    if (await this.#act(answer, this.#findAsking(requestId))) this.#undeliveredAnswers.delete(requestId)
  }

  #findAsking(requestId: string): string | undefined {
    const asking = [...this.#openWork].find(([, work]) => JSON.stringify(work).includes(requestId))
    return asking?.[0] ?? this.#inboxId
  }

  /** Sends the answers again. If one is refused now, it has either arrived the first time or is no longer needed. */
  async #repeatAnswers(): Promise<void> {
    this.#isAnswerLost = false
    for (const [id, answer] of [...this.#undeliveredAnswers]) {
      try {
        const inboxId = this.#findAsking(id)
        if (inboxId) await this.#thread.act(inboxId, answer)
      } catch (error) {
        log.info('repeated answer refused', { projectId: this.#thread.projectId, err: error })
        if (isTransientError(error)) {
          this.#isAnswerLost = true
          continue
        }
      }
      this.#undeliveredAnswers.delete(id)
    }
    if (this.#isAnswerLost) this.#pollAfter(IDLE_POLL_MS)
  }

  /** Returns whether the agent has been told. */
  async #act(action: WireRecord, inboxId = this.#inboxId): Promise<boolean> {
    if (!inboxId || this.#isClosed) return false
    const generation = this.#generation
    try {
      await this.#thread.act(inboxId, action)
      return true
    } catch (error) {
      const isAnswer = action.action !== 'stop'
      if (this.#thread.isThreaded && isAnswer && isTransientError(error)) this.#isAnswerLost = true
      else this.#fail(generation, error)
      return false
    }
  }

  /**
   * Reads the state of the work. While nothing runs, a failure does not end the session, because the next read may
   * succeed.
   */
  async #poll(): Promise<void> {
    const generation = this.#generation
    const wasIdle = this.#askId === undefined
    try {
      await this.#read()
      if (this.#isAnswerLost && this.#isCurrent(generation)) await this.#repeatAnswers()
    } catch (error) {
      const isIdle = wasIdle && this.#askId === undefined
      const isTransient = isTransientError(error)
      if (!this.#thread.isThreaded || !(isIdle || isTransient)) {
        this.#fail(generation, error)
        return
      }
      if (!this.#isCurrent(generation)) return
      // The server does not know the earlier work any more.
      if (!isTransient) this.#inboxId = undefined
      this.#pollAfter(IDLE_POLL_MS)
    }
  }

  #pollAfter(delayMs: number): void {
    const generation = this.#generation
    if (this.#isClosed) return
    this.#pollTimer.arm(delayMs, () => {
      if (this.#isCurrent(generation)) void this.#poll()
    })
  }

  #read(): Promise<void> {
    const generation = this.#generation
    const inboxId = this.#inboxId
    const isWanted = () => this.#isCurrent(generation) && this.#inboxId === inboxId
    return this.#inTurn(async () => {
      if (!isWanted()) return
      const known = inboxId ? undefined : this.#completedInboxId
      const snapshot = await this.#thread.read(inboxId, known)
      if (isWanted()) this.#follow(snapshot, inboxId)
    })
  }

  #follow(snapshot: DezarudWorkspaceSnapshot, followedId: string | undefined): void {
    const inboxId = filledText(snapshot.inbox_id)
    if (followedId && inboxId && inboxId !== followedId)
      throw new Error('Vedovud agent snapshot does not match this turn')
    if (snapshot.unchanged === true) {
      this.#pollAfter(IDLE_POLL_MS)
      return
    }
    const { history_pending: isPending } = snapshot
    if (typeof isPending === 'boolean' && (isPending || !followedId)) this.#isHistoryPending = isPending
    this.#inboxId = inboxId ?? this.#inboxId
    const isBusy = snapshot.busy === true
    if (isBusy) this.#showWork(snapshot)
    else this.#workState = undefined
    if (this.#inboxId && isBusy) this.#openWork.set(this.#inboxId, snapshot)
    else if (this.#inboxId) this.#openWork.delete(this.#inboxId)

    const sending = followedId && this.#sending?.generation === this.#generation ? this.#sending : undefined
    const { messages } = snapshot
    const reading = { messages, projectId: this.#thread.projectId, clientMessageId: sending?.clientMessageId }
    for (const frame of this.#messages.framesOf(reading)) this.#tell(frame)

    if (isBusy) this.#pollAfter(BUSY_POLL_MS)
    else this.#endRun(snapshot)
  }

  #showWork({ phase }: DezarudWorkspaceSnapshot): void {
    if (!this.#askId) {
      // The agent works without a prompt of this session.
      const isReturn = this.#inboxId !== undefined && this.#inboxId === this.#returnedInboxId
      this.#askId = `${isReturn ? RETURNED_ASK : 'resume-'}${this.#inboxId ?? ''}`
      this.#tell({ type: 'qev.ack', accepted: true, askId: this.#askId })
    }
    const state = phase === 'queued' ? 'queued' : 'asking'
    if (this.#workState === state) return
    this.#workState = state
    this.#report(state)
  }

  #endRun({ phase, failure_code: failureCode }: DezarudWorkspaceSnapshot): void {
    const generation = this.#generation
    const hasFailed = phase === 'failed' || phase === 'needs_attention'
    this.#failureCode = failureCode === 'vedovud_tools_unavailable' ? TOOLS_UNAVAILABLE : EXECUTION_FAILED
    const askId = this.#askId
    if (askId === undefined) this.#hasLastRunFailed = hasFailed
    else {
      this.#askId = undefined
      if (hasFailed) this.#tell({ type: 'sys.error', fatal: true, code: this.#failureCode })
      this.#tell({ type: 'qev.ask.ended', askId, reason: filledText(phase) ?? 'completed' })
      this.#report(hasFailed ? 'error' : 'ready')
    }
    // The owner may have just closed the session, or sent the next prompt.
    if (!this.#thread.isThreaded || !this.#isCurrent(generation)) return
    if (!this.#isHistoryPending) this.#completedInboxId = this.#inboxId ?? this.#completedInboxId
    // Continues with the newest earlier work, because the window shows its question.
    const earlier = [...this.#overtaken].at(-1)
    this.#inboxId = earlier?.[0]
    this.#returnedInboxId = this.#inboxId
    this.#sending = earlier?.[1] && { ...earlier[1], generation }
    if (earlier) this.#overtaken.delete(earlier[0])
    this.#pollAfter(earlier || this.#isHistoryPending ? BUSY_POLL_MS : IDLE_POLL_MS)
  }

  #fail(generation: number, error: unknown): void {
    const message = messageOf(error)
    if (!this.#isCurrent(generation)) {
      log.info('late failure', { projectId: this.#thread.projectId, err: message })
      return
    }
    this.#generation += 1
    this.#firstGeneration = this.#generation
    this.#pollTimer.cancel()
    log.warn('failed', { projectId: this.#thread.projectId, err: message })
    const hasCode = error instanceof QevError && CODED_REASONS.has(error.reason)
    this.#tell({
      type: 'sys.error',
      fatal: true,
      message,
      ...(hasCode && { code: `vedovud_${error.reason}` }),
    })
    this.#report('error')
  }

  #isCurrent(generation: number): boolean {
    return !this.#isClosed && this.#generation === generation
  }

  #tell(frame: QevFrame): void {
    if (!this.#isClosed) this.#events.onFrame(frame)
  }

  #report(state: AgentSessionState): void {
    if (!this.#isClosed) this.#events.onState?.(state)
  }
}
