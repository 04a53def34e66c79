// A message of the agent from a mailbox on a real mail server. The application asks once and never repeats the request,
// so the answer says whether the message may have left.

import { messageOf } from '#shared/outside-values.ts'
import { type Answer, ok, Refusal, refusal } from '../../answers.ts'
import { textOfHtml } from '../../html-text.ts'
import type { UserStore } from '../../store/user-store.ts'
import { accountTroubles, assertProviderAdmits } from '../accounts.ts'
import { deleteStoredFiles } from '../files.ts'
import { type ImapAccount, imapAccounts } from '../imap/imap-accounts.ts'
import { contentOf, finalRefusal, type Outgoing } from './outgoing.ts'
import type { AccountLogin } from './smtp-delivery.ts'
import { planSmtpSend } from './smtp-plan.ts'

export const sendBySmtp = async (
  store: UserStore,
  account: ImapAccount,
  given: Outgoing,
): Promise<Answer> => {
  const { accountId } = account
  const password = store.of(imapAccounts).passwordOf(accountId)
  assertProviderAdmits(store, accountId)
  // The keychain is locked.
  if (!password) return unavailable()
  const login = { ...account, password }
  const asked = await addOriginal(login, given)
  const { messageId, message, copiedFileIds } = await planSmtpSend(store, account, asked)
  const { composeScheduled, deliverBySmtp, fileSentCopy } = await import('./smtp-delivery.ts')
  try {
    const { attachments } = message
    const composed = await composeScheduled(store, account, { asked, messageId, attachments })
    const delivery = await deliverBySmtp(login, composed)
    switch (delivery.kind) {
      case 'out of reach':
        return unavailable()
      case 'refused login':
        // The application then asks the user.
        store.of(accountTroubles).set(accountId, { needsReauth: true })
        assertProviderAdmits(store, accountId)
        return unavailable()
      case 'refused':
        throw finalRefusal('provider_rejected', `The mail server has refused it: ${delivery.reason}`)
      case 'unknown':
        return ok({ sent: 'unknown' })
      case 'taken':
      case 'taken for some':
        // The message has left, whatever becomes of its copy.
        await fileSentCopy(login, composed.raw, messageId).catch(error =>
          console.warn(`[Local backend] A sent message is not filed: ${messageOf(error)}`),
        )
        return ok({ sent: delivery.kind === 'taken' || 'unknown', platform: 'imap', message_id: messageId })
    }
  } finally {
    await deleteStoredFiles(store, copiedFileIds)
  }
}

/**
 * The request names the original by its id alone. From it the answer has its place in the conversation, and the quote that
 * the window could not build.
 */
const addOriginal = async (login: AccountLogin, asked: Outgoing): Promise<Outgoing> => {
  const { reply_to_message_id: answeredId, include_original: isQuoteMissing } = asked
  const originalId = answeredId ?? (isQuoteMissing && asked.forward_from_message_id)
  if (!originalId) return asked
  const { readOriginalMail } = await import('./smtp-delivery.ts')
  const original = await readOriginalMail(login, originalId).catch(() => {
    throw new Refusal(503, 'provider_unavailable', 'The mail server could not be asked for the original')
  })
  if (!original) return asked
  const { messageId, references, htmlBody: html = null } = original
  const text = original.textBody ?? textOfHtml(html ?? '')
  const { written } = contentOf(asked, isQuoteMissing ? { html, text } : undefined)
  return {
    ...asked,
    body: written.html ?? written.text,
    ...(answeredId && messageId && { in_reply_to: messageId, references: [...references, messageId] }),
  }
}

const unavailable = (): Answer => refusal(503, 'provider_unavailable', 'The mail server cannot be reached')
