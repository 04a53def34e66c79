// Starts a sandbox and creates its project while the user still writes the first prompt of a conversation. The new
// conversation uses it, or creates a project in the usual way: a failure here never affects the user.

import { type Clock, SingleTimer, systemClock } from '#main/foundation/clock.ts'
import { VURaziClient } from '#main/foundation/http/client.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { resolveUserTimeZone } from '#main/foundation/time-zone.ts'
import type { BackendAccess } from '#main/session/backend-request.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { Log } from '#shared/types/log.ts'
import type { AgentSessionEvents } from '../agent-session.ts'
import type { QevFrame } from './frame.ts'
import { type AttachTarget, QevSession } from './session.ts'
import type { SandboxAccess } from './upgrade-request.ts'

type HiddenSession = Readonly<{
  connectAndAttach(target: AttachTarget): Promise<void>
  close(reason: string): void
}>

export type PrewarmOptions = Readonly<{
  auth: BackendAccess['auth']
  environment: BackendAccess['environment'] & SandboxAccess['environment']
  readClientId: () => string
  createSession?: (events: AgentSessionEvents) => HiddenSession
  deleteProject?: (projectId: string) => void
  clock?: Clock
}>

/** A project that exists already, with a sandbox that is ready or soon will be. */
export type PrewarmLease = Readonly<{
  projectId: string
  /** To be called when the caller's own session has attached or failed. */
  commit(): void
}>

type Slot = {
  readonly generation: number
  readonly projectType: string
  readonly session: HiddenSession
  readonly bootStartedAt: number
  /** The id of the session with which the sandbox was started. */
  readonly identity: string
  readonly lifetime: SingleTimer
  expiresAt: number
  /** Resolves when the project exists, and when the slot ends without one. */
  readonly decided: PromiseWithResolvers<void>
  phase: 'booting' | 'ready' | 'consumed' | 'aborted' | 'expired' | 'failed'
  projectId: string | undefined
  /** True when another conversation uses the project. */
  isShared: boolean
  isDeleted: boolean
  /** True when the conversation has created its own project. The slot ends as soon as its project exists. */
  isAbandoned: boolean
  refreshes: number
}

const PREWARM_PROJECT_TYPE = 'vedovud_agent'
const PREWARM_TTL_MS = 120_000
const PREWARM_MAX_AGE_MS = 600_000
const PREWARM_CLAIM_MINT_WAIT_MS = 3000
const PREWARM_BREAKER_LIMIT = 3
const PREWARM_FAILURE_COOLDOWN_MS = 60_000
const PERMANENT_DISABLE_CODES = ['prewarm_disabled']

const log = getLogger('main')

export class QevPrewarmService {
  readonly #options: PrewarmOptions
  readonly #clock: Clock
  #generation = 0
  #slot: Slot | undefined
  #failures = 0
  #pausedUntil = 0
  #isDisabled = false

  constructor(options: PrewarmOptions) {
    this.#options = options
    this.#clock = options.clock ?? systemClock
  }

  /** Starts a sandbox, or extends the life of the existing one. Cheap enough for every key press. */
  arm(projectType = PREWARM_PROJECT_TYPE): void {
    const identity = this.#options.auth.getSessionId()
    if (this.#isDisabled || this.#failures >= PREWARM_BREAKER_LIMIT) return
    if (this.#clock.now() < this.#pausedUntil || !identity) return
    const slot = this.#liveSlot()
    if (slot?.projectType === projectType) {
      slot.isAbandoned = false
      this.#extendLife(slot)
      return
    }
    if (slot) this.#end(slot, 'aborted')
    this.#boot(projectType, identity)
  }

  /** Returns undefined when there is no project to use, so that the caller creates one. */
  async claim(projectType = PREWARM_PROJECT_TYPE, signal?: AbortSignal): Promise<PrewarmLease | undefined> {
    const slot = signal?.aborted ? undefined : this.#liveSlot()
    if (!slot) return undefined
    if (slot.projectType !== projectType || slot.projectId) return this.#claimNow(slot, projectType)

    const startedAt = this.#clock.now()
    note(slot, 'claim_wait')
    await this.#waitForProject(slot, signal)
    if (signal?.aborted) {
      note(slot, 'claim_wait_cancelled')
      return undefined
    }
    const lease = this.#claimNow(slot, projectType)
    if (lease) note(slot, 'claim_wait_hit', { waited_ms: this.#clock.now() - startedAt })
    return lease
  }

  abort(): void {
    const slot = this.#liveSlot()
    if (slot) this.#end(slot, 'aborted')
  }

  /**
   * Returns the slot unless the user has changed or its time is over. The time is checked here too, because timers do
   * not run while the computer sleeps.
   */
  #liveSlot(): Slot | undefined {
    const slot = this.#slot
    if (!slot || !isLive(slot)) return undefined
    if (slot.identity !== this.#options.auth.getSessionId())
      this.#end(slot, 'aborted', { reason: 'identity_stale' })
    else if (this.#clock.now() >= slot.expiresAt) this.#end(slot, 'expired')
    else return slot
    return undefined
  }

  #boot(projectType: string, identity: string): void {
    this.#generation += 1
    const onFrame = (frame: QevFrame) => this.#onFrame(slot, frame)
    const slot: Slot = {
      generation: this.#generation,
      projectType,
      session: this.#createSession({ onFrame }),
      bootStartedAt: this.#clock.now(),
      identity,
      lifetime: new SingleTimer(this.#clock),
      expiresAt: Number.POSITIVE_INFINITY,
      decided: Promise.withResolvers(),
      phase: 'booting',
      projectId: undefined,
      isShared: false,
      isDeleted: false,
      isAbandoned: false,
      refreshes: 0,
    }
    this.#slot = slot
    this.#limitLife(slot, PREWARM_TTL_MS)
    note(slot, 'armed', { type: projectType })
    const session_state = { user_timezone: resolveUserTimeZone() }
    slot.session
      .connectAndAttach({
        init: { project_type: projectType, name: projectType, session_state },
        intent: 'user_action',
        prewarm: true,
      })
      .then(
        () => this.#onReady(slot),
        (error: unknown) => this.#onFailure(slot, error),
      )
  }

  #createSession(events: AgentSessionEvents): HiddenSession {
    const { auth, environment, readClientId, createSession } = this.#options
    return (
      createSession?.(events) ?? new QevSession({ auth, environment, clientId: readClientId(), ...events })
    )
  }

  #onReady(slot: Slot): void {
    if (!isLive(slot)) return
    slot.phase = 'ready'
    this.#failures = 0
    note(slot, 'ready', { ms: this.#ageOf(slot) })
  }

  #onFailure(slot: Slot, error: unknown): void {
    if (!isLive(slot)) return
    const message = messageOf(error)
    this.#settle(slot, 'failed')
    this.#failures += 1
    this.#pausedUntil = this.#clock.now() + PREWARM_FAILURE_COOLDOWN_MS
    if (PERMANENT_DISABLE_CODES.some(code => message.includes(code))) this.#isDisabled = true
    const words = { err: message, failures: this.#failures, disabled: this.#isDisabled }
    note(slot, 'failed', words, 'warn')
  }

  #onFrame(slot: Slot, frame: QevFrame): void {
    if (frame.type === 'qev.ack' && frame.accepted) slot.isShared = true
    if (frame.type === 'sys.project_minted' && frame.projectId && !slot.projectId)
      this.#onProject(slot, frame.projectId)
  }

  /** Called when the sandbox has named its project, which can be after the slot has ended. */
  #onProject(slot: Slot, projectId: string): void {
    slot.projectId = projectId
    if (isLive(slot)) {
      note(slot, 'minted')
      if (slot.isAbandoned) this.#end(slot, 'aborted', { reason: 'consumed_cold_fallback' })
      slot.decided.resolve()
    } else if (this.#deleteUnused(slot)) {
      note(slot, 'orphan_deleted')
    }
  }

  async #waitForProject(slot: Slot, signal: AbortSignal | undefined): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    const cancelTimer = this.#clock.startTimer(PREWARM_CLAIM_MINT_WAIT_MS, resolve)
    const stop = () => resolve()
    signal?.addEventListener('abort', stop, { once: true })
    await Promise.race([promise, slot.decided.promise])
    cancelTimer()
    signal?.removeEventListener('abort', stop)
  }

  #claimNow(claimed: Slot, projectType: string): PrewarmLease | undefined {
    const slot = this.#liveSlot()
    if (slot !== claimed) return undefined
    if (slot.projectType !== projectType) {
      this.#end(slot, 'aborted')
      return undefined
    }
    const { projectId, session } = slot
    if (!projectId) {
      slot.isAbandoned = true
      note(slot, 'miss_unminted')
      return undefined
    }
    const ready = slot.phase === 'ready'
    slot.lifetime.cancel()
    slot.phase = 'consumed'
    note(slot, 'consumed', { ready, ttl_refreshes: slot.refreshes, ms_since_armed: this.#ageOf(slot) })
    // The session stays open until the caller has its own, so that the sandbox always has a connection.
    let isCommitted = false
    const commit = () => {
      if (isCommitted) return
      isCommitted = true
      session.close('prewarm_commit')
      note(slot, 'committed')
    }
    return { projectId, commit }
  }

  #extendLife(slot: Slot): void {
    if (slot.isShared) return
    slot.refreshes += 1
    this.#limitLife(slot, Math.min(PREWARM_MAX_AGE_MS - this.#ageOf(slot), PREWARM_TTL_MS))
  }

  #limitLife(slot: Slot, ms: number): void {
    slot.expiresAt = this.#clock.now() + ms
    slot.lifetime.arm(ms, () => this.#end(slot, 'expired'))
  }

  #end(slot: Slot, phase: 'aborted' | 'expired', words: Words = {}): void {
    this.#settle(slot, phase)
    note(slot, phase, words)
  }

  #settle(slot: Slot, phase: 'aborted' | 'expired' | 'failed'): void {
    slot.lifetime.cancel()
    slot.phase = phase
    this.#deleteUnused(slot)
    slot.session.close(`prewarm_${phase}`)
    slot.decided.resolve()
  }

  /** Deletes the project once, unless it is in use or belongs to an earlier user. */
  #deleteUnused(slot: Slot): boolean {
    const { projectId, phase, identity } = slot
    if (!projectId || phase === 'consumed' || slot.isShared || slot.isDeleted) return false
    if (identity !== this.#options.auth.getSessionId()) return false
    slot.isDeleted = true
    const { deleteProject = (id: string) => void requestDeletion(this.#options, id) } = this.#options
    deleteProject(projectId)
    return true
  }

  #ageOf({ bootStartedAt }: Slot): number {
    return this.#clock.now() - bootStartedAt
  }
}

type Words = Readonly<Record<string, string | number | boolean>>

const isLive = ({ phase }: Slot): boolean => phase === 'booting' || phase === 'ready'

const note = ({ generation }: Slot, event: string, words: Words = {}, level: keyof Log = 'info'): void => {
  const pairs = Object.entries({ generation, ...words }).map(([name, value]) => ` ${name}:${value}`)
  log[level](`[AgentPrewarm] ${event}${pairs.join('')}`)
}

/** Ignores failures. Sends the session as a plain header, because a refusal with `withAuth` would sign the user out. */
const requestDeletion = async ({ auth, environment }: BackendAccess, projectId: string): Promise<void> => {
  const client = new VURaziClient({ headers: { Cookie: `session_id=${auth.getSessionId()}` } }, auth)
  await client.get(environment.getURL('/api/project/delete'), { project_id: projectId }).catch(() => {})
}
