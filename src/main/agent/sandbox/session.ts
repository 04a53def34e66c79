// Runs one conversation with the agent in its sandbox. What the user says is sent as frames, and the owner gets every
// frame that arrives and every change of the session's state.

import { randomUUID } from 'node:crypto'
import type { AgentSessionState } from '#shared/types/agent-event.ts'
import type { AgentPermissionReply, AgentQuestionAnswers } from '#shared/types/agent-prompt.ts'
import type {
  AgentAsk,
  AgentInjection,
  AgentPrompt,
  AgentSession,
  AgentSessionEvents,
  AttachIntent,
  Undelivered,
} from '../agent-session.ts'
import { type ConnectionTimings, type Place, SandboxConnection } from './connection.ts'
import type { QevAck, QevAskEnded, QevErrorFrame, QevFrame, QevInjectAck } from './frame.ts'
import { countDroppedFrame, countFrame } from './frame-counters.ts'
import { QevError } from './qev-error.ts'
import { decodeFrame } from './read-frame.ts'
import { logSession } from './session-log.ts'
import type { SandboxAccess } from './upgrade-request.ts'
import {
  buildParts,
  encodeAbort,
  encodeAnswerPermission,
  encodeAnswerQuestion,
  encodeAsk,
  encodeDeckWatch,
  encodeInject,
  encodePong,
} from './write-frames.ts'

export type SessionOptions = SandboxAccess &
  AgentSessionEvents &
  Readonly<{ timings?: Partial<ConnectionTimings> }>

export type AttachTarget = Readonly<Place & { intent?: AttachIntent }>

const LARGE_FRAME_WARN_LENGTH = 2 ** 20

export class QevSession implements AgentSession {
  readonly #events: AgentSessionEvents
  readonly #connection: SandboxConnection
  #activeAskId: string | undefined
  /** True when the sandbox has mentioned the running turn on this connection. */
  #isTurnKnown = false
  /** Set when the owner is gone, but the sandbox still has to be told. */
  #leaving: (PromiseWithResolvers<void> & Readonly<{ reason: string }>) | undefined

  constructor({ onFrame, onState, timings, ...access }: SessionOptions) {
    this.#events = { onFrame, onState }
    const events = {
      onText: (text: string) => this.#onText(text),
      onState: (state: AgentSessionState) => {
        if (state === 'connecting') this.#isTurnKnown = false
        this.#report(state)
      },
      onLost: (reason: string) => this.#endAsk(reason),
    }
    this.#connection = new SandboxConnection(access, events, timings)
  }

  get activeAskId(): string | undefined {
    return this.#activeAskId
  }

  async connectAndAttach({ intent = 'passive_resume', useModel, ...place }: AttachTarget): Promise<void> {
    if (!place.projectId && !place.init) throw new QevError('unknown', 'attach requires projectId or init')
    const connection = this.#connection
    Object.assign(connection.place, place, { useModel: useModel ?? connection.place.useModel })
    try {
      await connection.attach(intent)
    } catch (error) {
      this.#finishLeaving()
      throw error
    }
  }

  ask({ sessionState, ...prompt }: AgentAsk): string {
    const askId = randomUUID()
    const { clientMessageId } = prompt
    this.#activeAskId = askId
    this.#report('asking')
    const frame = encodeAsk({ askId, parts: buildParts(prompt), clientMessageId, sessionState })
    this.#connection.sendUntilConfirmed(askSubject(askId), frame)
    logSession('info', 'ask_sent', { ask_id: askId, ...countAttachments(prompt) })
    return askId
  }

  inject({ injectId, ...prompt }: AgentInjection): boolean {
    if (!this.#connection.isReady) {
      logSession('warn', 'inject_dropped', { inject_id: injectId, reason: 'not_ready' })
      return false
    }
    const { clientMessageId } = prompt
    this.#connection.send(encodeInject({ injectId, clientMessageId, parts: buildParts(prompt) }))
    const words = { inject_id: injectId, ask_id: this.#activeAskId, ...countAttachments(prompt) }
    logSession('info', 'inject_sent', words)
    return true
  }

  answerQuestion(questionId: string, answers: AgentQuestionAnswers): void {
    this.#connection.sendUntilConfirmed(questionId, encodeAnswerQuestion(questionId, answers))
  }

  answerPermission(requestId: string, reply: AgentPermissionReply, message?: string): void {
    this.#connection.sendUntilConfirmed(requestId, encodeAnswerPermission(requestId, reply, message))
  }

  abort(): void {
    const askId = this.#activeAskId
    if (!askId) return
    // A prompt that has not arrived yet must not start after the stop.
    this.#connection.confirm(askSubject(askId))
    this.#connection.sendUntilConfirmed(stopSubject(askId), encodeAbort(askId))
    logSession('info', 'abort', { ask_id: askId })
  }

  deckWatch(deck: string): boolean {
    if (!deck || !this.#connection.isOpen) return false
    this.#connection.send(encodeDeckWatch(deck))
    logSession('info', 'deck_watch', { deck })
    return true
  }

  /**
   * Leaves out stops: when the conversation is opened again, the user sees that the turn is running and can stop it.
   */
  readUndelivered(): Undelivered {
    const { resumeCursor } = this.#connection.place
    const unconfirmed = [...this.#connection.unconfirmed]
    const asked = unconfirmed.find(([subject]) => subject.startsWith(ASK))
    return {
      answers: unconfirmed.filter(([subject]) => !/^(?:ask|stop) /.test(subject)),
      ...(asked && { ask: { id: asked[0].slice(ASK.length), frame: asked[1], resumeCursor } }),
    }
  }

  resend({ answers, ask }: Undelivered): void {
    const connection = this.#connection
    for (const [subject, frame] of answers) connection.takeOver(subject, frame)
    if (!ask) return
    this.#activeAskId = ask.id
    connection.place.resumeCursor = ask.resumeCursor
    connection.takeOver(askSubject(ask.id), ask.frame)
  }

  async abortAndClose(reason: string, isTurnExpected = false): Promise<void> {
    if (!(this.#activeAskId || isTurnExpected) || this.#connection.isClosed) {
      this.close(reason)
      return
    }
    this.abort()
    this.#connection.limitStop(() => this.#connection.renew())
    this.#leaving = { ...Promise.withResolvers<void>(), reason }
    await this.#leaving.promise
  }

  close(reason = 'close'): void {
    this.#connection.close(reason)
    this.#leaving?.resolve()
    this.#leaving = undefined
  }

  #onText(text: string): void {
    if (this.#connection.isClosed) {
      countDroppedFrame()
      return
    }
    countFrame(text.length)
    if (text.length >= LARGE_FRAME_WARN_LENGTH) {
      const { projectId } = this.#connection.place
      logSession('warn', 'large frame', { bytes: text.length, project_id: projectId })
    }
    this.#onFrame(decodeFrame(text))
  }

  #onFrame(frame: QevFrame): void {
    const connection = this.#connection
    switch (frame.type) {
      case 'sys.ready':
        this.#onReady(frame)
        return
      case 'sys.ping':
        connection.send(encodePong())
        break
      case 'sys.cursor':
        connection.place.resumeCursor = frame.cursor
        break
      case 'sys.project_minted':
        connection.place.projectId = frame.projectId || connection.place.projectId
        break
      case 'sys.recovering':
        this.#report('recovering')
        break
      case 'sys.recovered':
        this.#report('ready')
        break
      case 'sys.bye':
        connection.expectGoodbye()
        break
      case 'sys.error':
        this.#onError(frame)
        return
      case 'qev.ack':
        this.#onAck(frame)
        return
      case 'qev.ask.ended':
        this.#onAskEnded(frame)
        return
      case 'message':
        // Messages that are repeated after a lost connection can also show that the prompt has arrived.
        connection.confirm(askSubject(frame.payload.ask_id))
        if (!frame.replay) this.#onTurnSeen()
        break
      case 'project':
      case 'subagent-activity':
        if (!frame.replay) this.#onTurnSeen()
        break
      case 'sys.drain':
      case 'oc.event':
      case 'unknown':
        break
    }
    this.#tell(frame)
  }

  #onTurnSeen(): void {
    this.#isTurnKnown = true
    this.#connection.confirmTurn()
  }

  #onAskEnded(frame: QevAskEnded): void {
    const connection = this.#connection
    const askId = frame.askId ?? this.#activeAskId
    connection.confirm(askSubject(askId))
    connection.confirm(stopSubject(askId))
    // This can be the end of the previous turn, which has crossed the next prompt.
    if (connection.isUnconfirmed(askSubject(this.#activeAskId))) return
    connection.confirmTurn()
    this.#activeAskId = undefined
    if (this.#finishLeaving()) return
    this.#report('ready')
    this.#tell(frame)
  }

  /** Sends the waiting frames before the owner is told that the session is ready and sends something new. */
  #onReady(frame: QevFrame): void {
    this.#connection.becomeReady()
    // A view that was just opened does not know about the waiting prompt, and would send its own.
    if (this.#connection.isUnconfirmed(askSubject(this.#activeAskId))) this.#report('asking')
    if (this.#leaving) {
      if (!this.#activeAskId) return void this.#finishLeaving()
      // Only now it is known which turn is running.
      if (!this.#connection.isUnconfirmed(stopSubject(this.#activeAskId))) this.abort()
      // The agent refuses the next prompt until it has stopped.
      this.#connection.limitStop(() => this.#finishLeaving())
    }
    this.#report('ready')
    this.#connection.settle()
    this.#tell(frame)
    const isAskSettled = !this.#connection.isUnconfirmed(askSubject(this.#activeAskId))
    if (this.#activeAskId && isAskSettled && !this.#isTurnKnown)
      this.#connection.limitTurnSilence(() => this.#onTurnLost())
  }

  #onTurnLost(): void {
    logSession('warn', 'turn lost', { ask_id: this.#activeAskId })
    this.#tell({ type: 'sys.error', message: 'turn lost' })
    this.#endAsk('sandbox_failed')
  }

  /** Closes the session if its owner is gone. Returns false otherwise. */
  #finishLeaving(): boolean {
    if (!this.#leaving) return false
    this.close(this.#leaving.reason)
    return true
  }

  #onError(frame: QevErrorFrame): void {
    const { code, message } = frame
    logSession('error', 'sys_error', { code, msg: message })
    if (!this.#connection.expectReturn(frame))
      this.#fail(frame, new QevError('server', code || message || 'sys_error'))
  }

  #onAck(frame: QevAck | QevInjectAck): void {
    if (frame.injectId !== undefined) {
      logInjectAck(frame)
      this.#tell(frame)
      return
    }
    const answered = frame.questionId ?? frame.requestId
    if (answered === undefined) {
      this.#onAskAck(frame)
      return
    }
    // If the first answer has arrived, a refusal of the repeated one does not matter.
    const isRepeated = this.#connection.confirm(answered)
    if (frame.accepted || !isRepeated) this.#tell(frame)
  }

  #onAskAck(frame: QevAck): void {
    // On a new connection the sandbox first confirms the running turn. A waiting prompt may still be refused because of
    // that.
    const isOfOtherTurn = !this.#connection.isReady && frame.askId !== this.#activeAskId
    if (isOfOtherTurn && this.#connection.isUnconfirmed(askSubject(this.#activeAskId))) return
    this.#connection.confirm(askSubject(this.#activeAskId))
    if (frame.accepted) {
      this.#onTurnSeen()
      this.#activeAskId = frame.askId ?? this.#activeAskId
      this.#tell(frame)
      return
    }
    this.#activeAskId = undefined
    const { rejectedCode, rejectedMessage } = frame
    logSession('error', 'ask_rejected', { code: rejectedCode, message: rejectedMessage })
    this.#fail(frame, new QevError('rejected', rejectedCode ?? 'ask_rejected'))
  }

  /** Reports a failure. The socket stays open until the owner closes the session. */
  #fail(frame: QevFrame, failure: QevError): void {
    this.#connection.settle(failure)
    this.#tell(frame)
    this.#report('error')
  }

  /** Reports the end of the turn instead of the sandbox, which will not do so any more. */
  #endAsk(reason: string): void {
    const askId = this.#activeAskId
    if (!askId) return
    this.#activeAskId = undefined
    this.#tell({ type: 'qev.ask.ended', askId, reason })
  }

  #tell(frame: QevFrame): void {
    if (!this.#leaving) this.#events.onFrame(frame)
  }

  #report(state: AgentSessionState): void {
    if (!this.#leaving) this.#events.onState?.(state)
    else if (state === 'error' || state === 'closed') this.#finishLeaving()
  }
}

const ASK = 'ask '
const askSubject = (askId: unknown): string => `${ASK}${askId}`
const stopSubject = (askId: unknown): string => `stop ${askId}`

const countAttachments = ({ images = [], files = [] }: AgentPrompt) => ({
  images: images.length,
  files: files.length,
})

const logInjectAck = (ack: QevInjectAck): void => {
  const { injectId: inject_id } = ack
  if (ack.accepted) {
    const words = { inject_id, status: 'queued', message_id: ack.messageId, code: ack.code }
    logSession('info', 'inject_ack', words)
  } else {
    logSession('warn', 'inject_ack', { inject_id, status: 'rejected', code: ack.rejectedCode })
  }
}
