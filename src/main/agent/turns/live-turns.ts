// The conversations that have a connection. What a connection reports goes to the windows from here, and here it is
// decided how long a conversation lives that no window shows.

import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import type { AgentEvent, AgentPayload, AgentSessionState } from '#shared/types/agent-event.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import type { AgentAsk, AgentSession, AgentSessionEvents } from '../agent-session.ts'
import type { QevFrame } from '../sandbox/frame.ts'
import { readAsk } from '../sandbox/write-frames.ts'
import { type AgentTurn, isGenerating } from './agent-turn.ts'
import { eventOfFrame } from './frame-events.ts'
import { GeneratingSet } from './generating-set.ts'
import { typedWordsOf } from './typed-words.ts'
import { UnheardStore } from './unheard-store.ts'
import type { Remains, UnheardWords, UnheardWordsFile } from './unheard-words.ts'

export type TurnCollaborators = Readonly<{
  sendToAllWindows: SendToAllWindows
  /** With a target, a team's agent runs the conversation. Throws when it cannot. */
  createSession: (events: AgentSessionEvents, target?: DezarudTarget) => AgentSession
  conversationEnded?: (projectId: string, atMs: number) => void
  /** Without it, what the agent has not heard ends with the application. */
  unheardWords?: UnheardWordsFile
  clock?: Clock
}>

type Opening = Readonly<{
  reqId: string
  projectId: string
  dezarudTarget?: DezarudTarget
  firstAsk?: AgentAsk
}>

const ORPHAN_TTL_MS = 30 * 60_000
const MAXIMUM_DETACHED = 5
const PENDING_GENERATING_MS = 10_000
const STOP_LIMIT_MS = 5000
/** Nobody needs these of a conversation that no window shows: whoever opens it gets them again. */
const TRANSCRIPT_KINDS: ReadonlySet<AgentEvent['kind']> = new Set([
  'message',
  'project-event',
  'subagent-activity',
])

const log = getLogger('main')

export class LiveTurns {
  readonly #needs: TurnCollaborators
  readonly #clock: Clock
  readonly #turns = new Map<string, AgentTurn>()
  /** No window shows these any more, oldest first. */
  readonly #detached = new Set<AgentTurn>()
  /** Of cancelled turns, until the agent has heard of it. */
  readonly #stopping = new Map<AgentSession, Readonly<{ projectId: string; stopped: Promise<void> }>>()
  /** The user sees these messages and answers as sent. */
  readonly #unheard: UnheardStore
  readonly #generating: GeneratingSet

  constructor(needs: TurnCollaborators) {
    this.#needs = needs
    this.#clock = needs.clock ?? systemClock
    this.#unheard = new UnheardStore({
      clock: this.#clock,
      file: needs.unheardWords,
      readOpen: () => this.#readOpen(),
    })
    this.#generating = new GeneratingSet(projectIds =>
      needs.sendToAllWindows('nativeAgent', 'onGenerating', { projectIds }),
    )
  }

  /** Brings back what the agent had not heard when the application ended. */
  openForUser(userId: string): Promise<void> {
    return this.#unheard.openForUser(userId)
  }

  find(reqId: string): AgentTurn | undefined {
    return this.#turns.get(reqId)
  }

  get reqIds(): readonly string[] {
    return [...this.#turns.keys()]
  }

  /** False after its end, also when a new turn has its id. */
  isLive(turn: AgentTurn): boolean {
    return this.#turns.get(turn.reqId) === turn
  }

  open({ reqId, projectId, dezarudTarget, firstAsk }: Opening): AgentTurn {
    const earlier = [...this.#turns.values()].filter(turn => turn.projectId === projectId)
    const events: AgentSessionEvents = {
      onFrame: frame => this.#onFrame(turn, frame),
      onState: state => this.#onState(turn, state),
    }
    const turn: AgentTurn = {
      reqId,
      projectId,
      session: this.#needs.createSession(events, dezarudTarget),
      isDezarud: dezarudTarget !== undefined,
      isAttaching: true,
      firstAsk,
      sentWith: undefined,
      earlierAsk: undefined,
      earlierPromptIds: new Set(),
      hasUnknownAsk: false,
      lastAsk: undefined,
      refusedAsk: undefined,
      askEnded: false,
      orphanTimer: new SingleTimer(this.#clock),
      pendingGeneratingTimer: new SingleTimer(this.#clock),
    }
    this.#turns.set(reqId, turn)
    if (earlier.some(isGenerating))
      turn.pendingGeneratingTimer.arm(PENDING_GENERATING_MS, () => this.updateGenerating())
    for (const other of earlier) this.#reap(other, turn)
    this.#takeUpRemains(turn)
    this.updateGenerating()
    return turn
  }

  /** Resolves when the agent is ready and has the first prompt. */
  async attach(turn: AgentTurn, useModel: string | undefined): Promise<void> {
    const { projectId, session } = turn
    // What was said already shows whether the agent has heard a prompt of an earlier view after all.
    const intent = turn.firstAsk && !turn.hasUnknownAsk ? 'user_action' : 'passive_resume'
    // At once: nobody else has it any more, should the application end.
    const stored = turn.firstAsk && this.#unheard.storeNoted()
    await session.connectAndAttach({ projectId, intent, useModel })
    turn.isAttaching = false
    await stored
    if (turn.firstAsk) await this.#previousTurnStopped(projectId)
    // The agent refuses it while it still works on another one, and takes it after that.
    const isAtWork = !turn.isDezarud && session.activeAskId !== undefined
    if (this.isLive(turn) && !isAtWork) this.#sendFirstAsk(turn)
  }

  /** For the view of the conversation. */
  ask(turn: AgentTurn, ask: AgentAsk): void {
    // The agent has done with the one of an earlier view by now, or that of a team takes both.
    turn.hasUnknownAsk = false
    turn.earlierAsk = undefined
    // That one is about to get the first.
    if (turn.isDezarud) this.#sendFirstAsk(turn)
    this.#ask(turn, ask)
  }

  /** Leaves the agent at its work, if it has any. */
  detach(turn: AgentTurn): void {
    const { reqId, projectId } = turn
    if (this.#detached.has(turn)) return
    if (turn.askEnded || !(isGenerating(turn) || turn.firstAsk || turn.hasUnknownAsk)) {
      log.info(`[NativeAgent] detach on idle turn → teardown reqId:${reqId}`)
      this.tearDown(turn)
      return
    }
    this.#detached.add(turn)
    turn.orphanTimer.arm(ORPHAN_TTL_MS, () => {
      log.info(`[NativeAgent] orphan TTL reap reqId:${reqId} project_id:${projectId}`)
      this.tearDown(turn)
    })
    log.info(`[NativeAgent] detached keep-alive reqId:${reqId} project_id:${projectId}`)
    const [oldest] = this.#detached
    if (!oldest || this.#detached.size <= MAXIMUM_DETACHED) return
    log.info(`[NativeAgent] background cap exceeded, reaping oldest reqId:${oldest.reqId}`)
    this.tearDown(oldest)
  }

  cancel(turn: AgentTurn): void {
    const { projectId, session } = turn
    const isAtWork = session.activeAskId !== undefined && !session.readUnheard?.().ask
    const waitingAsk = turn.hasUnknownAsk && isAtWork ? turn.firstAsk : undefined
    // A view that sees nothing at work does not stop it, but closes.
    if (turn.hasUnknownAsk && !waitingAsk) {
      this.detach(turn)
      return
    }
    const isTurnExpected = turn.pendingGeneratingTimer.isArmed
    // The user has stopped what this view shows, and not this.
    const remains = waitingAsk ? { firstAsk: waitingAsk } : earlierWordsOf(turn)
    if (remains) this.#unheard.keep(projectId, remains)
    else this.#unheard.take(projectId)
    this.#forget(turn)
    const stopped = session
      .abortAndClose('cancel', isTurnExpected)
      .finally(() => this.#stopping.delete(session))
    this.#stopping.set(session, { projectId, stopped })
    log.info(`[NativeAgent] cancelled reqId:${turn.reqId}`)
  }

  /** Settles when what the agent has not heard is stored. */
  cancelAll(): Promise<void> {
    const stored = this.#unheard.close()
    const turns = [...this.#turns.values()]
    this.#turns.clear()
    for (const turn of turns) {
      this.#forget(turn)
      turn.session.close('cancel_all')
      log.info(`[NativeAgent] cancelAll reqId:${turn.reqId}`)
    }
    for (const session of this.#stopping.keys()) session.close('cancel_all')
    return stored
  }

  tearDown(turn: AgentTurn): void {
    this.#keepRemains(turn)
    this.#forget(turn)
    turn.session.close('teardown')
  }

  /** After everything that the agent gets to do. */
  updateGenerating(): void {
    this.#generating.update(this.#turns.values())
    this.noteWords()
  }

  /** After everything that the user says. */
  noteWords(): void {
    this.#unheard.note()
  }

  push(event: AgentEvent): void {
    this.#needs.sendToAllWindows('nativeAgent', 'onEvent', event)
  }

  #sendFirstAsk(turn: AgentTurn): void {
    const { firstAsk } = turn
    if (!firstAsk) return
    turn.firstAsk = undefined
    this.#ask(turn, firstAsk)
  }

  #ask(turn: AgentTurn, ask: AgentAsk): void {
    turn.askEnded = false
    turn.lastAsk = ask
    turn.session.ask(ask)
    this.updateGenerating()
  }

  /** A conversation has one connection. */
  #reap(turn: AgentTurn, successor: AgentTurn): void {
    log.info(`[NativeAgent] reap prior project turn reqId:${turn.reqId} project_id:${turn.projectId}`)
    const isShown = !this.#detached.has(turn)
    const isTakenOver =
      !successor.firstAsk && (turn.firstAsk !== undefined || turn.session.readUnheard !== undefined)
    // Its view no longer offers to send it again.
    turn.hasUnknownAsk ||= isTakenOver
    this.tearDown(turn)
    if (isShown) this.push({ reqId: turn.reqId, kind: 'done', isTakenOver })
  }

  /** Should the application end, no window will offer to send a message again. */
  #readOpen(): UnheardWords {
    const remains = [...this.#turns.values()].map(turn => [turn.projectId, remainsOf(turn, false)] as const)
    return new Map(remains.filter((entry): entry is readonly [string, Remains] => entry[1] !== undefined))
  }

  /** A window that shows a message offers itself to send it again, but no answer. */
  #keepRemains(turn: AgentTurn): void {
    const remains = remainsOf(turn, !this.#detached.has(turn) && !turn.hasUnknownAsk)
    if (remains) this.#unheard.keep(turn.projectId, remains)
  }

  #takeUpRemains(turn: AgentTurn): void {
    const remains = this.#unheard.take(turn.projectId)
    const { firstAsk, sentWith, unheard, refusedAsk } = turn.isDezarud ? withoutFirstAsk(remains) : remains
    if (refusedAsk) this.#giveBack(turn, refusedAsk)
    if (unheard) turn.session.resend?.(unheard)
    if (unheard?.ask) turn.lastAsk = readAsk(unheard.ask.frame.frame)
    turn.earlierPromptIds = new Set(unheard?.prompts?.map(([id]) => id))
    if (turn.firstAsk) {
      // The agent takes only one.
      if (firstAsk) turn.firstAsk = joinAsks(firstAsk, turn.firstAsk)
      turn.earlierAsk = firstAsk
      return
    }
    turn.firstAsk = firstAsk
    turn.sentWith = sentWith
    turn.hasUnknownAsk = Boolean(firstAsk ?? unheard?.ask ?? unheard?.prompts)
  }

  /** To the box of its view. */
  #giveBack({ reqId }: AgentTurn, ask: AgentAsk): void {
    const { images = [], files = [] } = ask
    const kept = files.flatMap(({ privateStorageUrl, ...file }) =>
      privateStorageUrl ? [{ ...file, privateStorageUrl }] : [],
    )
    this.push({ reqId, kind: 'unsent', text: typedWordsOf(ask), images, files: kept })
  }

  /** The agent refuses a prompt while it still works on the one before. */
  async #previousTurnStopped(projectId: string): Promise<void> {
    const stops = [...this.#stopping.values()].filter(stop => stop.projectId === projectId)
    if (stops.length === 0) return
    const { promise: tooLate, resolve } = Promise.withResolvers<void>()
    const cancelTimer = this.#clock.startTimer(STOP_LIMIT_MS, resolve)
    await Promise.race([tooLate, Promise.all(stops.map(({ stopped }) => stopped))])
    cancelTimer()
  }

  #onFrame(turn: AgentTurn, frame: QevFrame): void {
    // To its view the agent simply works on.
    if (frame.type === 'qev.ask.ended' && turn.firstAsk && !turn.isAttaching && !turn.isDezarud) {
      this.#sendFirstAsk(turn)
      return
    }
    const event = eventOfFrame(turn.reqId, frame)
    const isShown = this.isLive(turn) && !this.#detached.has(turn)
    if (event && (isShown || !TRANSCRIPT_KINDS.has(event.kind))) this.push(event)
    if (!this.isLive(turn)) return
    if (frame.type === 'message' && isEchoOfFirstAsk(frame.payload, turn)) {
      turn.firstAsk = undefined
      turn.hasUnknownAsk = false
    }
    if (frame.type === 'qev.ack' && frame.injectId === undefined) {
      const isRefused = !(frame.accepted || frame.questionId || frame.requestId)
      // The view has its own, also one that still waits.
      const unknownAsk = turn.hasUnknownAsk || turn.firstAsk ? turn.lastAsk : turn.earlierAsk
      if (isRefused && this.#detached.has(turn)) turn.refusedAsk = turn.lastAsk
      else if (isRefused && unknownAsk) this.#giveBack(turn, unknownAsk)
      // A team's agent also begins to work without a prompt.
      if (frame.accepted && turn.isDezarud) turn.askEnded = false
      if (!turn.firstAsk) turn.hasUnknownAsk = false
      turn.pendingGeneratingTimer.cancel()
      this.updateGenerating()
    }
    if (frame.type === 'qev.ask.ended') this.#endAsk(turn)
  }

  #endAsk(turn: AgentTurn): void {
    turn.pendingGeneratingTimer.cancel()
    this.#tellConversationEnded(turn)
    turn.askEnded = true
    if (this.#detached.has(turn)) this.tearDown(turn)
    else this.updateGenerating()
  }

  #onState(turn: AgentTurn, state: AgentSessionState): void {
    const { reqId } = turn
    // The view would send a prompt of its own, and the agent takes only one.
    if (state === 'ready' && turn.firstAsk) this.push({ reqId, kind: 'status', state: 'asking' })
    this.push({ reqId, kind: 'status', state })
    const hasEnded = state === 'error' || state === 'closed'
    // A connection that closes while it is made fails the attach, and that says why.
    if (!hasEnded || !this.isLive(turn) || (state === 'closed' && turn.isAttaching)) return
    if (state === 'error') this.#tellConversationEnded(turn)
    this.tearDown(turn)
    this.push({ reqId, kind: 'done' })
  }

  #forget(turn: AgentTurn): void {
    turn.orphanTimer.cancel()
    turn.pendingGeneratingTimer.cancel()
    this.#detached.delete(turn)
    this.#turns.delete(turn.reqId)
    this.updateGenerating()
  }

  #tellConversationEnded({ projectId }: AgentTurn): void {
    this.#needs.conversationEnded?.(projectId, this.#clock.now())
    this.#needs.sendToAllWindows('nativeAgent', 'onConversationEnded', { projectId })
  }
}

/** For the agent of a team: it takes several prompts, so none waits for another. */
const withoutFirstAsk = ({ firstAsk, unheard, ...others }: Remains): Remains => {
  if (!firstAsk?.clientMessageId) return { unheard, ...others }
  const prompts = [...(unheard?.prompts ?? []), [firstAsk.clientMessageId, firstAsk] as const]
  return { unheard: { answers: unheard?.answers ?? [], prompts }, ...others }
}

const joinAsks = (earlier: AgentAsk, later: AgentAsk): AgentAsk => ({
  ...later,
  prompt: [earlier.prompt, later.prompt].filter(Boolean).join('\n\n'),
  images: [...(earlier.images ?? []), ...(later.images ?? [])],
  files: [...(earlier.files ?? []), ...(later.files ?? [])],
})

const isEchoOfFirstAsk = (
  { client_message_id: id }: AgentPayload,
  { firstAsk, sentWith }: AgentTurn,
): boolean =>
  firstAsk !== undefined && id !== undefined && (id === firstAsk.clientMessageId || id === sentWith)

const remainsOf = (turn: AgentTurn, isMessageShown: boolean): Remains | undefined => {
  const { session, firstAsk, sentWith, refusedAsk } = turn
  const unheard = session.readUnheard?.() ?? { answers: [] }
  const { answers } = unheard
  if (!isMessageShown && (firstAsk ?? refusedAsk ?? unheard.ask ?? unheard.prompts))
    return { firstAsk, sentWith, refusedAsk, unheard }
  const earlier = earlierWordsOf(turn)
  if (earlier) return { ...earlier, unheard: { ...earlier.unheard, answers } }
  return answers.length > 0 ? { unheard: { answers } } : undefined
}

/** Of earlier views, when this one has a message of its own that may not have arrived. */
const earlierWordsOf = (turn: AgentTurn): Remains | undefined => {
  const { session, firstAsk, lastAsk, earlierAsk, earlierPromptIds } = turn
  const { ask, prompts = [] } = session.readUnheard?.() ?? {}
  const earlierPrompts = prompts.filter(([id]) => earlierPromptIds.has(id))
  if (earlierPrompts.length > 0) return { unheard: { answers: [], prompts: earlierPrompts } }
  // The session has the first prompt only after that of an earlier view.
  if (firstAsk && ask) return { firstAsk: earlierAsk, unheard: { answers: [], ask } }
  if (!earlierAsk || !(firstAsk ?? ask)) return undefined
  return { firstAsk: earlierAsk, sentWith: firstAsk ? undefined : lastAsk?.clientMessageId }
}
