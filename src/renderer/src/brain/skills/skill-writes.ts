// Changes a whole skill: how it runs, installing, importing and removing it. Each change is one write of the manager.

import { bumpSkillsWriteEpoch, useVelmoraSkills } from '#renderer/agent/skills-store.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { featureFunnel } from '#renderer/core/telemetry/feature-funnel.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { showToast, type ToastTone } from '#renderer/core/toasts.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { NativeAgentSkill } from '#shared/types/agent-home.ts'
import type { LibrarySkillCard } from '#shared/types/email-brain.ts'
import { EmailBrainSkillsError } from '../brain-errors.ts'
import { useEmailBrainStore } from '../brain-store.ts'
import type { RunMode, UnifiedSkillRow } from '../skill-rows.ts'
import { askAgent } from './agent-calls.ts'
import type { SkillsManager, SkillWrite } from './manager-context.ts'
import { reportModeChange, reportModeFailure } from './mode-events.ts'
import { skillErrorText } from './skill-error-text.ts'

const log = getLogger('Brain')
const KEYS = 'emailbrain.skills'

/**
 * loadCatalogue is handed in by the caller, because installing and removing a skill both change
 * which recommended skills are on offer.
 */
export const useSkillWrites = (manager: SkillsManager, loadCatalogue: () => Promise<void>) => {
  const brain = useEmailBrainStore()
  const skills = useVelmoraSkills()

  // Writes to the row only after the server has answered. A refusal is not caught here: it rejects
  // to changeMode, which reports it.
  const setAutoExecute = async (
    row: UnifiedSkillRow,
    autoExecute: boolean,
    write: SkillWrite,
  ): Promise<void> => {
    const change = { slug: row.slug, autoExecute }
    if (row.source === 'email') {
      const status = await brain.setSkillAutoExecute(change)
      // The answer to switching on may say that the condition is still being generated, so it is
      // kept. Switching off ignores the answer and writes 'ready', so that the row does not go on
      // waiting for a condition.
      write.apply(row, { autoExecute, triggerSummaryStatus: autoExecute ? status : 'ready' })
    } else {
      await askAgent(agent => agent.skillSetAutoExecute(change))
      write.apply(row, { autoExecute })
    }
  }

  const deleteSchedule = async ({ source, slug }: UnifiedSkillRow): Promise<void> => {
    if (source === 'email') await brain.deleteSkillSchedule({ slug })
    else await askAgent(agent => agent.skillDeleteSchedule({ slug }))
  }

  // Takes up to two steps, the automatic run first and the schedule second. If the first fails,
  // the schedule is left alone. If the second fails, the first stays in effect, because its result
  // has already been applied to the row.
  const changeMode = async (
    row: UnifiedSkillRow,
    to: Exclude<RunMode, 'scheduled'>,
    write: SkillWrite,
  ): Promise<void> => {
    const isAutomatic = to === 'auto_run'
    try {
      // This also makes the server drop the schedule.
      const endsSchedule = isAutomatic && row.schedule !== null
      // A row that already runs automatically but still has a schedule is sent again, since this
      // request is what ends the schedule. With autoExecute true and no schedule, nothing is sent.
      if (row.autoExecute !== isAutomatic || endsSchedule) await setAutoExecute(row, isAutomatic, write)
    } catch (error) {
      write.fail(error, `${KEYS}.errorToggle`)
      return reportModeFailure(row, to, 'auto_execute')
    }
    // The user may have changed during the request above. Without this check the schedule would be
    // deleted on behalf of the next one.
    if (!write.isSameUser()) return
    try {
      if (!isAutomatic) await deleteSchedule(row)
    } catch (error) {
      write.fail(error, `${KEYS}.errorSchedule`)
      return reportModeFailure(row, to, 'schedule_delete')
    }
    write.apply(row, { schedule: null })
    reportModeChange(row, to)
    // Not awaited, so the write ends without waiting for the lists to be read again.
    if (isAutomatic) void (row.source === 'email' ? manager.refreshInBackground() : skills.refresh())
  }

  return {
    setMode(row: UnifiedSkillRow, to: RunMode): void {
      // A choice made while another write is running is dropped, not queued.
      if (manager.state.busyKey !== null) return
      if (to === 'scheduled') manager.openScheduleEditor(row)
      else
        manager.guard(() => {
          // Stands inside the guard, so an unsaved schedule is closed only once the user has
          // agreed to lose it.
          manager.closeScheduleEditor(row)
          manager.closeTriggerEditor(row)
          void manager.write(row.rowKey, write => changeMode(row, to, write))
        })
    },

    installRecommended: ({ slug, publisherDorovId }: LibrarySkillCard) =>
      manager.write(slug, async write => {
        const use = { surface: 'brain' }
        featureFunnel.start('skill_install', use)
        try {
          await brain.installLibrarySkill({ publisherDorovId, slug })
        } catch (error) {
          log.warn(`[Brain] Skill not installed reason:${messageOf(error)}`)
          featureFunnel.fail('skill_install', { ...use, reason: 'error' })
          // The error is already in the log, so only the general text is passed on. Returning here
          // keeps the success events below from being sent.
          return write.fail(null, `${KEYS}.errorGeneric`)
        }
        track('agent_skill_installed', { source: 'library', surface: 'email' })
        featureFunnel.ok('skill_install', use)
        // The skill is installed whether or not these succeed. A refresh would give way to one from before the write.
        await Promise.allSettled([brain.getSkills(), loadCatalogue()])
      }),

    removeSkill: (row: UnifiedSkillRow) =>
      manager.write(row.rowKey, async write => {
        const { source, slug } = row
        // Otherwise the editors would open by themselves once the skill is back.
        manager.closeScheduleEditor(row)
        manager.closeTriggerEditor(row)
        // Hides the row before the request, so it disappears at once. After a failure the finally
        // block shows it again.
        manager.hideRow(slug)
        try {
          if (source === 'email') await brain.uninstallSkill({ slug })
          else await askAgent(agent => agent.skillDelete({ slug }))
          // Has to come before the finally block, or the removed row would be visible again for a
          // moment.
          write.remove(row)
        } catch (error) {
          return write.fail(error, `${KEYS}.errorGeneric`)
        } finally {
          manager.hideRow(null)
        }
        track(source === 'email' ? 'agent_skill_uninstalled' : 'agent_skill_deleted', {
          surface: source,
        })
        // A sandbox skill needs none of the reads below. They are for the other sources and run
        // without being awaited.
        if (source === 'sandbox') return
        void loadCatalogue()
        void manager.refreshInBackground()
        void skills.refresh()
      }),

    importMarkdown: (file: File) =>
      manager.write(`import:${file.name}`, async ({ isSameUser }) => {
        track('agent_skill_import_started')
        const outcome = await uploadSkill(file)
        // After a change of user there is neither a toast nor a refresh, since both would reach
        // the wrong person.
        if (!isSameUser()) return
        if ('skill' in outcome) {
          const name = outcome.skill.label || file.name
          track('agent_skill_import_succeeded')
          tell('success', i18n.global.t(IMPORTED, { name }), IMPORTED)
        } else {
          track('agent_skill_import_failed', { reason: outcome.reason })
          tell(
            'error',
            skillErrorText(outcome.reason, 'agent.skills.error.generic'),
            'agent.skills.importFailed',
          )
        }
        // Also reached after a failed upload, so the list is read again in either case.
        bumpSkillsWriteEpoch()
        await skills.refresh()
      }),
  }
}

/**
 * Turns each failure into a reason instead of rejecting, so importMarkdown needs no catch. An
 * unreadable file, a refused request and an empty answer all end up here; callers tell the results
 * apart by the 'skill' key.
 */
const uploadSkill = async (
  file: File,
): Promise<Readonly<{ skill: NativeAgentSkill }> | Readonly<{ reason: string }>> => {
  try {
    const content = await file.text()
    const skill = await askAgent(agent => agent.skillUpload({ fileName: file.name, content }))
    return skill ? { skill } : { reason: 'unknown' }
  } catch (error) {
    log.warn(`[Brain] Skill not imported reason:${messageOf(error)}`)
    return { reason: error instanceof EmailBrainSkillsError ? error.code : 'unknown' }
  }
}

/**
 * Serves as both the translation key and the log key. It may stand below its use, because it is
 * read only when an import runs, after the module has loaded.
 */
const IMPORTED = 'agent.skills.importSucceeded'

const tell = (tone: ToastTone, text: string, logKey: string): void => void showToast({ tone, text, logKey })
