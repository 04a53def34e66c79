// The limits that tell a stall of the main loop from sleep of the machine and from a hang worth a report.

import { join } from 'node:path'
import { envProvider } from '#main/foundation/env-provider.ts'

export const DRIFT_CHECK_INTERVAL_MS = 1_000
/** A tick that is this late means that the machine slept. */
export const FREEZE_CLASSIFY_MS = 60_000
/** The shortest delays of a short, a medium and a long stall. */
export const STALL_BUCKETS_MS = [500, 2_000, 10_000] as const
export const SYMPTOM_STALL_MS = 2_000
export const SYMPTOM_MAX_PER_HOUR = 5
export const SUMMARY_INTERVAL_MS = 3_600_000
/** How long nothing is reported after sleep or after the screen was unlocked. */
export const RESUME_GRACE_MS = 30_000
export const RECENT_STALL_RING_SIZE = 32
/** A tick that is later than this adds nothing to the active time. */
export const ACTIVE_CREDIT_FUDGE_MS = 500

const ANR_REPORT_DIR = 'diagnostics'
export const ANR_REPORT_PREFIX = 'anr-'
export const ANR_REPORT_KEEP = 10
const MAX_FRAMES_PER_THREAD = 150

/** Returns the index in `STALL_BUCKETS_MS`, or -1 when the delay is no stall. */
export const classifyStall = (driftMs: number): number =>
  STALL_BUCKETS_MS.findLastIndex(least => driftMs >= least)

/** Whether a stall overlaps a window of time. `atMs` is the end of the stall. */
export const stallOverlapsWindow = (
  stall: Readonly<{ atMs: number; durationMs: number }>,
  startMs: number,
  endMs: number,
  slackMs: number,
): boolean => stall.atMs >= startMs - slackMs && stall.atMs - stall.durationMs <= endMs + slackMs

export const capFrames = <Frame>(
  frames: readonly Frame[],
): Readonly<{ frames: readonly Frame[]; cut: number }> => ({
  frames: frames.slice(0, MAX_FRAMES_PER_THREAD),
  cut: Math.max(0, frames.length - MAX_FRAMES_PER_THREAD),
})

export const getDiagnosticsDir = (): string => join(envProvider.userDataPath, ANR_REPORT_DIR)
