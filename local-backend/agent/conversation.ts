/*
 * Runs one conversation between the connected applications and the agent's turns. Frames come in
 * through receive, which starts a turn, steers the running one or answers that nobody waits. What
 * a turn produces comes back through the callbacks it was given: events go to the log and then to
 * the attached connections, messages and files go to the stores. At most one turn runs at a time,
 * and #turn is set exactly while it does. A connection gets live events only after attach has
 * replayed what it missed.
 */
import { randomUUID } from 'node:crypto'
import { scriptedText } from '../ai/scripted-text.ts'
import type { UserStore } from '../store/user-store.ts'
import {
  type AskPayload,
  type AttachPayload,
  type ClientFrame,
  type InjectionPayload,
  type PromptParts,
  textOf,
} from './client-frames.ts'
import type { AgentConduct } from './conduct.ts'
import type { AgentConnection } from './connection.ts'
import type { Delivery } from './delivery.ts'
import { type AgentWireEvent, EventLog, type LoggedEvent } from './event-log.ts'
import type { projectFiles } from './project-files.ts'
import type { StoredMessage } from './project-records.ts'
import type { agentProjects } from './projects.ts'
import type { Scene } from './scene.ts'
import { Turn } from './turn.ts'

const DRAINING_CLOSE_CODE = 1011

/**
 * The conduct is shared and can change at any time, so read its fields at the moment of use and do
 * not copy them.
 */
type Given = Readonly<{
  projectId: string
  store: UserStore
  projects: ReturnType<typeof agentProjects>
  files: ReturnType<typeof projectFiles>
  conduct: AgentConduct
  findScene(prompt: string): Scene
}>

type Echo = Readonly<{
  id: string
  parts: PromptParts
  client_message_id?: string
  session_state?: Readonly<Record<string, unknown>>
}>

/** One conversation with the agent and its sandbox. A turn goes on even when nobody is connected. */
export class Conversation {
  /** Whether the sandbox still boots. Until then it takes only the connection that has created it. */
  isBooting = false
  readonly #given: Given
  readonly #log = new EventLog()
  readonly #connections = new Set<AgentConnection>()
  /** The ids of all messages since this sandbox has started, in the order in which they were begun. */
  readonly #begun = new Set<string>()
  #turn: Turn | undefined
  /**
   * A stopped turn can still hand over messages and files. Once this is set, #keep and #save drop
   * them.
   */
  #isClosed = false

  /**
   * Stored messages become the first events of the log, so three of them take the cursors 1 to 3
   * and a passive attach without a cursor replays them.
   */
  constructor(given: Given) {
    this.#given = given
    for (const message of given.projects.messagesOf(given.projectId))
      this.#log.add({ type: 'message_result', message_id: message.id, message })
  }

  /** Sends what the application has missed, and from then on everything that happens. */
  attach(connection: AgentConnection, { resume_cursor: cursor, intent }: AttachPayload): void {
    // The application can disconnect while the sandbox boots.
    if (!connection.isOpen) return
    // The connection has not joined #connections yet, so the broadcast of a first question does
    // not reach it. The acknowledgement on the next line tells it about that turn, as about one
    // that was already running.
    this.#askFirstQuestion(connection)
    if (this.#turn) connection.send('qev.ack', { ask_id: this.#turn.askId })
    for (const missed of this.#missedEvents(cursor, intent))
      connection.sendEvent(missed.event, {
        cursor: String(missed.cursor),
        ask_id: this.#turn?.askId,
        replay: true,
      })
    // Sent even if nothing was replayed, so that the application knows from where to resume.
    connection.send('sys.cursor', { cursor: String(this.#log.cursor) })
    // Nothing is awaited between the replay and this line, so an event is either replayed or
    // broadcast to this connection, not both and not neither.
    this.#connections.add(connection)
  }

  detach(connection: AgentConnection): void {
    this.#connections.delete(connection)
  }

  receive(frame: ClientFrame, connection: AgentConnection): void {
    const { refusesAnswers } = this.#given.conduct
    if (frame.type === 'qev.ask') this.#ask(frame.payload, connection)
    if (frame.type === 'qev.inject') this.#inject(frame.payload, connection)
    // An abort that names another ask is ignored, so one that arrives late cannot stop the next
    // turn.
    if (frame.type === 'qev.abort' && frame.payload.ask_id === this.#turn?.askId) this.#turn.stop()
    if (frame.type === 'qev.deck_watch') this.#turn?.showDeck(frame.payload.deck)
    if (frame.type === 'qev.answer_question') {
      const { question_id, answers } = frame.payload
      // Without a turn this is undefined, which counts as not awaited. The sender gets an
      // acknowledgement either way, with a rejection in the second case.
      const isAwaited = !refusesAnswers && this.#turn?.answer('question', question_id, { answers })
      connection.send('qev.ack', { question_id, ...(isAwaited ? {} : NOT_AWAITED) })
    }
    if (frame.type === 'qev.answer_permission') {
      const { request_id, ...reply } = frame.payload
      const isAwaited = !refusesAnswers && this.#turn?.answer('permission', request_id, reply)
      connection.send('qev.ack', { request_id, ...(isAwaited ? {} : NOT_AWAITED) })
    }
  }

  /** Stops one task of the running turn. Returns whether it was still running. */
  stopTask(callId: string): boolean {
    return this.#turn?.stopTask(callId) ?? false
  }

  /** Tells all applications to reconnect, as when the machine of the sandbox is taken out of service. */
  drain(): void {
    for (const connection of this.#connections) {
      connection.send('sys.drain')
      refuseForNow(connection, 'context_tearing_down', this.#given.conduct.retryAfterMs)
    }
  }

  cutConnections(): void {
    for (const connection of this.#connections) connection.cut()
  }

  close(): void {
    // Set before the turn is stopped, so that nothing it hands over while ending is stored.
    this.#isClosed = true
    this.#turn?.stop()
    this.cutConnections()
  }

  /**
   * Selects the events to replay. Without a cursor, an application that connects because of a user's action
   * has the earlier messages already, and ended turns and errors no longer matter.
   */
  #missedEvents(cursor: string | undefined, intent: AttachPayload['intent']): readonly LoggedEvent[] {
    // With the cursor 12, events from 13 on are replayed. A streamed field counts by its latest
    // piece and comes as a whole.
    if (cursor !== undefined) return this.#log.after(Number(cursor))
    if (intent === 'user_action') return []
    return this.#log.after(0).filter(({ event }) => !/^(sys|qev)\./.test(event.type))
  }

  #askFirstQuestion(connection: AgentConnection): void {
    const { projects, projectId } = this.#given
    const text = projects.get(projectId)?.firstQuestion
    if (!text) return
    // Cleared before asking, so that the next attach does not ask the same question again.
    projects.change(projectId, { firstQuestion: '' })
    this.#ask({ ask_id: randomUUID(), parts: [{ type: 'text', text }] }, connection)
  }

  #ask(ask: AskPayload, connection: AgentConnection): void {
    const refuse = (rejected: { code: string; message: string }) =>
      connection.send('qev.ack', { ask_id: ask.ask_id, rejected })
    if (this.#turn) return void refuse({ code: 'ask_running', message: 'The agent is still at work' })
    const { projectId, store } = this.#given
    const turn = new Turn(ask, {
      projectId,
      store,
      origin: connection.origin,
      emit: event => this.#emit(event),
      keep: message => this.#keep(message),
      save: files => this.#save(files),
      isLifelike: () => this.#given.conduct.isLifelike,
      cutConnections: () => this.cutConnections(),
      sayGoodbye: reason => this.#sayGoodbye(reason),
    })
    // A refused scene returns before #turn is set, so nothing is echoed, stored or logged, and
    // only the asking connection hears of it.
    const scene = this.#given.findScene(textOf(ask.parts))
    if (scene.refusal) {
      const { code, message } = scene.refusal
      return void refuse({ code, message: scriptedText(message) })
    }
    this.#turn = turn
    // Broadcast without being logged, because attach sends its own acknowledgement to applications
    // that join later.
    this.#broadcast({ type: 'qev.ack', ask_id: ask.ask_id })
    this.#echo({ ...ask, id: randomUUID(), session_state: ask.message_session_state })
    void turn.play(scene).then(reason => {
      // Emitted while #turn is still set, so that the event carries the ask_id. Clearing it
      // afterwards lets the next ask in.
      this.#emit({ type: 'qev.ask.ended', ask_id: ask.ask_id, reason })
      this.#turn = undefined
    })
  }

  #inject(injection: InjectionPayload, connection: AgentConnection): void {
    const answer = (fields: object) =>
      connection.send('qev.ack', { inject_id: injection.inject_id, ...fields })
    if (!this.#turn || this.#given.conduct.refusesInjections)
      return void answer({ status: 'rejected', code: 'inject_refused', message: 'Nothing can be added now' })
    const id = randomUUID()
    // The sender learns the message's id before the echo with that id arrives. The turn gets the
    // injection last, when the message is already in the history.
    answer({ status: 'queued', message_id: id })
    this.#echo({ ...injection, id, session_state: { injected: true } })
    this.#turn.add(injection)
  }

  #echo({ id, parts, client_message_id: clientId, session_state: sessionState = {} }: Echo): void {
    const message = {
      id,
      role: 'user',
      content: parts,
      session_state: sessionState,
      created_at: new Date().toISOString(),
    } as const
    const named = this.#given.conduct.echoesClientIds && clientId ? { client_message_id: clientId } : {}
    this.#keep(message)
    this.#emit({ type: 'message_start', message_id: id, role: 'user', ...named })
    this.#emit({ type: 'message_result', message_id: id, message })
  }

  /** Stores a message. One that the user added while the agent wrote an answer goes after that answer. */
  #keep(message: StoredMessage): void {
    if (this.#isClosed) return
    this.#begun.add(message.id)
    // A set keeps the place of an id that is added again. If the answer a1 began before the
    // injected u2 but is kept after it, the order is still a1, u2, and "later" holds u2.
    const begun = [...this.#begun]
    const later = new Set(begun.slice(begun.indexOf(message.id) + 1))
    this.#given.projects.addMessage(this.#given.projectId, message, later)
  }

  #save(files: readonly Delivery[]): void {
    if (this.#isClosed) return
    for (const file of files) this.#given.files.put(this.#given.projectId, file)
  }

  #emit(event: AgentWireEvent): void {
    // An answer takes its place when its first event names it, long before #keep stores it.
    if (typeof event.message_id === 'string') this.#begun.add(event.message_id)
    const cursor = String(this.#log.add(event))
    this.#broadcast(event, cursor)
    // Cuts after the event but before its cursor. An application that resumes then has an older
    // cursor and gets the event again.
    if (this.#given.conduct.breaksWith?.(event)) this.cutConnections()
    // Pieces of a text need no cursor: after a broken connection the whole text is sent again.
    if (event.type.endsWith('_delta')) return
    for (const connection of this.#connections) connection.send('sys.cursor', { cursor })
  }

  #broadcast(event: AgentWireEvent, cursor?: string): void {
    for (const connection of this.#connections)
      connection.sendEvent(event, { cursor, ask_id: this.#turn?.askId })
  }

  #sayGoodbye(reason: string): void {
    for (const connection of this.#connections) {
      connection.send('sys.bye', { reason })
      connection.close()
    }
  }
}

const NOT_AWAITED = { rejected: { code: 'not_awaited', message: 'Nobody waits for this answer' } }

/**
 * The error has to go out before the close, as nothing is sent on a closing socket. The code is
 * also the close reason, which WebSocket limits to 123 bytes.
 */
export const refuseForNow = (connection: AgentConnection, code: string, retryAfterMs: number): void => {
  const message = 'The sandbox is not ready yet'
  connection.send('sys.error', { code, message, fatal: false, retry_after_ms: retryAfterMs })
  connection.close(DRAINING_CLOSE_CODE, code)
}
