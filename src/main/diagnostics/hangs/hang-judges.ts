// Decides what counts as a hang of the main process or of a window, and who is to blame: our own code, or a machine
// that let nothing run. The watchdog's thread loads this file too, so it must not import services.

import type { StackFrame } from '#platform/thread-stacks.ts'

export type WorkerBlockVerdict = Readonly<{ detect: boolean; startMs: number }>
export type DriftSummary = Readonly<{ p95Ms: number; maxMs: number }>
export type PingDecision = 'reset_baseline' | 'idle' | 'flag_hang'
export type MainAnrVerdict = 'drop_grace' | 'not_scheduled' | 'report'
export type FocusTier = 'hidden' | 'visible_unfocused' | 'focused'
export type LongFrameNoise = 'startup_grace' | 'env_blocking' | 'env_multi_ctx' | 'none'

/** How long the main thread must be silent to count as hanging. Shorter frames of a page are ignored. */
export const ANR_THRESHOLD_MS = 2_000
/** How far apart a stall of the main process and a long frame of a page may be and still have the same cause. */
export const MULTI_CTX_OVERLAP_SLACK_MS = 2_000
const PING_TIMEOUT_MS = 5_000
const NOT_SCHEDULED_CPU_DUTY_MAX_PCT = 5
const RENDERER_STARTUP_GRACE_MS = 30_000
const ENV_BLOCKING_MAX_RATIO = 0.5
const ENV_BLOCKING_MAX_MS = 1_000
const FRAMES_IN_LOG_LINE = 12

/**
 * The watchers' own timers, and the functions that they call. A stack that was taken at an idle moment shows one of
 * them, and blames nobody. None of them may read or write a file, because that can hang.
 */
export const OBSERVER_FRAME_FUNCTIONS: ReadonlySet<string> = new Set([
  'perfRendererPingTick',
  'perfDriftTick',
  'perfSummaryTick',
  '_onClockTick',
  '_emitSummary',
  'read',
  'activeRead',
  'activeNowMs',
  'now',
  'tick',
  'perfAnrPollTick',
  'perfSpanFlushTick',
  'flushSpanSummary',
  'notePressureCpuSample',
  'assessPressure',
  'pressureClassification',
  'classifyStall',
  'judgePingTick',
  'tryAcquire',
  'notePressureRusageSample',
  '_prune',
])

/** Summarises how late the watchdog's own ticks came. -1 when there are none. */
export const summarizeDriftWindow = (samples: readonly number[]): DriftSummary => {
  const ascending = samples.toSorted((a, b) => a - b)
  return {
    p95Ms: ascending[Math.max(0, Math.ceil(ascending.length * 0.95) - 1)] ?? -1,
    maxMs: ascending.at(-1) ?? -1,
  }
}

/** Counts only the part of a silence that the watchdog has itself observed. */
export const judgeWorkerBlock = ({
  nowMs,
  sinceSeenMs,
  observedHealthySinceMs,
}: Readonly<{
  nowMs: number
  sinceSeenMs: number
  observedHealthySinceMs: number
}>): WorkerBlockVerdict => {
  const startMs = Math.max(nowMs - sinceSeenMs, observedHealthySinceMs)
  const isHang = sinceSeenMs >= ANR_THRESHOLD_MS && nowMs - startMs >= ANR_THRESHOLD_MS
  return isHang ? { detect: true, startMs } : { detect: false, startMs: 0 }
}

export const judgePingTick = (
  tick: Readonly<{
    nowActiveMs: number
    lastPongActiveMs: number
    everPonged: boolean
    suspendedOrGrace: boolean
    screenLockedOrHidden: boolean
    /** The measured time may contain sleep that nobody has noticed yet. */
    readStale: boolean
    hangActive: boolean
  }>,
): PingDecision => {
  if (tick.suspendedOrGrace || tick.screenLockedOrHidden) return 'reset_baseline'
  if (!tick.everPonged || tick.hangActive || tick.readStale) return 'idle'
  return tick.nowActiveMs - tick.lastPongActiveMs < PING_TIMEOUT_MS ? 'idle' : 'flag_hang'
}

export const judgeMainAnr = ({
  suspendedOrGrace,
  cpuDutyPct,
  frames,
}: Readonly<{
  suspendedOrGrace: boolean
  /** -1 when it was not measured. */
  cpuDutyPct: number
  frames: readonly StackFrame[]
}>): MainAnrVerdict => {
  if (suspendedOrGrace) return 'drop_grace'
  const hardlyRan = cpuDutyPct >= 0 && cpuDutyPct < NOT_SCHEDULED_CPU_DUTY_MAX_PCT
  return hardlyRan && !hasProductFrame(frames) ? 'not_scheduled' : 'report'
}

type Visibility = Readonly<{ screenLocked: boolean; winShown: boolean; pageVisible: boolean }>

export const isUserVisible = ({ screenLocked, winShown, pageVisible }: Visibility): boolean =>
  !screenLocked && winShown && pageVisible

/** Believes a page that calls itself hidden only if its window was not shown since. */
export const resolvePageVisible = ({
  reported,
  reportedAtMs,
  shownAtMs,
}: Readonly<{ reported: boolean | undefined; reportedAtMs: number; shownAtMs: number }>): boolean =>
  reported !== false || reportedAtMs < shownAtMs

export const classifyFocusTier = ({
  winFocused,
  ...visibility
}: Visibility & Readonly<{ winFocused?: boolean }>): FocusTier => {
  if (!isUserVisible(visibility)) return 'hidden'
  return winFocused === false ? 'visible_unfocused' : 'focused'
}

/** Tells whether a long frame says more about the machine than about the page. Negative values were not measured. */
export const classifyLongFrameNoise = ({
  durationMs,
  blockingMs,
  frameEndSinceOriginMs,
  mainStallOverlaps,
}: Readonly<{
  durationMs: number
  blockingMs: number
  frameEndSinceOriginMs: number
  mainStallOverlaps: boolean
}>): LongFrameNoise => {
  if (frameEndSinceOriginMs >= 0 && frameEndSinceOriginMs < RENDERER_STARTUP_GRACE_MS) return 'startup_grace'
  const mostlyWaited = blockingMs < durationMs * ENV_BLOCKING_MAX_RATIO && blockingMs < ENV_BLOCKING_MAX_MS
  if (blockingMs >= 0 && mostlyWaited) return 'env_blocking'
  return mainStallOverlaps ? 'env_multi_ctx' : 'none'
}

/** Whether the code is ours or a library's, and not the runtime's own. */
export const isAppFrame = ({ filename }: StackFrame): boolean => !!filename && !filename.startsWith('node:')

/** The function's name without its class and its alias: `read` for `PerfWatch.read [as readNow]`. */
export const frameFunctionName = (frame: StackFrame): string =>
  String(frame.function ?? '')
    .replace(/\s*\[as [^\]]*\]\s*$/, '')
    .trim()
    .split('.')
    .at(-1) ?? ''

export const hasProductFrame = (frames: readonly StackFrame[]): boolean =>
  frames.some(frame => isAppFrame(frame) && !OBSERVER_FRAME_FUNCTIONS.has(frameFunctionName(frame)))

/** Writes the innermost frames on one line. */
export const formatAnrStack = (frames: readonly StackFrame[], count = FRAMES_IN_LOG_LINE): string =>
  frames
    .slice(0, count)
    .map(frame => `${toFrameWord(frame)}@${frame.filename?.split('/').at(-1) ?? '?'}:${frame.lineno}`)
    .join('|') || 'unavailable'

/** Writes a function's name as one word, for lines and lists that are separated by spaces and bars. */
export const toFrameWord = ({ function: name }: StackFrame): string =>
  name.replace(/[\s|]+/g, '_') || 'anonymous'
