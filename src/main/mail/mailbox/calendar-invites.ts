import { getAccountEmail } from './accounts/lookups.ts'
import type { MailboxContext } from './mailbox-context.ts'

/** The provider has put the invitation into the account's calendar by the time its mail is here. */
export const announceCalendarInvite = (mailbox: MailboxContext, accountId: string): void =>
  mailbox.sendToRenderers('calendar', 'onEventsChanged', {
    action: 'mail',
    accountEmail: getAccountEmail(mailbox, accountId),
  })
