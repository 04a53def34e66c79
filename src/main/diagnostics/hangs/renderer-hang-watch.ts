// Notices when the UI of a window no longer answers. The page's bridge script answers every ping; time in which this
// process itself stood still does not count as silence.

import { setTimeout as delay } from 'node:timers/promises'
import type { PlatformWindow } from '#platform/window-types.ts'
import { hourlyBudget } from '../rate-limiter.ts'
import { isUserVisible, judgePingTick } from './hang-judges.ts'
import type { PageHangEvidence, VisibilitySnapshot } from './page-hang-evidence.ts'

export type RendererHangWatch = Readonly<{
  handlePong(from: PlatformWindow): void
  /** Called when the page is gone or loads again. */
  forgetPage(): void
}>

/**
 * `readVisibility` is called anew for each decision, since the user may hide the window or lock
 * the screen at any time.
 */
export type RendererWatchNeeds = Readonly<{
  evidence: PageHangEvidence
  readVisibility: (window: PlatformWindow) => VisibilitySnapshot
}>

const PING_INTERVAL_MS = 1_000
/** A window can read its stack only after its page has hung for ten seconds. */
const STACK_CAPTURE_TIMEOUT_MS = 10_000
const MAX_STACK_HEAD_CHARS = 200

/** Watches a window until it closes. */
export const installRendererAnrWatch = (
  window: PlatformWindow,
  { evidence, readVisibility }: RendererWatchNeeds,
): RendererHangWatch => {
  const { perfWatch, log } = evidence
  // Limits the report files of silent pages. The symptom and the upload request still go out when
  // the budget is spent.
  const pingReportLimiter = hourlyBudget()
  let pingSequence = 0
  let isAlive = true
  let hasPonged = false
  // The last answer on two clocks: `atMs` by the system's time, `activeMs` without the time in
  // which this process stood still. It also moves when silence must not count, so it is not proof
  // of an answer; `hasPonged` is.
  let lastPong = { atMs: 0, activeMs: 0 }
  // Set while a silence is being reported or still lasts. It keeps both ways of detection from
  // reporting the same hang again.
  let hangStartMs: number | undefined
  let unresponsiveSinceMs: number | undefined

  const noteAnswer = (activeMs = perfWatch.activeRead().activeMs): void => {
    lastPong = { atMs: Date.now(), activeMs }
  }

  const perfRendererPingTick = (): void => {
    if (!isAlive || window.isClosed()) return
    pingSequence += 1
    // The tick does not wait for the answer to this ping. It judges by the answers that
    // `handlePong` has noted so far.
    window.push('perfPing', pingSequence)
    const now = Date.now()
    const { activeMs, stale } = perfWatch.activeRead()
    const decision = judgePingTick({
      nowActiveMs: activeMs,
      lastPongActiveMs: lastPong.activeMs,
      everPonged: hasPonged,
      suspendedOrGrace: perfWatch.isSuspendedOrInResumeGrace(now),
      screenLockedOrHidden: !isUserVisible(readVisibility(window)),
      readStale: stale,
      hangActive: hangStartMs !== undefined,
    })
    // Silence counts from this tick on, but the page is not marked as having answered.
    if (decision === 'reset_baseline') noteAnswer(activeMs)
    // If the last answer was at 10,000 ms with 9,000 active, and it is now 40,000 with 14,500
    // active, the page was silent for 30,000 ms, of which 5,500 count.
    if (decision === 'flag_hang') void reportSilence(now - lastPong.atMs, activeMs - lastPong.activeMs)
  }

  const reportSilence = async (waitedMs: number, waitedActiveMs: number): Promise<void> => {
    // Must be set before the first `await`, or the next tick would flag the same hang again. The
    // hang starts at the last answer, not at its detection.
    hangStartMs = lastPong.atMs
    log.warn('anr_detect ctx:renderer state:ping_timeout', { waitedMs, waitedActiveMs })
    // Read before the stack, which can take ten seconds; by then the window may look different.
    const facts = evidence.readFacts(readVisibility(window))
    const stack = await _captureStack(window)
    // Asked again because a sleep may come to light while the stack is read. The new baseline
    // keeps the next tick from flagging the same silence.
    if (evidence.isMachineWaking()) {
      hangStartMs = undefined
      noteAnswer()
      return log.info('anr ctx:renderer dropped reason:freeze_or_resume_grace', { waitedMs })
    }
    logStack('detect:ping duration_ms:-1', stack)
    if (pingReportLimiter.tryAcquire(Date.now()))
      await evidence.writeReport({ ...ongoingHang(stack), waitedMs, waitedActiveMs, ...facts })
    evidence.trackSymptom({
      kind: 'anr',
      detect: 'ping',
      duration_ms: -1,
      waited_ms: waitedMs,
      waited_active_ms: waitedActiveMs,
      since_resume_s: facts.power.sinceResumeS,
      top_frames: headOf(stack),
    })
    // Comes after the awaited write, so that the report is complete when the upload is requested.
    evidence.requestUpload()
  }

  /** Reports a page that the runtime itself calls unresponsive. The runtime uses another test, and waits longer. */
  const reportUnresponsive = async (): Promise<void> => {
    const state = 'anr_detect ctx:renderer state:unresponsive'
    if (hangStartMs !== undefined) return log.warn(`${state} dup:true`)
    if (evidence.isMachineWaking() || !isUserVisible(readVisibility(window)))
      return log.info(`${state} dropped reason:not_user_visible`)
    const sinceMs = Date.now()
    // Lets the `responsive` handler log how long the page was stuck.
    unresponsiveSinceMs = sinceMs
    const facts = evidence.readFacts(readVisibility(window))
    log.warn(state)
    const stack = await _captureStack(window)
    if (evidence.isMachineWaking())
      return log.info('anr ctx:renderer detect:unresponsive dropped reason:freeze_or_resume_grace')
    logStack(`duration_ms:-1 elapsed_ms:${Date.now() - sinceMs}`, stack)
    await evidence.writeReport({ ...ongoingHang(stack), ...facts })
    evidence.trackSymptom({
      kind: 'anr',
      duration_ms: -1,
      since_resume_s: facts.power.sinceResumeS,
      top_frames: headOf(stack),
    })
    evidence.requestUpload()
  }

  const logStack = (words: string, stack: string | undefined): void => {
    // The head becomes a single word, as in `at_sortMail`; the whole stack follows in an entry of
    // its own.
    log.warn(`anr ctx:renderer ${words}`, { stackHead: headOf(stack).replace(/\s+/g, '_') })
    if (stack) log.warn('anr renderer', { stack: `\n${stack}` })
  }

  // `lastPong` may stay as it is: until the next page has answered once, its silence is no hang,
  // and that answer renews the value.
  const forgetPage = (): void => {
    hasPonged = false
    hangStartMs = undefined
  }

  // `unref` keeps this timer from holding the process open.
  const timer = setInterval(perfRendererPingTick, PING_INTERVAL_MS).unref()
  window.on('closed', () => clearInterval(timer))
  window.on('crashed', () => {
    forgetPage()
    isAlive = false
  })
  // Pings resume after a crash. A plain reload also passes here, so a slow start is not taken for
  // silence.
  window.on('loaded', () => {
    forgetPage()
    isAlive = true
  })
  window.on('unresponsive', () => void reportUnresponsive())
  window.on('responsive', () => {
    if (unresponsiveSinceMs === undefined) return
    log.info('anr_recovered ctx:renderer', { durationMs: Date.now() - unresponsiveSinceMs })
    unresponsiveSinceMs = undefined
  })

  return {
    handlePong(from) {
      if (from !== window) return
      if (hangStartMs !== undefined)
        log.info('anr_recovered ctx:renderer detect:ping', { durationMs: Date.now() - hangStartMs })
      hangStartMs = undefined
      hasPonged = true
      noteAnswer()
    },
    forgetPage,
  }
}

/** Reads the stack of a page. A page that does not answer even this must not hold up its report. */
const _captureStack = async (window: PlatformWindow): Promise<string | undefined> => {
  // A failed read becomes `undefined`, so that the report still goes out, without a stack.
  const stack = window.readCallStack().catch(() => undefined)
  return (
    (await Promise.race([stack, delay(STACK_CAPTURE_TIMEOUT_MS, undefined, { ref: false })])) || undefined
  )
}

/**
 * The duration is -1 because the hang has not ended yet. Without a stack, the key `stackText` is
 * left out altogether.
 */
const ongoingHang = (stack: string | undefined) => ({
  durationMs: -1,
  ongoing: true,
  ...(stack && { stackText: stack }),
})

const headOf = (stack: string | undefined): string => {
  // A stack may begin with an empty line, so the first line with any text is taken.
  const head = stack?.split('\n').find(line => line.trim())
  return head?.trim().slice(0, MAX_STACK_HEAD_CHARS) || 'unavailable'
}
