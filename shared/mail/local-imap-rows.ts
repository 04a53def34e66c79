// Recognises mail that only this device has. Whatever compares the cache with an IMAP server must leave it
// alone.

import { textOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { isImapAccountId } from './account-ids.ts'
import { IMAP_MESSAGE_REF_PREFIX } from './message-ids.ts'

type EmailReader = Readonly<{ getEmail(emailId: string): Promise<EmailRow | null> }>

/** Whether this is a message sent from here whose copy the provider has not filed yet. */
export const isLocalImapSentCopy = (email: EmailRow | null | undefined): boolean =>
  isImapAccountId(email?.accountId) &&
  email?.platform === 'imap' &&
  !email.isDraft &&
  email.localSmtpSent === true &&
  email.id === email.messageId

export const isLocalImapDraft = (email: EmailRow | null | undefined): boolean =>
  isImapAccountId(email?.accountId) &&
  email?.isDraft === true &&
  !textOf(email.id).startsWith(IMAP_MESSAGE_REF_PREFIX)

export const shouldPreserveLocalImapRow = async (
  storage: EmailReader,
  accountId: string,
  emailId: string,
): Promise<boolean> => {
  if (!isImapAccountId(accountId)) return false
  const email = await storage.getEmail(emailId)
  return isLocalImapSentCopy(email) || isLocalImapDraft(email)
}
