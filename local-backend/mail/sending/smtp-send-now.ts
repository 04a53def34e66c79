// Sends a message of the agent at once through a real mail server. The application never repeats this
// request, so the answer has to say whether the message may have left.

import { messageOf } from '#shared/outside-values.ts'
import { type Answer, ok, refusal } from '../../answers.ts'
import type { UserStore } from '../../store/user-store.ts'
import { accountTroubles, assertProviderAdmits } from '../accounts.ts'
import { deleteStoredFiles } from '../files.ts'
import { type ImapAccount, imapAccounts } from '../imap/imap-accounts.ts'
import { imapLogins } from '../imap/imap-logins.ts'
import { finalRefusal, type Outgoing } from './outgoing.ts'
import { planSmtpSend } from './smtp-plan.ts'
import { smtpSends } from './smtp-sends.ts'

export const sendBySmtp = async (
  store: UserStore,
  account: ImapAccount,
  given: Outgoing,
): Promise<Answer> => {
  const { accountId } = account
  const password = store.of(imapAccounts).passwordOf(accountId)
  assertProviderAdmits(store, accountId)
  // There is no password while the keychain is locked.
  if (!password) return unavailable()
  const login = { ...account, password }
  const plan = await planSmtpSend(store, account, given)
  const { asked, messageId, message, copiedFileIds } = plan
  const { composeScheduled, deliverBySmtp, fileSentCopy } = await import('./smtp-delivery.ts')
  try {
    const { attachments } = message
    const composed = await composeScheduled(store, account, { asked, messageId, attachments })
    const delivery = await deliverBySmtp(login, composed)
    switch (delivery.kind) {
      case 'out of reach':
        return unavailable()
      case 'refused login': {
        const obstacle = await store.of(imapLogins).tryServer('imap', login)
        // The IMAP server accepts the login, so a new password would not help.
        if (!obstacle) throw refusedBecause(delivery.reason)
        // This makes the application ask the user for a new login.
        if (obstacle.kind === 'refused') store.of(accountTroubles).set(accountId, { needsReauth: true })
        assertProviderAdmits(store, accountId)
        return unavailable()
      }
      case 'put off':
      case 'refused':
        throw refusedBecause(delivery.reason)
      case 'unknown':
        return ok({ sent: 'unknown' })
      case 'taken':
      case 'taken for some':
        // The message has left, even if its copy cannot be stored yet.
        await fileSentCopy(login, composed.raw, messageId)
          .catch(() => {
            const sent = { account: plan.account, asked, messageId, message: { attachments: [] } }
            return store.of(smtpSends).fileCopyLater(sent, composed.raw)
          })
          .catch(error => console.warn(`[Local backend] A sent message is not filed: ${messageOf(error)}`))
        return ok({
          sent: delivery.kind === 'taken' || 'unknown',
          platform: 'imap',
          message_id: messageId,
          // The copy in Sent names all recipients, so the answer has to name the refused ones.
          ...(delivery.kind === 'taken for some' && { rejected_recipients: delivery.refused }),
        })
    }
  } finally {
    await deleteStoredFiles(store, copiedFileIds)
  }
}

const refusedBecause = (reason: string) =>
  finalRefusal('provider_rejected', `The mail server has refused it: ${reason}`)

const unavailable = (): Answer =>
  refusal(503, 'provider_unavailable', 'The mail server cannot be reached', { retry_with_same_key: true })
