import type { EmailRow } from '#shared/types/email.ts'
import type { ListFilters } from '#shared/types/mail-lists.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _outboxMatchesSearch } from '../read-rules.ts'

/** The Outbox is never synced: it lists the account's sends that are on their way. */
export const listOutboxEmails = async (
  { storage }: MailboxContext,
  accountId: string,
  { filterAttachments, searchTerm }: ListFilters,
): Promise<readonly EmailRow[]> =>
  ((await storage?.listSendingEmails(accountId)) ?? []).filter(
    email =>
      (typeof filterAttachments !== 'boolean' || filterAttachments === Boolean(email.hasAttachments)) &&
      _outboxMatchesSearch(email, searchTerm),
  )
