// One turn of the agent: a prompt and everything that the agent does about it. A turn needs no connection,
// and applications that connect later get what has happened.

import { randomUUID } from 'node:crypto'
import { setImmediate as nextRound, setTimeout as pause } from 'node:timers/promises'
import { SCRIPTED_MARK, scriptedText } from '../ai/scripted-text.ts'
import type { UserStore } from '../store/user-store.ts'
import { type AskPayload, type InjectionPayload, type PermissionReply, textOf } from './client-frames.ts'
import type { Delivery } from './delivery.ts'
import type { AgentWireEvent } from './event-log.ts'
import { LiveDeck } from './live-deck.ts'
import type { StoredMessage } from './project-records.ts'
import type {
  Halfway,
  MailboxAnswer,
  MailboxRequest,
  PlayedScene,
  Question,
  SceneAgent,
  SceneHelper,
} from './scene.ts'

/** The surroundings of a turn: the conversation, the user's store and where its events go. */
export type Stage = Readonly<{
  projectId: string
  store: UserStore
  origin: string
  /**
   * Called apart from the stage object, as are `save` and `cutConnections`, so an implementation
   * must not rely on `this`.
   */
  emit(event: AgentWireEvent): void
  keep(message: StoredMessage): void
  save(files: readonly Delivery[]): void
  /** Whether a person watches. Then the turn takes as long as a real agent does. */
  isLifelike(): boolean
  /**
   * Cutting the connections lets the turn go on, while a goodbye from a scene also ends it with
   * `server_closed`.
   */
  cutConnections(): void
  sayGoodbye(reason: string): void
}>

/**
 * The pause after each word of a lifelike turn: 100 words take about 3.5 seconds.
 */
const WORD_MS = 35
/** After so many words a turn without pauses lets other work run. */
const WORDS_AT_ONCE = 50
const TOOL_ERROR = 'opencode_tool_error'
const IMAP_CONNECTOR = 'imap_email'
/**
 * An answer names one of these together with the connector, as in `connected:imap_email`.
 */
const MAILBOX_OUTCOMES = ['connected', 'skipped', 'failed'] as const

type EndReason = 'completed' | 'aborted' | 'error' | 'server_closed'

/**
 * Thrown to leave a scene from any depth. Turn.play catches it and returns its reason.
 */
class TurnEnd extends Error {
  readonly reason: EndReason

  constructor(reason: EndReason) {
    super(reason)
    this.reason = reason
  }
}

type Waiting = Readonly<{ kind: 'question' | 'permission'; answer(result: string): void }>
/**
 * The signal aborts when the task or the whole turn is stopped. The result becomes the content of
 * the tool's message.
 */
type Work = (signal: AbortSignal, callId: string) => string | Promise<string>

/**
 * Runs one scene by handing it an agent object whose methods emit events and keep messages. The
 * scene drives the turn, while the public methods reach into it from outside: `stop` aborts a
 * signal that the steps watch, `answer` settles a promise on which a tool call waits, and `add`
 * queues text that is answered between steps.
 */
export class Turn {
  readonly askId: string
  readonly #ask: AskPayload
  readonly #stage: Stage
  readonly #stopped = new AbortController()
  /** Questions and requests for permission that wait for the user, by the id that the answer names. */
  readonly #waiting = new Map<string, Waiting>()
  /**
   * Holds only running calls of the tool `task`, by call id, so other tools cannot be stopped one
   * by one.
   */
  readonly #tasks = new Map<string, AbortController>()
  readonly #decks: LiveDeck[] = []
  #additions: string[] = []
  /**
   * Settled by the first addition and replaced when the queue is emptied, so that waitForAddition
   * can sleep until there is something to answer.
   */
  #onAddition = Promise.withResolvers<void>()

  constructor(ask: AskPayload, stage: Stage) {
    this.askId = ask.ask_id
    this.#ask = ask
    this.#stage = stage
  }

  /** Plays the turn to its end and returns the reason why it ended. Never rejects. */
  async play(scene: PlayedScene): Promise<EndReason> {
    try {
      await scene.play(this.#createSceneAgent())
      // Answers what the user added after the scene's last step, which would otherwise be lost.
      await this.#answerAdditions()
      return 'completed'
    } catch (error) {
      if (error instanceof TurnEnd) return error.reason
      // An aborted timer rejects with an AbortError of its own and not with the TurnEnd given to
      // `abort`, so a stop has to be recognised by the signal as well.
      if (this.#stopped.signal.aborted) return 'aborted'
      console.error(`[Local backend] The scene "${scene.name}" has failed`, error)
      this.#stage.emit({ type: 'sys.error', code: 'agent_failed', message: String(error), fatal: true })
      return 'error'
    }
  }

  stop(): void {
    // The reason is a TurnEnd, so that `throwIfAborted` throws what `play` understands.
    this.#stopped.abort(new TurnEnd('aborted'))
  }

  /** Adds a message of the user to the running turn. The agent answers it before its next step. */
  add({ parts }: InjectionPayload): void {
    // Queue first, then wake: whoever the promise wakes looks into the queue.
    this.#additions.push(textOf(parts))
    this.#onAddition.resolve()
  }

  /** Passes on the user's answer. Returns whether the turn was waiting for it. */
  answer(kind: Waiting['kind'], id: string, result: object): boolean {
    // An id of the other kind is refused and keeps waiting. Deleting the entry makes a second
    // answer to the same id return false.
    const waiting = this.#waiting.get(id)
    if (waiting?.kind !== kind) return false
    this.#waiting.delete(id)
    waiting.answer(JSON.stringify(result))
    return true
  }

  /** Stops one task of the turn. Returns whether it was still running. */
  stopTask(callId: string): boolean {
    // The error's text becomes the result of the call, and the turn goes on. The entry leaves the
    // map when the call itself ends.
    const task = this.#tasks.get(callId)
    task?.abort(new Error('The task was stopped.'))
    return task !== undefined
  }

  /** Shows a slide deck to the user. Does nothing when no deck has this name. */
  showDeck(name: string): void {
    this.#decks.find(deck => deck.name === name)?.show()
  }

  #createSceneAgent(): SceneAgent {
    const stage = this.#stage
    const { projectId, store, origin, save } = stage
    return {
      prompt: textOf(this.#ask.parts),
      parts: this.#ask.parts,
      sessionState: this.#ask.message_session_state ?? {},
      askId: this.askId,
      projectId,
      store,
      origin,
      save,
      // Additions are answered after the whole text and not between its words, so two messages
      // never mix.
      say: async (text, happenings) => {
        await this.#say(text, happenings?.halfway)
        await this.#answerAdditions()
      },
      callTool: (name, parameters, work = () => 'Done.') => this.#callTool(name, parameters, work),
      // The helper's name travels as `subagent_type`. The tool name `task` is what makes the call
      // stoppable through `stopTask`.
      delegate: ({ helper, ...task }, work) =>
        this.#callTool('task', { ...task, subagent_type: helper }, (signal, callId) =>
          work(this.#createHelper(helper, callId, signal)),
        ),
      deliver: files => this.#deliver(files),
      ask: async questions => this.#askQuestions(questions),
      askForMailbox: request => this.#askForMailbox(request),
      askPermission: async (permission, patterns) =>
        JSON.parse(
          // The application puts this text into a sentence of its own.
          await this.#callAndWait('permission', { permission: `${permission} (${SCRIPTED_MARK})`, patterns }),
        ) as PermissionReply,
      wait: ms => this.#pause(ms),
      waitForAddition: async ms => {
        // Only a lifelike turn has a time limit. Otherwise it waits for an addition or a stop, so
        // a test is not overtaken by the clock. The timer does not keep the process alive.
        const limit = () => (stage.isLifelike() ? [pause(ms, undefined, { ref: false })] : [])
        // Skipped when something is queued already.
        if (this.#additions.length === 0)
          await Promise.race([this.#onAddition.promise, this.#untilStopped(), ...limit()])
        await this.#answerAdditions()
      },
      setField: (name, value) => stage.emit({ type: 'project_field', field_name: name, field_value: value }),
      // Unlike a helper's deck, which stays hidden until it is shown, this one is shown at once.
      openDeck: name => {
        const deck = this.#openDeck(name)
        deck.show()
        return deck
      },
      fail: (message, code = 'agent_failed') => {
        // The event is sent here and the TurnEnd makes `play` return before its own error report,
        // so the client gets a single `sys.error`.
        stage.emit({ type: 'sys.error', code, message: scriptedText(message), fatal: true })
        throw new TurnEnd('error')
      },
      cutConnection: stage.cutConnections,
      sayGoodbye: reason => {
        stage.sayGoodbye(reason)
        throw new TurnEnd('server_closed')
      },
    }
  }

  #createHelper(agent: string, callId: string, signal: AbortSignal): SceneHelper {
    const sessionId = randomUUID()
    // Numbers the helper's activities from 1, separately for each helper.
    let count = 0
    return {
      tell: ({ step, ...activity }) => {
        // Ends a stopped helper at its next report, even if its work does not watch the signal.
        signal.throwIfAborted()
        count += 1
        this.#stage.emit({
          type: 'subagent_activity',
          call_id: callId,
          child_session_id: sessionId,
          agent,
          seq: count,
          step_id: step,
          state: 'running',
          ...activity,
        })
      },
      wait: ms => this.#pause(ms, signal),
      openDeck: name => this.#openDeck(name, signal),
    }
  }

  #openDeck(name: string, signal?: AbortSignal): LiveDeck {
    const deck = new LiveDeck(name, {
      emit: this.#stage.emit,
      // Without a signal of its own, `undefined` makes #stream fall back to the turn's signal. A
      // helper's deck stops with its task.
      stream: (text, write) => this.#stream(text, write, signal),
    })
    this.#decks.push(deck)
    return deck
  }

  /**
   * Streams a text as one message and keeps it.
   */
  async #say(text: string, halfway?: Halfway): Promise<void> {
    const id = randomUUID()
    this.#stage.emit({ type: 'message_start', message_id: id, role: 'assistant' })
    const whole = scriptedText(text)
    let said = ''
    let isPastHalf = false
    try {
      await this.#stream(whole, async word => {
        // `halfway` runs once, before the word that crosses the middle. In “one two three four”,
        // 18 characters long, the pieces end at 4, 8 and 14, so it runs before “three”, as 14 is
        // more than 9.
        if (!isPastHalf && said.length + word.length > whole.length / 2) {
          isPastHalf = true
          await halfway?.()
        }
        said += word
        this.#stage.emit({ type: 'message_field_delta', message_id: id, field_name: 'content', delta: word })
      })
    } finally {
      // Runs after a stop or an error too, so the stored message holds exactly the words that were
      // sent.
      this.#finish({ id, role: 'assistant', content: said })
    }
  }

  async #stream(
    text: string,
    write: (word: string) => void | Promise<void>,
    signal = this.#stopped.signal,
  ): Promise<void> {
    // Splits before each word and leaves the white space at the end of the one before: “a b” gives
    // “a ” and “b”. Joined together, the pieces are the text again.
    for (const [index, word] of text.split(/(?<=\s)(?=\S)/).entries()) {
      signal.throwIfAborted()
      await write(word)
      // Without lifelike pauses only words 0, 50, 100 and so on give way to other work, which is
      // also when a stop can arrive.
      if (this.#stage.isLifelike() || index % WORDS_AT_ONCE === 0) await this.#pause(WORD_MS, signal)
    }
  }

  async #answerAdditions(): Promise<void> {
    // The queue is swapped before answering, so an addition that arrives meanwhile lands in the
    // new list and is answered in the next round.
    while (this.#additions.length > 0) {
      const additions = this.#additions
      this.#additions = []
      this.#onAddition = Promise.withResolvers()
      for (const addition of additions) await this.#say(`You added: ${addition}`)
    }
  }

  /**
   * Produces two messages: the assistant's call and then the tool's result, joined by `callId`. An
   * error of the work is returned as text and not thrown, so a scene goes on after a failed call.
   */
  async #callTool(name: string, parameters: object, work: Work): Promise<string> {
    const [id, callId] = [randomUUID(), randomUUID()]
    const call = {
      id: callId,
      type: 'function',
      function: { name, arguments: JSON.stringify(parameters) },
    } as const
    // Checked before anything is emitted, so a stopped turn announces no further call.
    this.#stopped.signal.throwIfAborted()
    this.#stage.emit({ type: 'message_start', message_id: id, role: 'assistant' })
    this.#stage.emit({ type: 'message_tool_call', message_id: id, tool_call: call })
    this.#finish({ id, role: 'assistant', content: '', tool_calls: [call] })
    const task = new AbortController()
    if (name === 'task') this.#tasks.set(callId, task)
    const result = { id: randomUUID(), role: 'tool', tool_call_id: callId } as const
    try {
      // The race ends the call on a stop even if the work ignores its signal. The work is started
      // inside the try, so an error that it throws directly is handled like a rejection.
      const content = await Promise.race([
        work(AbortSignal.any([task.signal, this.#stopped.signal]), callId),
        this.#untilStopped(task.signal),
      ])
      this.#finish({ ...result, content })
      return content
    } catch (error) {
      // The result is kept in either case, so no call remains without an answer in the
      // conversation.
      const content = this.#stopped.signal.aborted ? 'The turn was stopped.' : String(error)
      this.#finish({ ...result, content, message_type: TOOL_ERROR })
      // An error ends only this call, as with a real agent. A stop ends the turn.
      this.#stopped.signal.throwIfAborted()
      return content
    } finally {
      this.#tasks.delete(callId)
    }
  }

  async #deliver(files: readonly Delivery[]): Promise<void> {
    // Files with text are first shown being written. Other content appears only in the delivery
    // that follows.
    for (const { path, content } of files)
      if (typeof content === 'string')
        await this.#callTool('write', { filePath: path, content }, () => 'Wrote the file.')
    const named = files.map(({ path, description }) => ({ source: path, description }))
    await this.#callTool('deliver_files', { files: named }, () => {
      const { save, projectId } = this.#stage
      // Saving inside the tool's work turns a failure into the result of this call.
      save(files)
      return JSON.stringify({
        results: files.map(({ path }) => ({ dest_path: path, project_id: projectId })),
      })
    })
  }

  async #askQuestions(questions: readonly Question[]): Promise<readonly (readonly string[])[]> {
    const marked = questions.map(asked => ({ ...asked, question: scriptedText(asked.question) }))
    const { answers } = JSON.parse(await this.#callAndWait('question', { questions: marked }))
    return answers
  }

  /** Asks to connect a mailbox, as a question whose text is JSON and whose answer begins with the outcome. */
  async #askForMailbox({ reason, ...imap }: MailboxRequest): Promise<MailboxAnswer> {
    const question = JSON.stringify({ services: [IMAP_CONNECTOR], reason: scriptedText(reason), imap })
    const questions = [{ header: 'connector_setup', question }]
    const { answers } = JSON.parse(await this.#callAndWait('question', { questions }))
    // A missing answer leaves `token` undefined, which matches no outcome and leads to the error
    // below.
    const [token, facts] = answers[0] ?? []
    const outcome = MAILBOX_OUTCOMES.find(known => token === `${known}:${IMAP_CONNECTOR}`)
    if (!outcome) throw new Error(`"${token}" is no outcome of connecting a mailbox`)
    return { outcome, facts }
  }

  /** Calls a tool that waits for the user, whose answer is its result. */
  #callAndWait(kind: Waiting['kind'], parameters: object): Promise<string> {
    // The same id goes into the map and the parameters, because the user's answer names it. The
    // entry exists before the call is emitted, so even an immediate answer finds it.
    const requestId = randomUUID()
    const { promise, resolve } = Promise.withResolvers<string>()
    this.#waiting.set(requestId, { kind, answer: resolve })
    return this.#callTool(kind, { ...parameters, request_id: requestId }, () => promise)
  }

  /**
   * Stamps a message, keeps it and then emits it, so the stored and the sent form have the same
   * time.
   */
  #finish(message: Omit<StoredMessage, 'created_at'>): void {
    const stored = { ...message, created_at: new Date().toISOString() }
    this.#stage.keep(stored)
    this.#stage.emit({ type: 'message_result', message_id: message.id, message: stored })
  }

  /**
   * Gives other work a turn even without real waiting. Both ways reject once the signal is
   * aborted.
   */
  async #pause(ms: number, signal = this.#stopped.signal): Promise<void> {
    if (this.#stage.isLifelike()) await pause(ms, undefined, { signal })
    else await nextRound(undefined, { signal })
  }

  /**
   * Never resolves, so in a race it can only end the waiting with the reason of the stop.
   */
  #untilStopped(task?: AbortSignal): Promise<never> {
    const signal = task ? AbortSignal.any([task, this.#stopped.signal]) : this.#stopped.signal
    return new Promise((_, reject) => {
      // A signal that is already aborted fires no further event, so without this check the promise
      // would stay pending.
      if (signal.aborted) reject(signal.reason)
      signal.addEventListener('abort', () => reject(signal.reason), { once: true })
    })
  }
}
