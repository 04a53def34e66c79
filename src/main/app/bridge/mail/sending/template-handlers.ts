// Handles the user's mail templates, which are stored only on the server.

import { isRecord } from '#shared/outside-values.ts'
import { answerMailCalls, type MailServices, requireText } from '../mail-calls.ts'

export const templateHandlers = ({ emailApi, mailService }: MailServices) =>
  answerMailCalls(mailService, {
    listMailTemplates: () => emailApi.listMailTemplates(),

    // An absent template spreads to nothing, so the check of the name is what decides about it.
    // The checked name overrides the one in the spread.
    createMailTemplate: (_window, template) =>
      emailApi.createMailTemplate({ ...template, name: requireText(template?.name) }),
    updateMailTemplate(_window, id, patch) {
      // The patch is tested before the id. Unlike creation, an update does not need a name.
      if (!isRecord(patch)) throw new Error('invalid_args')
      return emailApi.updateMailTemplate(requireText(id), patch)
    },
    deleteMailTemplate: (_window, id) => emailApi.deleteMailTemplate(requireText(id)),

    // Receives an object with the id, whereas deletion receives the id itself.
    markMailTemplateUsed: async (_window, use) => emailApi.markMailTemplateUsed(requireText(use?.id)),
  })
