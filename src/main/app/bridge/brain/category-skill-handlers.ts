// Manages two lists that control the assistant: the categories into which it sorts, and its skills.

import { answer } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerFromModel } from '../service-failures.ts'
import type { PersonaServices } from './persona-handlers.ts'

/**
 * Covers a part of the `emailBrain` namespace; `Partial` permits the gaps, while the handlers that
 * are here are still checked against the table.
 */
export const categorySkillHandlers = ({ emailBrain }: PersonaServices) =>
  ({
    getCategories: () => answer(() => emailBrain.getCategories()),
    saveCategories: (_window, request) => answer(() => emailBrain.saveCategories(request)),
    // This and the next request are answered by a model, so they go through `answerFromModel`: a
    // 501 from the server then becomes the code `email_brain_agent_not_ready`.
    fixCategory: (_window, request) => answerFromModel(() => emailBrain.fixCategory(request)),
    addCategoryViaPrompt: (_window, request) =>
      answerFromModel(() => emailBrain.addCategoryViaPrompt(request)),

    // A refusal must stay a failure and not turn into an empty list, which would look as if the
    // user had no skills.
    getSkills: () => answer(() => emailBrain.getSkills()),
    getLibrarySkills: () => answer(() => emailBrain.getLibrarySkills()),
    // A library skill is addressed by its publisher and slug together; uninstalling needs only the
    // slug.
    installLibrarySkill: (_window, skill) => answer(() => emailBrain.installLibrarySkill(skill)),
    uninstallSkill: (_window, skill) => answer(() => emailBrain.uninstallSkill(skill)),
    setSkillAutoExecute: (_window, change) => answer(() => emailBrain.setSkillAutoExecute(change)),
    setSkillTrigger: (_window, change) => answer(() => emailBrain.setSkillTrigger(change)),
    setSkillSchedule: (_window, change) => answer(() => emailBrain.setSkillSchedule(change)),
    deleteSkillSchedule: (_window, skill) => answer(() => emailBrain.deleteSkillSchedule(skill)),
  }) satisfies Partial<HandlersOf<'emailBrain'>>
