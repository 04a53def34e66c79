// What was to leave from a mailbox that somebody has taken away meanwhile becomes a draft of another one: of the mailbox
// through which a shared one was reached, or else of the main one.

import { sameEmail } from '#shared/mail/addresses.ts'
import type { Account } from '#shared/types/account.ts'
import type { KeepElsewhere } from '../../ops/account-fibers.ts'
import { upsertDraft } from '../drafts/draft-writes.ts'
import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'

export const keepUnsentIn = (
  mailbox: MailboxContext,
  accounts: readonly Account[],
  ownerEmail: string | null | undefined,
): KeepElsewhere => {
  const isSameSession = captureSessionLease(mailbox)
  return async ({ to, cc, bcc, subject, body, contentType, inReplyTo, references, attachments }) => {
    const target =
      accounts.find(({ email }) => sameEmail(email, ownerEmail)) ??
      accounts.find(({ isDefault }) => isDefault) ??
      accounts[0]
    if (!target || !isSameSession()) return null
    const text = { to, cc, bcc, subject, body, contentType, inReplyTo, references }
    // Files of a message in the lost mailbox can no longer be read.
    const files = attachments?.filter(({ storageUrl }) => storageUrl)
    await upsertDraft(mailbox, {
      ...text,
      accountId: target.id,
      accountEmail: target.email,
      attachments: files,
    })
    return target.displayEmail || target.email
  }
}
