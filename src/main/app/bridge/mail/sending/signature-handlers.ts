// Handles the user's signatures, and the settings of the promotional line below them.

import { changeSignatures, listSignatures } from '#main/mail/mailbox/signatures.ts'
import { isRecord } from '#shared/outside-values.ts'
import type { SignaturesPayload } from '#shared/types/signature.ts'
import {
  answerMailCalls,
  type MailServices,
  requireAccount,
  requireBoolean,
  requireList,
  requireText,
} from '../mail-calls.ts'

export const signatureHandlers = ({ emailApi, mailService }: MailServices) => {
  const mailbox = mailService.context
  // Takes a function, not a promise, so that changeSignatures decides when the request starts. The
  // argument checks inside the function run at that moment too.
  const change = (request: () => Promise<SignaturesPayload>) => changeSignatures(mailbox, request)

  return answerMailCalls(mailService, {
    listSignatures: () => listSignatures(mailbox),

    createSignature: (_window, signature) =>
      change(() => {
        // The content may be an empty string, as only its type is tested; the name has to pass
        // requireText.
        if (typeof signature?.content !== 'string') throw new Error('invalid_args')
        return emailApi.createSignature({ ...signature, name: requireText(signature.name) })
      }),
    updateSignature: (_window, id, patch) =>
      change(() => {
        // Only the shape of the patch is tested. Its fields go to the API as they are, so a
        // partial change needs no other fields.
        if (!isRecord(patch)) throw new Error('invalid_args')
        return emailApi.updateSignature(requireText(id), patch)
      }),
    deleteSignature: (_window, id) => change(() => emailApi.deleteSignature(requireText(id))),
    setSignatureAccountDefaults: (_window, defaults) =>
      change(() => {
        if (!isRecord(defaults)) throw new Error('invalid_args')
        return emailApi.setSignatureAccountDefaults(defaults)
      }),

    // The two sync calls go directly to the API and not through `change`, so changeSignatures
    // takes no part in them.
    syncGmailSignatures: (_window, query) =>
      emailApi.syncGmailSignatures(requireAccount(mailService, query?.accountId).accountId),
    syncOutlookSignatures: (_window, query) =>
      emailApi.syncOutlookSignatures(requireAccount(mailService, query?.accountId).accountId),

    getPromoSignatureSettings: () => emailApi.getPromoSignatureSettings(),
    updatePromoSignatureSettings(_window, settings) {
      if (!isRecord(settings)) throw new Error('invalid_args')
      // Both settings are optional, and undefined means that the field was not sent. An explicit
      // null does not count as omitted and goes to the check.
      if (settings.enabled !== undefined) requireBoolean(settings.enabled)
      if (settings.disabledAccountIds !== undefined)
        requireList(settings.disabledAccountIds).forEach(requireText)
      // The checks above are called only for their effect and their results are dropped; the API
      // receives the page's own object.
      return emailApi.updatePromoSignatureSettings(settings)
    },
  })
}
