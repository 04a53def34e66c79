// What the assistant has learned about the user, and how they correct it.

import type { EmailBrainService } from '#main/ai/brain/service.ts'
import { answer, fail, ok } from './envelope.ts'
import type { HandlersOf } from './registrar.ts'
import { emailBrainNotReadyFailure } from './service-failures.ts'

export type PersonaServices = Readonly<{ emailBrain: EmailBrainService }>

export const personaHandlers = ({ emailBrain }: PersonaServices) =>
  ({
    getCached: () => answer(() => emailBrain.getCached()),
    // These take up to minutes, and events tell how they go on.
    async refresh() {
      // Not awaited: the page gets true once the refresh has begun, so true says nothing about how
      // it ends.
      void emailBrain.refresh('open')
      return ok(true)
    },
    async rebuild() {
      // As with `refresh`, a page that waited here would wait for the whole rebuild.
      void emailBrain.rebuild()
      return ok(true)
    },
    async recordAiDraftEdit(_window, edit) {
      // The answer does not tell whether the edit was recorded.
      void emailBrain.recordAiDraftEdit(edit)
      return ok(true)
    },
    async fixItem(_window, request) {
      try {
        // The await has to stay inside the try. Without it, `ok` would wrap the pending promise,
        // and the catch would miss its rejection.
        return ok(await emailBrain.fixItem(request))
      } catch (error) {
        // The special case comes first because it keeps the code that screens look for. For any
        // other error it returns undefined, and `fail` answers instead.
        return emailBrainNotReadyFailure(error) ?? fail(error)
      }
    },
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
