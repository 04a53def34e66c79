// Manages the agent's skills, and how it sorts the user's mail.

import type { NativeAgentHomeService } from '#main/agent/home/home-service.ts'
import type { EmailBrainService } from '#main/ai/brain/service.ts'
import type { HomeCreditState } from '#shared/types/agent-home.ts'
import { answerAgent } from './answer-agent.ts'

/**
 * The brain is narrowed to `getSkills`, the one call needed here, so a test can hand in a small
 * stub.
 */
export type AgentSkillServices = Readonly<{
  nativeAgentHomeService: NativeAgentHomeService
  emailBrain: Pick<EmailBrainService, 'getSkills'>
}>

export const agentSkillHandlers = ({ nativeAgentHomeService: home, emailBrain }: AgentSkillServices) => {
  // Reads the settings and both skill lists side by side. If one of the three reads fails, the
  // whole call fails, so a count from only one list is never returned.
  const readCreditState = async (): Promise<HomeCreditState> => {
    const [{ autoSortEnabled }, ...lists] = await Promise.all([
      home.getSortSettings(),
      home.getSkills(),
      emailBrain.getSkills(),
    ])
    // A skill for mail can be in both lists.
    const paused = lists.flat().filter(({ schedule }) => schedule && !schedule.isActive)
    // A skill without a schedule does not count as paused. Counting distinct slugs keeps a skill
    // from being counted twice: paused entries with the slugs a, b and a give 2.
    return { autoSortEnabled, pausedSchedules: new Set(paused.map(({ slug }) => slug)).size }
  }

  // The handlers hand back plain promises of the service and do not call `answer` themselves,
  // because the table passes through `answerAgent` as a whole.
  return answerAgent({
    homeSkills: () => home.getSkills(),
    homeLibrarySkills: () => home.getLibrarySkills(),
    // The service wants the slug and the owner as separate arguments, while the other skill calls
    // pass the request on whole.
    homeSkillBody: (_window, skill) => home.getSkillBody(skill.slug, skill.ownerDorovId),
    skillEdit: (_window, edit) => home.editSkill(edit),
    skillSetAutoExecute: (_window, change) => home.setSkillAutoExecute(change),
    skillSetSchedule: (_window, change) => home.setCustomSkillSchedule(change),
    skillDeleteSchedule: (_window, skill) => home.deleteSkillSchedule(skill),
    skillResumeSchedule: (_window, skill) => home.resumeCustomSkillSchedule(skill),
    skillDelete: (_window, skill) => home.deleteSkill(skill),
    skillUpload: (_window, file) => home.uploadSkillMarkdown(file),
    skillInstallFromProject: (_window, bundle) => home.installSkillFromProject(bundle),

    homeSortSettingsGet: () => home.getSortSettings(),
    homeSortSettingsUpdate: (_window, change) => home.updateSortSettings(change),
    homeCreditState: readCreditState,
    homeSubgroupDigest: (_window, subgroup) => home.getSubgroupDigest(subgroup),
  })
}
