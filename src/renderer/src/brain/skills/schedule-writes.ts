// Stores when a skill runs by itself: at fixed times, or for certain mail. Each change is one write of the manager.

import { track } from '#renderer/core/telemetry/use-tracking.ts'
import type { SkillScheduleChange } from '#shared/types/agent-home.ts'
import { useEmailBrainStore } from '../brain-store.ts'
import type { UnifiedSkillRow } from '../skill-rows.ts'
import { askAgent } from './agent-calls.ts'
import type { SkillsManager } from './manager-context.ts'
import { reportModeChange, reportModeFailure } from './mode-events.ts'

const KEYS = 'emailbrain.skills'

export const useScheduleWrites = (manager: SkillsManager) => {
  const brain = useEmailBrainStore()

  return {
    /**
     * Saves a schedule. The server then no longer runs the skill when mail arrives. The editor stays open if something
     * was changed meanwhile.
     */
    saveSchedule: (
      row: UnifiedSkillRow,
      times: Omit<SkillScheduleChange, 'slug'>,
      isChangedAgain = () => false,
    ) =>
      manager.write(row.rowKey, async write => {
        const change = { slug: row.slug, ...times }
        try {
          const schedule =
            row.source === 'email'
              ? await brain.setSkillSchedule(change)
              : await askAgent(agent => agent.skillSetSchedule(change))
          if (!schedule) throw new Error('The server has answered no schedule')
          write.apply(row, { schedule, autoExecute: false })
        } catch (error) {
          write.fail(error, `${KEYS}.errorSchedule`)
          return reportModeFailure(row, 'scheduled', 'schedule_write')
        }
        reportModeChange(row, 'scheduled')
        if (!isChangedAgain()) manager.closeScheduleEditor(row)
      }),

    resumeSchedule: (row: UnifiedSkillRow) =>
      manager.write(row.rowKey, async write => {
        try {
          // The agent knows the schedules of all skills.
          const schedule = await askAgent(agent => agent.skillResumeSchedule({ slug: row.slug }))
          if (!schedule?.isActive) throw new Error('The schedule is still paused')
          write.apply(row, { schedule })
        } catch (error) {
          return write.fail(error, `${KEYS}.errorResume`)
        }
        track('agent_skill_schedule_resumed', {
          surface: row.source,
          paused_reason: row.schedule?.pausedReason ?? 'user',
        })
      }),

    /** Stores for which mail the skill runs. Without a text the assistant decides that again. */
    writeTrigger: (row: UnifiedSkillRow, triggerSummary: string) =>
      manager.write(row.rowKey, async write => {
        const { slug, source } = row
        const cleared = triggerSummary === ''
        try {
          const status = await brain.setSkillTrigger({ slug, triggerSummary })
          write.apply(row, {
            triggerSummary,
            triggerSummaryStatus: cleared ? status : 'ready',
            triggerSummarySource: cleared ? 'auto' : 'user',
          })
        } catch (error) {
          return write.fail(error, `${KEYS}.errorTriggerSummary`)
        }
        const event = cleared
          ? 'email_brain_skill_trigger_summary_reset'
          : 'email_brain_skill_trigger_summary_edit'
        track(event, { slug, source, cleared })
        manager.closeTriggerEditor(row)
        if (cleared) void manager.refreshInBackground()
      }),
  }
}
