// Describes the start of the agent's sandbox for the user.

import { getNumberFormat } from '#renderer/core/i18n/i18n.ts'
import type { QevBootPhase, QevBootRecord } from '../session/types.ts'

/** How long the card stays after the start. */
export const STALE_TTL_MS = 60_000

/**
 * A phase that is missing here still gets a label, made from its id by phaseLabel.
 */
const PHASE_LABELS: ReadonlyMap<string, string> = new Map([
  ['connect_storage', 'agent.card.phaseConnectStorage'],
  ['create_sandbox', 'agent.card.phaseCreateSandbox'],
  ['load_skills', 'agent.card.phaseLoadSkills'],
  ['start_opencode', 'agent.card.phaseStartAgent'],
  ['connect_model', 'agent.card.phaseConnectModel'],
])

type Translate = (key: string, values?: Record<string, unknown>) => string

/**
 * A start without an end, or with an end of 0, counts as still running and does not expire. After
 * the end, an age of exactly STALE_TTL_MS already hides the card.
 */
export const isBootShown = (boot: QevBootRecord, now: number): boolean =>
  boot.phases.length > 0 && (!boot.completed_at_ms || now - boot.completed_at_ms < STALE_TTL_MS)

/** False before the first phase, when there is nothing to show. */
export const isColdBootRunning = ({ mode, phases, completed_at_ms }: QevBootRecord): boolean =>
  mode === 'cold' && phases.length > 0 && !completed_at_ms

export const hasBootFailed = (boot: QevBootRecord): boolean =>
  boot.phases.some(({ status }) => status === 'error')

/**
 * Lists the statuses that count, so waiting and unknown ones are treated as not begun.
 */
export const hasPhaseBegun = ({ status }: QevBootPhase): boolean =>
  status === 'running' || status === 'done' || status === 'error'

export const phaseLabel = (id: string, t: Translate): string => {
  const key = PHASE_LABELS.get(id)
  // For example, "warm_cache" becomes "warm cache", without a translation.
  return key ? t(key) : id.replaceAll('_', ' ')
}

/** Returns for example "450ms" or "2.3s", and an empty text while the duration is unknown. */
export const phaseDuration = ({ started_at_ms, ended_at_ms }: QevBootPhase, locale: string): string => {
  const ms = started_at_ms && ended_at_ms ? ended_at_ms - started_at_ms : 0
  // Also rejects a negative duration, which arises when the end lies before the start.
  if (!(ms > 0 && Number.isFinite(ms))) return ''
  return ms < 1000 ? `${getNumberFormat(locale).format(Math.round(ms))}ms` : `${formatSeconds(ms, locale)}s`
}

export const bootSummary = (boot: QevBootRecord, locale: string, t: Translate): string => {
  // Takes the first phase in list order that has a start time, which is the earliest one only if
  // the phases arrive in order.
  const startedAt = boot.phases.find(phase => phase.started_at_ms)?.started_at_ms
  // Without a start or an end the total is 0, and an end before the start cannot make it negative.
  const totalMs = startedAt && boot.completed_at_ms ? Math.max(0, boot.completed_at_ms - startedAt) : 0
  return t(summaryKey(boot), { secs: formatSeconds(totalMs, locale) })
}

const summaryKey = (boot: QevBootRecord): string => {
  // Must come first, because a failed start can also have completed_at_ms and would otherwise read
  // as ready.
  if (hasBootFailed(boot)) return 'agent.card.setupFailed'
  if (boot.mode !== 'warm') return 'agent.card.sandboxReadyIn'
  return boot.completed_at_ms ? 'agent.card.readyIn' : 'agent.card.reconnecting'
}

/**
 * Always one decimal, so 999,000 ms becomes "999.0" and 2345 ms becomes "2.3" in English.
 */
const formatSeconds = (ms: number, locale: string): string =>
  getNumberFormat(locale, { minimumFractionDigits: 1, maximumFractionDigits: 1 }).format(ms / 1000)
