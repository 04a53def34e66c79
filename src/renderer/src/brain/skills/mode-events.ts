/*
 * Sends the usage events for a change of how a skill runs, made or failed, with a common set of
 * fields read from the row.
 */
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { type RunMode, resolveRunMode, type UnifiedSkillRow } from '../skill-rows.ts'

type FailedStep = 'auto_execute' | 'schedule_delete' | 'schedule_write'

/** Reports that a skill runs in another way. `row` is from before the change. */
export const reportModeChange = (row: UnifiedSkillRow, to: RunMode): void =>
  track('email_brain_skill_mode_changed', { ...changeOf(row, to), had_schedule: row.schedule !== null })

export const reportModeFailure = (row: UnifiedSkillRow, to: RunMode, step: FailedStep): void =>
  track('email_brain_skill_mode_change_failed', { ...changeOf(row, to), step })

/**
 * `from` is worked out from the row, so a row that already holds the new mode would report no
 * difference.
 */
const changeOf = (row: UnifiedSkillRow, to: RunMode) => ({
  source: row.source,
  slug: row.slug,
  from: resolveRunMode(row),
  to,
})
