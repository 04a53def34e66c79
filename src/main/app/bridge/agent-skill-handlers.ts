// What the agent can be asked to do, and how it sorts the user's mail.

import type { NativeAgentHomeService } from '#main/agent/home/home-service.ts'
import type { EmailBrainService } from '#main/ai/brain/service.ts'
import type { HomeCreditState } from '#shared/types/agent-home.ts'
import { answerLogged } from './answer-logged.ts'
import type { HandlersOf } from './registrar.ts'

export type AgentSkillServices = Readonly<{
  nativeAgentHomeService: NativeAgentHomeService
  emailBrain: Pick<EmailBrainService, 'getSkills'>
}>

/**
 * Passes the requests on to the home service one to one, except for the credit state, which is put
 * together here from three sources.
 */
export const agentSkillHandlers = ({ nativeAgentHomeService: home, emailBrain }: AgentSkillServices) => {
  // Fixes the area name, so each handler gives only its operation and its work.
  const answer = <Result>(operation: string, work: () => Promise<Result>) =>
    answerLogged('nativeAgent', operation, work)

  // The three reads run at the same time, and one failure fails the whole answer. The settings
  // come first in the list, so the rest pattern collects exactly the two skill lists.
  const readCreditState = async (): Promise<HomeCreditState> => {
    const [{ autoSortEnabled }, ...lists] = await Promise.all([
      home.getSortSettings(),
      home.getSkills(),
      emailBrain.getSkills(),
    ])
    // A skill for mail can stand in both lists.
    const paused = lists.flat().filter(({ schedule }) => schedule && !schedule.isActive)
    // Counts slugs, not entries. If the first list has a paused "a" and the second a paused "a"
    // and "c", three entries remain after the filter and the count is 2. Skills without a schedule
    // are not counted.
    return { autoSortEnabled, pausedSchedules: new Set(paused.map(({ slug }) => slug)).size }
  }

  // Arguments are read inside the work, so a missing skill or owner fails while the work runs and
  // not before answerLogged is called.
  return {
    homeSkills: () => answer('homeSkills', () => home.getSkills()),
    homeLibrarySkills: () => answer('homeLibrarySkills', () => home.getLibrarySkills()),
    homeSkillBody: (_window, skill) =>
      answer('homeSkillBody', () => home.getSkillBody(skill.slug, skill.ownerDorovId)),
    skillEdit: (_window, edit) => answer('skillEdit', () => home.editSkill(edit)),
    skillSetAutoExecute: (_window, change) =>
      answer('skillSetAutoExecute', () => home.setSkillAutoExecute(change)),
    skillSetSchedule: (_window, change) =>
      answer('skillSetSchedule', () => home.setCustomSkillSchedule(change)),
    skillDeleteSchedule: (_window, skill) =>
      answer('skillDeleteSchedule', () => home.deleteSkillSchedule(skill)),
    skillResumeSchedule: (_window, skill) =>
      answer('skillResumeSchedule', () => home.resumeCustomSkillSchedule(skill)),
    skillDelete: (_window, skill) => answer('skillDelete', () => home.deleteSkill(skill)),
    skillUpload: (_window, file) => answer('skillUpload', () => home.uploadSkillMarkdown(file)),
    skillInstallFromProject: (_window, bundle) =>
      answer('skillInstallFromProject', () => home.installSkillFromProject(bundle)),

    homeSortSettingsGet: () => answer('homeSortSettingsGet', () => home.getSortSettings()),
    homeSortSettingsUpdate: (_window, change) =>
      answer('homeSortSettingsUpdate', () => home.updateSortSettings(change)),
    // Uses the same wrapper, so a failure of one of its three reads counts as a failure of this
    // operation.
    homeCreditState: () => answer('homeCreditState', readCreditState),
    homeSubgroupDigest: (_window, subgroup) =>
      answer('homeSubgroupDigest', () => home.getSubgroupDigest(subgroup)),
  } satisfies Partial<HandlersOf<'nativeAgent'>>
}
