// Saves every open draft before the application ends: first the windows store what is being typed, and then the writes
// of the main process are awaited. Both share one time limit.

import { randomUUID } from 'node:crypto'
import type { QuitLoss } from '#shared/bridge/page-messages.ts'
import type { Log } from '#shared/types/log.ts'

export const QUIT_DRAFT_FLUSH_BUDGET_MS = 3_000
/** The main process gets at least this long, however much time the windows have used. */
const MIN_DRAIN_MS = 500

/** The reason for a flush after which the user may still decide to stay: they are asked if mail would be lost. */
export const QUESTION_FOLLOWS = 'question_follows'

const QUIT_DRAFT_FLUSH_REQUEST = 'appQuitDraftFlushRequest'

type FlushTarget = Readonly<{ id: number; send: (channel: string, payload: unknown) => void }>

export type FlushCollaborators = Readonly<{
  getTargets: () => readonly FlushTarget[]
  drainMain: (timeoutMs: number) => Promise<Readonly<{ pending: number; timedOut: boolean }>>
  log: Pick<Log, 'info' | 'warn'>
  now?: () => number
}>

export type FlushResult = Readonly<{
  windows: number
  acked: number
  rendererTimedOut: boolean
  /** What a window could not store, as when the disk is full. */
  loss: QuitLoss | null
  mainPending: number
  mainTimedOut: boolean
}>

type Question = Readonly<{ waitingFor: Set<number>; losses: Set<QuitLoss>; complete: () => void }>

class QuitDraftFlushCoordinator {
  readonly #questions = new Map<string, Question>()
  #running: Promise<FlushResult> | undefined

  /** Never fails. A second call while one runs gets the same result, and the windows are asked only once. */
  flush(
    collaborators: FlushCollaborators,
    reason: string,
    budgetMs = QUIT_DRAFT_FLUSH_BUDGET_MS,
  ): Promise<FlushResult> {
    this.#running ??= this.#run(collaborators, reason, budgetMs).finally(() => {
      this.#running = undefined
    })
    return this.#running
  }

  /** Called when a window has saved its drafts. Late and unknown answers are ignored. */
  ack(windowId: number, requestId: unknown, loss: QuitLoss | null = null): void {
    const question = typeof requestId === 'string' ? this.#questions.get(requestId) : undefined
    if (!question?.waitingFor.delete(windowId)) return
    if (loss) question.losses.add(loss)
    if (question.waitingFor.size === 0) question.complete()
  }

  async #run(collaborators: FlushCollaborators, reason: string, budgetMs: number): Promise<FlushResult> {
    const { log, now = Date.now } = collaborators
    const startedAt = now()
    const isCertain = reason !== QUESTION_FOLLOWS
    const windows = await this.#askWindows(collaborators, isCertain, budgetMs)
    const main = await drain(collaborators, Math.max(MIN_DRAIN_MS, budgetMs - (now() - startedAt)))
    const result = { ...windows, mainPending: main.pending, mainTimedOut: main.timedOut }
    log[result.rendererTimedOut || result.mainTimedOut ? 'warn' : 'info'](
      '[QuitDraftFlush] Draft flush done',
      {
        reason,
        windows: result.windows,
        acked: result.acked,
        rendererTimedOut: result.rendererTimedOut,
        mainPending: result.mainPending,
        mainTimedOut: result.mainTimedOut,
        durationMs: now() - startedAt,
      },
    )
    return result
  }

  async #askWindows({ getTargets }: FlushCollaborators, isCertain: boolean, timeoutMs: number) {
    const requestId = randomUUID()
    const waitingFor = new Set<number>()
    const losses = new Set<QuitLoss>()
    const { promise: answered, resolve: complete } = Promise.withResolvers<void>()
    this.#questions.set(requestId, { waitingFor, losses, complete })
    const targets = tryOnWindow(getTargets) ?? []
    for (const { id, send } of targets) {
      const wasSent = tryOnWindow(() => {
        send(QUIT_DRAFT_FLUSH_REQUEST, { requestId, isCertain })
        return true
      })
      if (wasSent) waitingFor.add(id)
    }
    if (waitingFor.size > 0) {
      const timer = setTimeout(complete, timeoutMs)
      await answered
      clearTimeout(timer)
    }
    this.#questions.delete(requestId)
    return {
      windows: targets.length,
      acked: targets.length - waitingFor.size,
      rendererTimedOut: waitingFor.size > 0,
      loss: losses.has('draft') ? 'draft' : ([...losses][0] ?? null),
    }
  }
}

/** Ignores the error of a window that is gone, because it has nothing to save any more. */
const tryOnWindow = <Result>(action: () => Result): Result | undefined => {
  try {
    return action()
  } catch {
    return undefined
  }
}

const drain = async ({ drainMain, log }: FlushCollaborators, timeoutMs: number) => {
  try {
    return await drainMain(timeoutMs)
  } catch (error) {
    log.warn('[QuitDraftFlush] Main drain failed', { reason: error })
    return { pending: 0, timedOut: false }
  }
}

export const quitDraftFlush = new QuitDraftFlushCoordinator()
