// Opens the socket between a conversation and its sandbox, and keeps it open: tries again while the sandbox starts, and
// after a lost connection continues where the conversation was.

import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import { SingleTimer, systemClock } from '#main/foundation/clock.ts'
import { classifySocketFailure, type ProxyStatus } from '#main/foundation/system-proxy.ts'
import { TransportTelemetry } from '#main/foundation/transport-telemetry.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { AgentSessionState } from '#shared/types/agent-event.ts'
import type { AttachIntent, UnconfirmedFrame } from '../agent-session.ts'
import type { QevErrorFrame } from './frame.ts'
import type { SocketError } from './open-socket.ts'
import { QevError } from './qev-error.ts'
import { ReconnectLadder } from './reconnect.ts'
import { logSession } from './session-log.ts'
import { prepareUpgrade, type SandboxAccess } from './upgrade-request.ts'
import { encodeAttach, type ProjectInit } from './write-frames.ts'

/** The parameters of each attach, also after a lost connection. */
export type Place = {
  /** Without an id, `init` describes the project to create. */
  projectId?: string | undefined
  init?: ProjectInit | undefined
  /** True when the sandbox starts ahead of time, without a prompt. */
  prewarm?: boolean | undefined
  resumeCursor?: string | undefined
  useModel?: string | undefined
}

export type ConnectionEvents = Readonly<{
  onText(text: string): void
  onState(state: AgentSessionState): void
  /** Called when the sandbox can no longer end the running turn. */
  onLost(reason: 'server_closed' | 'reconnect_exhausted'): void
}>

export type ConnectionTimings = Readonly<{
  attachTimeoutMs: number
  /** The wait before another attempt if the sandbox names no time. The next value is the shortest wait in any case. */
  retryFallbackMs: number
  retryMinimumMs: number
  reconnectBackoffMs: readonly number[]
  /** After this silence the connection is tested, and after twice as long it counts as dead. */
  longestSilenceMs: number
  /** How long an agent may take to stop. */
  longestStopMs: number
  /**
   * After a lost connection, a sandbox that does not mention the turn for this long has lost it. Long steps of a turn
   * are silent too.
   */
  longestDoubtMs: number
}>

const TIMINGS: ConnectionTimings = {
  attachTimeoutMs: 120_000,
  retryFallbackMs: 2000,
  retryMinimumMs: 500,
  reconnectBackoffMs: [500, 1000, 2000, 5000, 10_000, 20_000, 30_000],
  longestSilenceMs: 30_000,
  longestStopMs: 5000,
  longestDoubtMs: 5 * 60_000,
}
const MAX_ATTACH_RETRIES = 40
/** Codes of a sandbox that is still starting, or about to move to another host. */
const TRANSIENT_ATTACH_CODES: ReadonlySet<string> = new Set(['context_booting', 'context_tearing_down'])
const NORMAL_CLOSURE = 1000

type PendingAttach = Readonly<{
  intent: AttachIntent
  startedAt: number
  onSuccess(): void
  onFailure(error: QevError): void
}>
type Retry = Readonly<{ delayMs: number; code: string }>

export class SandboxConnection {
  readonly place: Place = {}
  readonly #access: SandboxAccess
  readonly #events: ConnectionEvents
  readonly #timings: ConnectionTimings
  readonly #tabId = randomUUID()

  #socket: WebSocket | undefined
  /** Increases with each attempt to connect. Events of earlier attempts are ignored. */
  #attempt = 0
  #isReady = false
  #isClosed = false
  #saidGoodbye = false
  #lastError: SocketError | undefined
  #proxyStatus: ProxyStatus = 'direct'

  #pending: PendingAttach | undefined
  readonly #attachTimeout = new SingleTimer(systemClock)
  #retry: Retry | undefined
  #retries = 0
  readonly #retryTimer = new SingleTimer(systemClock)
  readonly #stopTimeout = new SingleTimer(systemClock)
  readonly #doubt = new SingleTimer(systemClock)
  readonly #ladder: ReconnectLadder
  /** The time that a host's successor needs, as reported when the host shuts down. */
  #drainMs = 0
  /** The unconfirmed frames by their subjects, in their order. */
  readonly #unconfirmed = new Map<string, UnconfirmedFrame>()

  constructor(access: SandboxAccess, events: ConnectionEvents, timings: Partial<ConnectionTimings> = {}) {
    this.#access = access
    this.#events = events
    this.#timings = { ...TIMINGS, ...timings }
    this.#ladder = new ReconnectLadder(this.#timings.reconnectBackoffMs)
  }

  get isOpen(): boolean {
    const socket = this.#socket
    return socket !== undefined && socket.readyState === socket.OPEN
  }
  get isReady(): boolean {
    return this.#isReady && this.isOpen
  }
  get isClosed(): boolean {
    return this.#isClosed
  }

  /** Resolves when the sandbox is ready. Rejects with a `QevError`. */
  attach(intent: AttachIntent): Promise<void> {
    this.#isClosed = false
    return new Promise((resolve, reject) => this.#attach(intent, resolve, reject))
  }

  /** Sends a frame. It is lost if there is no connection. */
  send(frame: string): void {
    if (!this.isOpen) {
      logSession('warn', 'send dropped — socket not open')
      return
    }
    this.#socket?.send(frame, error => {
      if (error) logSession('error', 'send failed', { err: error.message })
    })
  }

  /**
   * Sends a frame again after each lost connection until it is confirmed. For prompts, answers and stops, which the
   * user or the sandbox waits for: a connection can be dead long before anybody notices.
   */
  sendUntilConfirmed(subject: string, frame: string): void {
    this.takeOver(subject, { frame, timesSent: 0 })
  }

  /** Takes a frame over from an earlier connection that could not send it or got no confirmation. */
  takeOver(subject: string, unconfirmed: UnconfirmedFrame): void {
    if (this.#isClosed) return
    this.#unconfirmed.set(subject, unconfirmed)
    if (this.isReady) this.#repeat(subject)
  }

  /** Returns true when the sandbox may have received the frame before. */
  confirm(subject: string): boolean {
    const { timesSent = 0 } = this.#unconfirmed.get(subject) ?? {}
    this.#unconfirmed.delete(subject)
    return timesSent > 1
  }

  isUnconfirmed(subject: string): boolean {
    return this.#unconfirmed.has(subject)
  }

  /** The unconfirmed frames by their subjects. */
  get unconfirmed(): ReadonlyMap<string, UnconfirmedFrame> {
    return this.#unconfirmed
  }

  /** Calls `onLimit` when the agent takes too long to stop, because somebody may wait for that. */
  limitStop(onLimit: () => void): void {
    this.#stopTimeout.arm(this.#timings.longestStopMs, onLimit)
  }

  /**
   * Calls `onLost` unless the sandbox mentions the running turn in time. After a lost connection it may not know the
   * turn any more, and nothing would ever end it.
   */
  limitTurnSilence(onLost: () => void): void {
    this.#doubt.arm(this.#timings.longestDoubtMs, onLost)
  }
  confirmTurn(): void {
    this.#doubt.cancel()
  }

  /** Replaces a connection that may be dead. Does nothing while one is being opened. */
  renew(): void {
    if (this.isReady) this.#socket?.terminate()
  }

  close(reason: string): void {
    this.#isClosed = true
    this.#stopTimeout.cancel()
    this.#doubt.cancel()
    this.#ladder.stop()
    this.#retryTimer.cancel()
    this.#retry = undefined
    this.#drainMs = 0
    // After a time-out the owner still reads these frames, for the next connection.
    if (reason !== 'attach_timeout') this.#unconfirmed.clear()
    this.settle(new QevError(reason === 'attach_timeout' ? 'timeout' : 'closed', reason))
    this.#dropSocket(reason)
  }

  // What the sandbox reports about the connection

  becomeReady(): void {
    this.#isReady = true
    for (const subject of this.#unconfirmed.keys()) this.#repeat(subject)
  }

  expectGoodbye(): void {
    this.#saidGoodbye = true
  }

  /** Returns true when the sandbox will close the socket and accept the next one, so that this is not an error. */
  expectReturn({ code = '', fatal, retryAfterMs = this.#timings.retryFallbackMs }: QevErrorFrame): boolean {
    if (fatal !== false || !TRANSIENT_ATTACH_CODES.has(code)) return false
    const delayMs = Math.max(retryAfterMs, this.#timings.retryMinimumMs)
    if (this.#pending) {
      if (this.#retries >= MAX_ATTACH_RETRIES) return false
      this.#retry = { delayMs, code }
      return true
    }
    if (!this.#isReady) return false
    this.#drainMs = delayMs
    const words = { code, retry_after_ms: delayMs, project_id: this.place.projectId }
    logSession('info', 'drain_reconnect_armed', words)
    return true
  }

  /** Ends the current attach, if there is one. */
  settle(failure?: QevError): void {
    const attach = this.#pending
    if (!attach) return
    this.#pending = undefined
    this.#attachTimeout.cancel()
    const facts = { durationMs: performance.now() - attach.startedAt, proxyStatus: this.#proxyStatus }
    if (!failure) {
      TransportTelemetry.agentAttachSucceeded(facts)
      attach.onSuccess()
      return
    }
    const { reason } = failure
    if (reason !== 'closed')
      TransportTelemetry.agentAttachFailed({ ...facts, reason, errorCode: this.#lastError?.code })
    attach.onFailure(failure)
  }

  #repeat(subject: string): void {
    const waiting = this.#unconfirmed.get(subject)
    if (!waiting) return
    this.#unconfirmed.set(subject, { ...waiting, timesSent: waiting.timesSent + 1 })
    this.send(waiting.frame)
  }

  // Attaching

  #attach(intent: AttachIntent, onSuccess: () => void, onFailure: (error: QevError) => void): void {
    this.#retries = 0
    this.#pending = { intent, startedAt: performance.now(), onSuccess, onFailure }
    this.#attachTimeout.arm(this.#timings.attachTimeoutMs, () => this.#onAttachTimeout())
    void this.#open(intent)
  }

  async #open(intent: AttachIntent): Promise<void> {
    this.#attempt += 1
    const attempt = this.#attempt
    const isLatest = () => attempt === this.#attempt
    const isWanted = () => isLatest() && !this.#isClosed
    this.#isReady = false
    this.#saidGoodbye = false
    this.#drainMs = 0
    this.#lastError = undefined
    this.#events.onState('connecting')
    const { projectId, resumeCursor } = this.place
    const cursor = resumeCursor ? 'yes' : 'no'
    logSession('info', 'connect', { project_id: projectId, intent, cursor })
    try {
      const onProxyStatus = (status: ProxyStatus) => {
        this.#proxyStatus = status
      }
      // Loaded on demand, because the library is needed only here.
      const { openSocket } = await import('./open-socket.ts')
      const request = await prepareUpgrade(this.#access, { projectId, isWanted, onProxyStatus })
      if (!request || !isWanted()) return
      const events = {
        onOpen: () => this.#onOpen(intent),
        onText: this.#events.onText,
        onError: (error: SocketError) => this.#onError(error),
        onClose: (code: number, reason: string) => this.#onClose(code, reason),
      }
      this.#socket = openSocket(request, events, {
        isLatest,
        longestSilenceMs: this.#timings.longestSilenceMs,
      })
    } catch (error) {
      if (isWanted())
        this.settle(error instanceof QevError ? error : new QevError('network', messageOf(error)))
    }
  }

  #onOpen(intent: AttachIntent): void {
    const { projectId, init, ...place } = this.place
    logSession('info', 'ws_open', { project_id: projectId })
    const project = projectId ? { projectId } : { init }
    this.send(encodeAttach({ ...place, ...project, tabId: this.#tabId, intent }))
    this.#events.onState('attached')
  }

  #onAttachTimeout(): void {
    logSession('error', `attach timeout after ${this.#timings.attachTimeoutMs}ms`)
    if (this.#ladder.attempts === 0) {
      this.close('attach_timeout')
      return
    }
    // Only this attempt is over: its socket must not report that the session is closed.
    this.#attempt += 1
    this.#retryTimer.cancel()
    this.#retry = undefined
    this.#dropSocket('attach_timeout')
    this.settle(new QevError('timeout', 'attach_timeout'))
  }

  // Lost connections

  #onError(error: SocketError): void {
    logSession('error', 'ws_error', { code: error.code, err: error.message })
    this.#lastError = error
  }

  #onClose(code: number, reason: string): void {
    logSession('info', 'ws_closed', { code, reason })
    this.#socket = undefined
    this.#isReady = false
    this.#doubt.cancel()
    const retry = this.#retry
    this.#retry = undefined
    if (this.#isClosed) {
      this.#events.onState('closed')
    } else if (this.#pending && retry) {
      this.#retryAttach(this.#pending.intent, retry)
    } else if (this.#pending) {
      const words = `socket_closed code:${code || 'na'}${reason && `:${reason}`}`
      this.settle(new QevError(classifySocketFailure(code, this.#lastError), words))
    } else if (this.#saidGoodbye) {
      this.#events.onLost('server_closed')
      this.#events.onState('closed')
    } else {
      this.#reconnect(this.#drainMs)
    }
  }

  #retryAttach(intent: AttachIntent, { delayMs, code }: Retry): void {
    this.#retries += 1
    const attempt = `${this.#retries}/${MAX_ATTACH_RETRIES}`
    logSession('info', 'attach_retry', { code, attempt, delay_ms: delayMs })
    this.#events.onState('connecting')
    this.#retryTimer.arm(delayMs, () => void this.#open(intent))
  }

  #reconnect(leastDelayMs = 0): void {
    const onSuccess = () => {
      this.#ladder.reset()
      logSession('info', 'reconnect recovered')
      this.#events.onState('ready')
    }
    const onFailure = () => {
      if (!this.#isClosed) this.#reconnect()
    }
    const attempt = () => this.#attach('passive_resume', onSuccess, onFailure)
    const delayMs = this.place.projectId ? this.#ladder.scheduleNext(leastDelayMs, attempt) : undefined
    if (delayMs === undefined) {
      logSession('warn', 'reconnect giving up', { attempts: this.#ladder.attempts })
      this.#events.onLost('reconnect_exhausted')
      this.#events.onState('error')
      return
    }
    this.#events.onState('recovering')
    logSession('info', 'reconnect scheduled', { attempt: this.#ladder.attempts, delay_ms: delayMs })
  }

  #dropSocket(reason: string): void {
    this.#socket?.close(NORMAL_CLOSURE, reason)
    this.#socket = undefined
  }
}
