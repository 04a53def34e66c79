// The user's signatures, and the settings of the promotional line below them.

import { changeSignatures, listSignatures } from '#main/mail/mailbox/signatures.ts'
import { isRecord } from '#shared/outside-values.ts'
import type { SignaturesPayload } from '#shared/types/signature.ts'
import type { HandlersOf } from '../registrar.ts'
import {
  answerMail,
  type MailServices,
  requireAccount,
  requireBoolean,
  requireList,
  requireText,
} from './mail-calls.ts'

/**
 * Each handler gives answerMail its own operation name as text. Renaming a handler does not change
 * that text, so the two have to be kept in step by hand.
 */
export const signatureHandlers = ({ emailApi, mailService }: MailServices) => {
  const mailbox = mailService.context
  // Joins the two wrappers that every change to signatures needs: answerMail produces the reply,
  // and changeSignatures inside it runs the request. The request is passed as a function, so
  // nothing is sent before changeSignatures calls it.
  const answerChange = (operation: string, change: () => Promise<SignaturesPayload>) =>
    answerMail(mailService, operation, () => changeSignatures(mailbox, change))

  return {
    listSignatures: () => answerMail(mailService, 'listSignatures', () => listSignatures(mailbox)),

    createSignature: (_window, signature) =>
      answerChange('createSignature', () => {
        // This check sits inside the callback, so its error arises within answerMail and not in
        // the handler itself.
        if (typeof signature?.content !== 'string') throw new Error('invalid_args')
        return emailApi.createSignature({ ...signature, name: requireText(signature.name) })
      }),
    updateSignature: (_window, id, patch) =>
      answerChange('updateSignature', () => {
        // A patch may hold any subset of fields, because only its being a record is tested here.
        if (!isRecord(patch)) throw new Error('invalid_args')
        return emailApi.updateSignature(requireText(id), patch)
      }),
    deleteSignature: (_window, id) =>
      answerChange('deleteSignature', () => emailApi.deleteSignature(requireText(id))),
    setSignatureAccountDefaults: (_window, defaults) =>
      answerChange('setSignatureAccountDefaults', () => {
        // The defaults are tested as a whole; their entries are passed on without a look at each
        // one.
        if (!isRecord(defaults)) throw new Error('invalid_args')
        return emailApi.setSignatureAccountDefaults(defaults)
      }),

    // Syncing needs just the account's id, taken from the result of requireAccount. It uses
    // answerMail directly, so changeSignatures is not involved, and the same holds for Outlook
    // below.
    syncGmailSignatures: (_window, query) =>
      answerMail(mailService, 'syncGmailSignatures', () =>
        emailApi.syncGmailSignatures(requireAccount(mailService, query?.accountId).accountId),
      ),
    syncOutlookSignatures: (_window, query) =>
      answerMail(mailService, 'syncOutlookSignatures', () =>
        emailApi.syncOutlookSignatures(requireAccount(mailService, query?.accountId).accountId),
      ),

    getPromoSignatureSettings: () =>
      answerMail(mailService, 'getPromoSignatureSettings', () => emailApi.getPromoSignatureSettings()),
    updatePromoSignatureSettings: (_window, change) =>
      answerMail(mailService, 'updatePromoSignatureSettings', () => {
        if (!isRecord(change)) throw new Error('invalid_args')
        // Only fields that were sent are checked: `{ enabled: true }` skips the list check, while
        // `{ disabledAccountIds: [] }` passes requireList with no entries left to test.
        if (change.enabled !== undefined) requireBoolean(change.enabled)
        if (change.disabledAccountIds !== undefined)
          requireList(change.disabledAccountIds).forEach(requireText)
        // The object goes on unchanged, so an omitted setting stays omitted in the request.
        return emailApi.updatePromoSignatureSettings(change)
      }),
  } satisfies Partial<HandlersOf<'mail'>>
}
