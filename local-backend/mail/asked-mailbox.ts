// Finds the mailbox and the message that a request names, and answers when they do not exist.

import { z } from 'zod'
import { sameEmail } from '#shared/mail/addresses.ts'
import { type Answer, json, refusal } from '../answers.ts'
import type { SampleMessage } from '../sample/records.ts'
import type { UserStore } from '../store/user-store.ts'
import { assertProviderAdmits } from './accounts.ts'
import { isHandle } from './handles.ts'
import { imapAccounts } from './imap/imap-accounts.ts'
import type { Mailbox } from './mailbox.ts'
import { mailboxes } from './mailboxes.ts'
import { notConnected } from './missing-account.ts'

/** Names a mailbox by the id of its account, or else by its address. */
export const OfMailbox = z.object({ account_id: z.string().optional(), email: z.string().optional() })
export const OfMessage = OfMailbox.extend({ email_id: z.string() })

type OfMailbox = z.infer<typeof OfMailbox>

export const findMailbox = (store: UserStore, { account_id: accountId, email }: OfMailbox) =>
  store
    .of(mailboxes)
    .all.find(mailbox =>
      accountId ? mailbox.accountId === accountId : sameEmail(mailbox.owner.address, email),
    )

/** Whether the account's mail is on a real IMAP server, which only the user's devices read. */
export const isOnMailServer = (store: UserStore, { account_id: accountId = '' }: OfMailbox): boolean =>
  store.of(imapAccounts).find(accountId) !== undefined

export const inMailbox = (
  store: UserStore,
  asked: OfMailbox,
  answer: (mailbox: Mailbox) => Answer,
): Answer => {
  const mailbox = findMailbox(store, asked)
  assertProviderAdmits(store, mailbox?.accountId ?? asked.account_id)
  if (mailbox) return answer(mailbox)
  if (!isOnMailServer(store, asked)) return notConnected()
  return refusal(503, 'provider_unavailable', 'Only the application itself reaches this mailbox')
}

export const withMessage = (
  store: UserStore,
  asked: z.infer<typeof OfMessage>,
  answer: (message: SampleMessage, mailbox: Mailbox) => Answer,
): Answer =>
  inMailbox(store, asked, mailbox => {
    const message = mailbox.find(asked.email_id)
    if (message) return answer(message, mailbox)
    return isHandle(asked.email_id) ? refusal(410, 'message_handle_expired') : messageGone()
  })

export const messageGone = (): Answer =>
  json({ status: 'email_not_found', error_code: 'email_not_found', message: 'Email not found' }, 404)
