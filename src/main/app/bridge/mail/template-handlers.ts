// The user's mail templates, which lie on the server only.

import { isRecord } from '#shared/outside-values.ts'
import type { HandlersOf } from '../registrar.ts'
import { answerMail, confirmMail, type MailServices, requireText } from './mail-calls.ts'

export const templateHandlers = ({ emailApi, mailService }: MailServices) =>
  ({
    // Hands the call over as a function, so the service is asked only when answerMail runs it.
    listMailTemplates: () => answerMail(mailService, 'listMailTemplates', () => emailApi.listMailTemplates()),

    // `name` stands after the spread, so the checked name replaces the one from the page. Without
    // a template, the spread adds nothing and requireText gets undefined.
    createMailTemplate: (_window, template) =>
      answerMail(mailService, 'createMailTemplate', () =>
        emailApi.createMailTemplate({ ...template, name: requireText(template?.name) }),
      ),
    updateMailTemplate: (_window, id, patch) =>
      answerMail(mailService, 'updateMailTemplate', () => {
        // Runs before the id is checked, so a call with both wrong fails with `invalid_args`.
        if (!isRecord(patch)) throw new Error('invalid_args')
        return emailApi.updateMailTemplate(requireText(id), patch)
      }),
    deleteMailTemplate: (_window, id) =>
      answerMail(mailService, 'deleteMailTemplate', () => emailApi.deleteMailTemplate(requireText(id))),

    // The async function turns a throw of requireText into a rejected promise.
    markMailTemplateUsed: (_window, use) =>
      confirmMail(mailService, 'markMailTemplateUsed', async () =>
        emailApi.markMailTemplateUsed(requireText(use?.id)),
      ),
  }) satisfies Partial<HandlersOf<'mail'>>
