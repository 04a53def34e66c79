/*
 * Reads an account's mailbox state, message count and provider, leaving out a state that is not
 * among the known words.
 */
import { isProviderId } from '#shared/mail/mailbox-hints.ts'
import { finiteNumber, firstOf, type WireRecord, wordOf } from '#shared/read-fields.ts'
import type { MailboxStats } from '#shared/types/account.ts'

/** Reads them from the account's own entry in the list. */
export const _parseMailboxStats = (entry: WireRecord): MailboxStats => {
  const state = wordOf(['empty', 'not_empty', 'unknown'], firstOf(entry, 'mailbox_state', 'mailboxState'))
  // A missing count becomes -1, which the check below turns into null, as it does 2.5. Zero stays
  // a real count.
  const count = finiteNumber(firstOf(entry, 'message_count', 'messageCount')) ?? -1
  const provider = entry.mail_provider
  return {
    ...(state && { state }),
    messageCount: Number.isInteger(count) && count >= 0 ? count : null,
    ...('mail_provider' in entry && { mailProvider: isProviderId(provider) ? provider : null }),
  }
}
