// The conversations that have a connection. What a connection reports goes to the windows from here, and here it is
// decided how long a conversation lives that no window shows.

import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'
import { getLogger } from '#main/foundation/logger.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import type { AgentEvent, AgentPayload, AgentSessionState } from '#shared/types/agent-event.ts'
import type { DezarudTarget } from '#shared/types/dezarud.ts'
import type { AgentAsk, AgentSession, AgentSessionEvents } from '../agent-session.ts'
import type { QevFrame } from '../sandbox/frame.ts'
import { type AgentTurn, isGenerating, type SaidMessage } from './agent-turn.ts'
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
      said: firstAsk ? [{ ask: firstAsk, isShown: true }] : [],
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
    const intent = turn.said.some(({ isShown }) => isShown) ? 'user_action' : 'passive_resume'
    // At once: nobody else has it any more, should the application end.
    const stored = isWaiting(turn) && this.#unheard.storeNoted()
    await session.connectAndAttach({ projectId, intent, useModel })
    turn.isAttaching = false
    await stored
    if (isWaiting(turn)) await this.#previousTurnStopped(projectId)
    // The agent refuses it while it still works on another one, and takes it after that.
    const isAtWork = !turn.isDezarud && session.activeAskId !== undefined
    if (this.isLive(turn) && !isAtWork) this.#sendWaiting(turn)
  }

  /** For the view of the conversation. */
  ask(turn: AgentTurn, ask: AgentAsk): void {
    // An agent of a team is about to get the first one.
    if (turn.isDezarud) this.#sendWaiting(turn)
    this.#send(turn, [{ ask, isShown: true }])
  }

  /** Leaves the agent at its work, if it has any. */
  detach(turn: AgentTurn): void {
    const { reqId, projectId } = turn
    if (this.#detached.has(turn)) return
    if (turn.askEnded || !(isGenerating(turn) || listUnheard(turn).length > 0)) {
      log.info('[NativeAgent] detach on idle turn → teardown', { reqId })
      this.tearDown(turn)
      return
    }
    this.#detached.add(turn)
    turn.orphanTimer.arm(ORPHAN_TTL_MS, () => {
      log.info('[NativeAgent] orphan TTL reap', { reqId, projectId })
      this.tearDown(turn)
    })
    log.info('[NativeAgent] detached keep-alive', { reqId, projectId })
    const [oldest] = this.#detached
    if (!oldest || this.#detached.size <= MAXIMUM_DETACHED) return
    log.info('[NativeAgent] background cap exceeded, reaping oldest', { reqId: oldest.reqId })
    this.tearDown(oldest)
  }

  cancel(turn: AgentTurn): void {
    const { projectId, session } = turn
    const isAtWork = session.activeAskId !== undefined && !session.readUnheard().ask
    const unheard = listUnheard(turn)
    const isOfOthers = unheard.length > 0 && !unheard.some(({ isShown }) => isShown)
    // A view that sees nothing at work does not stop it, but closes.
    if (isOfOthers && !(isAtWork && isWaiting(turn))) {
      this.detach(turn)
      return
    }
    const isTurnExpected = turn.pendingGeneratingTimer.isArmed
    // The user has stopped what this view shows, and nothing else.
    this.#unheard.keep(projectId, { ...remainsOf(turn), answers: [] })
    this.#forget(turn)
    const stopped = session
      .abortAndClose('cancel', isTurnExpected)
      .finally(() => this.#stopping.delete(session))
    this.#stopping.set(session, { projectId, stopped })
    log.info('[NativeAgent] cancelled', { reqId: turn.reqId })
  }

  /** Settles when what the agent has not heard is stored. */
  cancelAll(): Promise<void> {
    const stored = this.#unheard.close()
    const turns = [...this.#turns.values()]
    this.#turns.clear()
    for (const turn of turns) {
      this.#forget(turn)
      turn.session.close('cancel_all')
      log.info('[NativeAgent] cancelAll', { reqId: turn.reqId })
    }
    for (const session of this.#stopping.keys()) session.close('cancel_all')
    return stored
  }

  /** A window that shows a message offers itself to send it again, but no answer. */
  tearDown(turn: AgentTurn, isTakenOver = false): void {
    this.#unheard.keep(turn.projectId, remainsOf(turn, isTakenOver || this.#detached.has(turn)))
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

  #sendWaiting(turn: AgentTurn): void {
    const waiting = turn.said.filter(({ isSent }) => !isSent)
    if (waiting.length > 0) this.#send(turn, waiting)
  }

  /** As one: the agent takes no other before that is done. */
  #send(turn: AgentTurn, messages: readonly SaidMessage[]): void {
    turn.askEnded = false
    const others = turn.said.filter(message => !messages.includes(message))
    turn.said = [
      // Only an agent of a team may still lack what went out before.
      ...others.filter(({ isSent }) => turn.isDezarud || !isSent),
      ...messages.map(message => ({ ...message, isSent: true })),
    ]
    turn.session.ask(joinAsks(messages))
    this.updateGenerating()
  }

  /** A conversation has one connection. */
  #reap(turn: AgentTurn, successor: AgentTurn): void {
    log.info('[NativeAgent] reap prior project turn', { reqId: turn.reqId, projectId: turn.projectId })
    const isShown = !this.#detached.has(turn)
    // Its view no longer offers to send anything again then.
    const isTakenOver = successor.said.length === 0
    this.tearDown(turn, isTakenOver)
    if (isShown) this.push({ reqId: turn.reqId, kind: 'done', isTakenOver })
  }

  /** Should the application end, no window will offer to send a message again. */
  #readOpen(): UnheardWords {
    return new Map([...this.#turns.values()].map(turn => [turn.projectId, remainsOf(turn, true)]))
  }

  #takeUpRemains(turn: AgentTurn): void {
    const remains = this.#unheard.take(turn.projectId)
    if (!remains) return
    const { said, answers, ask, refusedAsk } = remains
    if (refusedAsk) this.#giveBack(turn, refusedAsk)
    if (!turn.isDezarud) {
      turn.said = [...said, ...turn.said]
      turn.session.resend({ answers, ask })
      return
    }
    // An agent of a team takes several messages: its session sends these first.
    turn.said = [...said.map(message => ({ ...message, isSent: true })), ...turn.said]
    const prompts = said.map(message => [message.ask.clientMessageId ?? '', message.ask] as const)
    turn.session.resend({ answers, prompts })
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
    if (frame.type === 'qev.ask.ended' && isWaiting(turn) && !turn.isAttaching && !turn.isDezarud) {
      this.#sendWaiting(turn)
      return
    }
    const event = eventOfFrame(turn.reqId, frame)
    const isShown = this.isLive(turn) && !this.#detached.has(turn)
    if (event && (isShown || !TRANSCRIPT_KINDS.has(event.kind))) this.push(event)
    if (!this.isLive(turn)) return
    if (frame.type === 'message') turn.said = turn.said.filter(message => !isEcho(frame.payload, message))
    if (frame.type === 'qev.ack' && frame.injectId === undefined) {
      const isRefused = !(frame.accepted || frame.questionId || frame.requestId)
      if (isRefused) this.#takeRefusal(turn)
      // A team's agent also begins to work without a prompt.
      if (frame.accepted && turn.isDezarud) turn.askEnded = false
      turn.pendingGeneratingTimer.cancel()
      this.updateGenerating()
    }
    if (frame.type === 'qev.ask.ended') this.#endAsk(turn)
  }

  #takeRefusal(turn: AgentTurn): void {
    const isDetached = this.#detached.has(turn)
    const refused = turn.said.filter(({ isSent, isShown }) => isSent && (isDetached || !isShown))
    turn.said = turn.said.filter(({ isSent }) => !isSent)
    if (refused.length === 0) return
    if (isDetached) turn.refusedAsk = joinAsks(refused)
    else this.#giveBack(turn, joinAsks(refused))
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
    if (state === 'ready' && isWaiting(turn)) this.push({ reqId, kind: 'status', state: 'asking' })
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

const isWaiting = ({ said }: AgentTurn): boolean => said.some(({ isSent }) => !isSent)

const joinAsks = (messages: readonly SaidMessage[]): AgentAsk => {
  const asks = messages.map(({ ask }) => ask)
  return {
    ...asks.at(-1),
    prompt: asks.flatMap(({ prompt }) => prompt || []).join('\n\n'),
    images: asks.flatMap(({ images = [] }) => images),
    files: asks.flatMap(({ files = [] }) => files),
  }
}

const isEcho = ({ client_message_id: id }: AgentPayload, { ask, sentWith }: SaidMessage): boolean =>
  id !== undefined && (id === ask.clientMessageId || id === sentWith)

const listUnheard = ({ said, session }: AgentTurn): readonly SaidMessage[] => {
  const { ask, prompts = [] } = session.readUnheard()
  const promptIds = prompts.map(([id]) => id)
  return said.filter(
    message => !message.isSent || ask || promptIds.includes(message.ask.clientMessageId ?? ''),
  )
}

/** For the next connection. A view that is still there offers itself to send its own messages again. */
const remainsOf = (turn: AgentTurn, isViewGone = false): Remains => {
  const { answers, ask } = turn.session.readUnheard()
  const unheard = listUnheard(turn)
  const left = unheard.filter(({ isShown }) => isViewGone || !isShown)
  const sent = unheard.filter(({ isSent }) => isSent)
  // What went out together with one of those has to go out anew.
  const isSplit = !turn.isDezarud && sent.some(message => !left.includes(message))
  const sentWith = sent.at(-1)?.ask.clientMessageId
  const said = left.map(({ isShown: _, ...message }) =>
    isSplit && message.isSent ? { ask: message.ask, sentWith } : message,
  )
  return { said, answers, ask: isSplit ? undefined : ask, refusedAsk: turn.refusedAsk }
}
