// Shows what the assistant has learned about the user, and lets them correct it.

import type { EmailBrainService } from '#main/ai/brain/service.ts'
import { answer, ok } from '../envelope.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerFromModel } from '../service-failures.ts'

export type PersonaServices = Readonly<{ emailBrain: EmailBrainService }>

/**
 * Partial, because previewRuleMatches of the same group is handled elsewhere in this folder. With
 * satisfies the narrower signatures remain, so refresh can be called without arguments.
 */
export const personaHandlers = ({ emailBrain }: PersonaServices) =>
  ({
    getCached: () => answer(() => emailBrain.getCached()),
    // Both can take minutes, and report their progress with events.
    async refresh() {
      // Not awaited, so the answer means only that the work was started; a later rejection does
      // not reach this caller.
      void emailBrain.refresh('open')
      return ok(true)
    },
    async rebuild() {
      void emailBrain.rebuild()
      return ok(true)
    },
    async recordAiDraftEdit(_window, edit) {
      // The page does not wait for this either, and is told of success whatever the promise later
      // brings.
      void emailBrain.recordAiDraftEdit(edit)
      return ok(true)
    },
    // Unlike its neighbours this goes through answerFromModel, which lets the page tell a missing
    // model from a refused correction.
    fixItem: (_window, request) => answerFromModel(() => emailBrain.fixItem(request)),
    forgetItem: (_window, item) => answer(() => emailBrain.forgetItem(item)),
    addWritingRule: (_window, rule) => answer(() => emailBrain.addWritingRule(rule)),
    setWritingRule: (_window, change) => answer(() => emailBrain.setWritingRule(change)),
    deleteWritingRule: (_window, rule) => answer(() => emailBrain.deleteWritingRule(rule)),
    setLearningToastSilenced: (_window, preference) =>
      answer(() => emailBrain.setLearningToastSilenced(preference)),
    commitRule: (_window, rule) => answer(() => emailBrain.commitRule(rule)),
    createInboxRules: (_window, request) => answer(() => emailBrain.createInboxRules(request)),
    listRuleActivity: (_window, page) => answer(() => emailBrain.listRuleActivity(page)),
  }) satisfies Partial<HandlersOf<'emailBrain'>>
