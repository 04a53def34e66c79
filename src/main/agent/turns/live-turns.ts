// Manages the conversations that have a connection. Passes their events on to the windows, and decides how long a
// conversation stays open that no window shows.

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
import { UndeliveredBuffer } from './undelivered-buffer.ts'
import type { Remains, UndeliveredMessages, UndeliveredMessagesFile } from './undelivered-messages.ts'

export type TurnCollaborators = Readonly<{
  sendToAllWindows: SendToAllWindows
  /** With a target, the agent of a team runs the conversation. Throws when that is impossible. */
  createSession: (events: AgentSessionEvents, target?: DezarudTarget) => AgentSession
  conversationEnded?: (projectId: string, atMs: number) => void
  /** Without this file, messages that the agent has not received are lost when the application ends. */
  undeliveredMessages?: UndeliveredMessagesFile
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
/**
 * Events that are not sent for a conversation that no window shows, because they are repeated when it is opened again.
 */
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
  /** Turns that no window shows any more, the oldest first. */
  readonly #detached = new Set<AgentTurn>()
  /** The sessions of cancelled turns, until the agent has been told. */
  readonly #stopping = new Map<AgentSession, Readonly<{ projectId: string; stopped: Promise<void> }>>()
  /** Messages and answers that the agent may not have received, although the user sees them as sent. */
  readonly #undelivered: UndeliveredBuffer
  readonly #generating: GeneratingSet

  constructor(needs: TurnCollaborators) {
    this.#needs = needs
    this.#clock = needs.clock ?? systemClock
    this.#undelivered = new UndeliveredBuffer({
      clock: this.#clock,
      file: needs.undeliveredMessages,
      readOpen: () => this.#readOpen(),
    })
    this.#generating = new GeneratingSet(projectIds =>
      needs.sendToAllWindows('nativeAgent', 'onGenerating', { projectIds }),
    )
  }

  /** Restores what the agent had not received when the application ended. */
  openForUser(userId: string): Promise<void> {
    return this.#undelivered.openForUser(userId)
  }

  find(reqId: string): AgentTurn | undefined {
    return this.#turns.get(reqId)
  }

  get reqIds(): readonly string[] {
    return [...this.#turns.keys()]
  }

  /** Returns false after the end of the turn, even if a new turn has its id. */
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
    // The repeated conversation shows whether the agent has received a prompt of an earlier view after all.
    const intent = turn.said.some(({ isShown }) => isShown) ? 'user_action' : 'passive_resume'
    // Stored at once, because it would otherwise be lost if the application ended.
    const stored = isWaiting(turn) && this.#undelivered.storeNoted()
    await session.connectAndAttach({ projectId, intent, useModel })
    turn.isAttaching = false
    await stored
    if (isWaiting(turn)) await this.#waitForPreviousTurn(projectId)
    // The agent refuses a prompt while it works on another one, and accepts it afterwards.
    const isAtWork = !turn.isDezarud && session.activeAskId !== undefined
    if (this.isLive(turn) && !isAtWork) this.#sendWaiting(turn)
  }

  /** Sends a prompt from the view of the conversation. */
  ask(turn: AgentTurn, ask: AgentAsk): void {
    // The agent of a team is about to get the first prompts.
    if (turn.isDezarud) this.#sendWaiting(turn)
    this.#send(turn, [{ ask, isShown: true }])
  }

  /** Called when the view has closed. The agent goes on if it is working. */
  detach(turn: AgentTurn): void {
    const { reqId, projectId } = turn
    if (this.#detached.has(turn)) return
    if (turn.askEnded || !(isGenerating(turn) || listUndelivered(turn).length > 0)) {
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
    const isAtWork = session.activeAskId !== undefined && !session.readUndelivered().ask
    const undelivered = listUndelivered(turn)
    const isOfOthers = undelivered.length > 0 && !undelivered.some(({ isShown }) => isShown)
    // A view that shows no running work closes without stopping it.
    if (isOfOthers && !(isAtWork && isWaiting(turn))) {
      this.detach(turn)
      return
    }
    const isTurnExpected = turn.pendingGeneratingTimer.isArmed
    // The user has stopped what this view shows, and nothing else.
    this.#undelivered.keep(projectId, { ...remainsOf(turn), answers: [] })
    this.#forget(turn)
    const stopped = session
      .abortAndClose('cancel', isTurnExpected)
      .finally(() => this.#stopping.delete(session))
    this.#stopping.set(session, { projectId, stopped })
    log.info('[NativeAgent] cancelled', { reqId: turn.reqId })
  }

  /** Resolves when everything that the agent has not received is stored. */
  cancelAll(): Promise<void> {
    const stored = this.#undelivered.close()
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

  /**
   * Closes a turn and keeps what the agent has not received. A window that shows a message offers to send it again, but
   * does not do that for answers.
   */
  tearDown(turn: AgentTurn, isTakenOver = false): void {
    this.#undelivered.keep(turn.projectId, remainsOf(turn, isTakenOver || this.#detached.has(turn)))
    this.#forget(turn)
    turn.session.close('teardown')
  }

  /** Called after every change to the agent's work. */
  updateGenerating(): void {
    this.#generating.update(this.#turns.values())
    this.noteUndelivered()
  }

  /** Called whenever the user has said something. */
  noteUndelivered(): void {
    this.#undelivered.note()
  }

  push(event: AgentEvent): void {
    this.#needs.sendToAllWindows('nativeAgent', 'onEvent', event)
  }

  #sendWaiting(turn: AgentTurn): void {
    const waiting = turn.said.filter(({ isSent }) => !isSent)
    if (waiting.length > 0) this.#send(turn, waiting)
  }

  /** Sends the messages as one, because the agent accepts no other until that is finished. */
  #send(turn: AgentTurn, messages: readonly SaidMessage[]): void {
    turn.askEnded = false
    const others = turn.said.filter(message => !messages.includes(message))
    turn.said = [
      // Only the agent of a team may still lack messages that were sent before.
      ...others.filter(({ isSent }) => turn.isDezarud || !isSent),
      ...messages.map(message => ({ ...message, isSent: true })),
    ]
    turn.session.ask(joinAsks(messages))
    this.updateGenerating()
  }

  /** Closes the earlier turn of a conversation, which can have only one connection. */
  #reap(turn: AgentTurn, successor: AgentTurn): void {
    log.info('[NativeAgent] reap prior project turn', { reqId: turn.reqId, projectId: turn.projectId })
    const isShown = !this.#detached.has(turn)
    // The earlier view no longer offers to send its messages again then.
    const isTakenOver = successor.said.length === 0
    this.tearDown(turn, isTakenOver)
    if (isShown) this.push({ reqId: turn.reqId, kind: 'done', isTakenOver })
  }

  /**
   * Returns what the open conversations would leave if the application ended. No window could offer to send those
   * messages again.
   */
  #readOpen(): UndeliveredMessages {
    return new Map([...this.#turns.values()].map(turn => [turn.projectId, remainsOf(turn, true)]))
  }

  #takeUpRemains(turn: AgentTurn): void {
    const remains = this.#undelivered.take(turn.projectId)
    if (!remains) return
    const { said, answers, ask, refusedAsk } = remains
    if (refusedAsk) this.#giveBack(turn, refusedAsk)
    if (!turn.isDezarud) {
      turn.said = [...said, ...turn.said]
      turn.session.resend({ answers, ask })
      return
    }
    // The agent of a team accepts several messages, so its session sends these first.
    turn.said = [...said.map(message => ({ ...message, isSent: true })), ...turn.said]
    const prompts = said.map(message => [message.ask.clientMessageId ?? '', message.ask] as const)
    turn.session.resend({ answers, prompts })
  }

  /** Returns a refused prompt to the input box of its view. */
  #giveBack({ reqId }: AgentTurn, ask: AgentAsk): void {
    const { images = [], files = [] } = ask
    const kept = files.flatMap(({ privateStorageUrl, ...file }) =>
      privateStorageUrl ? [{ ...file, privateStorageUrl }] : [],
    )
    this.push({ reqId, kind: 'unsent', text: typedWordsOf(ask), images, files: kept })
  }

  /** Waits for the previous turn to stop, because the agent refuses a prompt until then. */
  async #waitForPreviousTurn(projectId: string): Promise<void> {
    const stops = [...this.#stopping.values()].filter(stop => stop.projectId === projectId)
    if (stops.length === 0) return
    const { promise: tooLate, resolve } = Promise.withResolvers<void>()
    const cancelTimer = this.#clock.startTimer(STOP_LIMIT_MS, resolve)
    await Promise.race([tooLate, Promise.all(stops.map(({ stopped }) => stopped))])
    cancelTimer()
  }

  #onFrame(turn: AgentTurn, frame: QevFrame): void {
    // For the view, the agent simply goes on working.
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
      // The agent of a team also starts to work without a prompt.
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
    // Otherwise the view would send its own prompt, and the agent accepts only one.
    if (state === 'ready' && isWaiting(turn)) this.push({ reqId, kind: 'status', state: 'asking' })
    this.push({ reqId, kind: 'status', state })
    const hasEnded = state === 'error' || state === 'closed'
    // If the connection closes while it is being opened, the attach fails and reports the reason.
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

const listUndelivered = ({ said, session }: AgentTurn): readonly SaidMessage[] => {
  const { ask, prompts = [] } = session.readUndelivered()
  const promptIds = prompts.map(([id]) => id)
  return said.filter(
    message => !message.isSent || ask || promptIds.includes(message.ask.clientMessageId ?? ''),
  )
}

/**
 * Returns what the next connection has to send. If the view is still there, it offers to send its own messages again.
 */
const remainsOf = (turn: AgentTurn, isViewGone = false): Remains => {
  const { answers, ask } = turn.session.readUndelivered()
  const undelivered = listUndelivered(turn)
  const left = undelivered.filter(({ isShown }) => isViewGone || !isShown)
  const sent = undelivered.filter(({ isSent }) => isSent)
  // The rest of a message that combined several has to be sent again.
  const isSplit = !turn.isDezarud && sent.some(message => !left.includes(message))
  const sentWith = sent.at(-1)?.ask.clientMessageId
  const said = left.map(({ isShown: _, ...message }) =>
    isSplit && message.isSent ? { ask: message.ask, sentWith } : message,
  )
  return { said, answers, ask: isSplit ? undefined : ask, refusedAsk: turn.refusedAsk }
}
