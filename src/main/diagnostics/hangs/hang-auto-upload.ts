// Uploads the evidence of a hang by itself, for people who work on this product: rarely, one at a time, and only when
// the main loop has been quiet for a while, so that the upload does not add to the trouble that it reports.

import { setTimeout as delay } from 'node:timers/promises'
import { taggedLog } from '#main/foundation/tagged-log.ts'
import { RateLimiter } from '../rate-limiter.ts'

export type HangContext = 'main' | 'renderer'
export type RequestAnrAutoUpload = (context: HangContext) => void

export type AutoUploadNeeds = Readonly<{
  /** How long ago the main loop last stalled. */
  msSinceLastStall: () => number
  uploadLogs: (
    onProgress: undefined,
    options: Readonly<{ trigger: 'anr_auto' }>,
  ) => Promise<Readonly<{ status: string }>>
  sleep?: (ms: number) => Promise<unknown>
}>

type AutoUploadAttempt = { context: HangContext; phase: 'quiet_wait' | 'uploading' }

type QuietWait = Readonly<{
  msSinceLastStall: () => number
  sleep: (ms: number) => Promise<unknown>
  quietMs?: number
  pollIntervalMs?: number
  maxWaitMs?: number
}>

const QUIET_WINDOW_MS = 10_000
const QUIET_POLL_INTERVAL_MS = 2_000
const QUIET_MAX_WAIT_MS = 120_000
const AUTO_UPLOAD_MAX_PER_WINDOW = 2
const AUTO_UPLOAD_WINDOW_MS = 30 * 60_000

const log = taggedLog('[AnrAutoUpload] anr_auto_upload')

export class AnrAutoUploadGate {
  readonly #limiter: RateLimiter

  constructor(maxPerWindow = AUTO_UPLOAD_MAX_PER_WINDOW, windowMs = AUTO_UPLOAD_WINDOW_MS) {
    this.#limiter = new RateLimiter(maxPerWindow, windowMs)
  }

  decide(isInternalUser: boolean, nowMs: number): 'not_dogfood' | 'rate_limited' | 'ok' {
    if (!isInternalUser) return 'not_dogfood'
    return this.#limiter.tryAcquire(nowMs) ? 'ok' : 'rate_limited'
  }

  refund(): void {
    this.#limiter.refundLast()
  }
}

export const waitForQuietWindow = async ({
  msSinceLastStall,
  sleep,
  quietMs = QUIET_WINDOW_MS,
  pollIntervalMs = QUIET_POLL_INTERVAL_MS,
  maxWaitMs = QUIET_MAX_WAIT_MS,
}: QuietWait): Promise<Readonly<{ outcome: 'quiet' | 'deadline'; waitedMs: number }>> => {
  let waitedMs = 0
  while (msSinceLastStall() < quietMs) {
    if (waitedMs >= maxWaitMs) return { outcome: 'deadline', waitedMs }
    await sleep(pollIntervalMs)
    waitedMs += pollIntervalMs
  }
  return { outcome: 'quiet', waitedMs }
}

export const createAnrAutoUpload = ({
  msSinceLastStall,
  uploadLogs,
  sleep = ms => delay(ms, undefined, { ref: false }),
}: AutoUploadNeeds) => {
  const gate = new AnrAutoUploadGate()
  let isDogfood: (() => Promise<boolean>) | undefined
  let inFlight: AutoUploadAttempt | undefined

  /** Lets a hang of the main process use the upload that already waits for a hang of a page. */
  const joinWaiting = (context: HangContext): boolean => {
    if (context !== 'main' || inFlight?.context !== 'renderer' || inFlight.phase !== 'quiet_wait')
      return false
    inFlight.context = 'main'
    log.info('upgraded from:renderer to:main phase:quiet_wait')
    return true
  }

  const attemptUpload = async (context: HangContext): Promise<void> => {
    if (!isDogfood) return log.info('skipped', { ctx: context, reason: 'not_configured' })
    const verdict = gate.decide(await isDogfood(), Date.now())
    if (verdict === 'rate_limited' && joinWaiting(context)) return
    if (verdict !== 'ok') return log.info('skipped', { ctx: context, reason: verdict })

    const attempt: AutoUploadAttempt = { context, phase: 'quiet_wait' }
    inFlight = attempt
    try {
      const { outcome, waitedMs } = await waitForQuietWindow({ msSinceLastStall, sleep })
      attempt.phase = 'uploading'
      log.info('quiet_wait', { ctx: attempt.context, outcome, waitedMs })
      // Somebody else may have signed in during the wait.
      if (!(await isDogfood())) {
        gate.refund()
        return log.info('skipped', { ctx: attempt.context, reason: 'not_dogfood' })
      }
      log.info('start', { ctx: attempt.context })
      const { status } = await uploadLogs(undefined, { trigger: 'anr_auto' })
      // A failed upload still counts against the limit: without a network every hang would build a new bundle.
      if (status === 'already_in_progress') gate.refund()
      log.info('done', { ctx: attempt.context, status })
    } finally {
      if (inFlight === attempt) inFlight = undefined
    }
  }

  return {
    configureAnrAutoUpload(lookup: Readonly<{ isDogfood: () => Promise<boolean> }>): void {
      isDogfood = lookup.isDogfood
    },
    /** Returns at once, and never fails for the caller. */
    requestAnrAutoUpload(context: HangContext): void {
      if (joinWaiting(context)) return
      attemptUpload(context).catch((error: unknown) => log.warn('failed', { ctx: context, reason: error }))
    },
  }
}
