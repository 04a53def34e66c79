import { getAccountEmail } from './accounts/lookups.ts'
import type { MailboxContext } from './mailbox-context.ts'

/**
 * Makes the windows read the account's calendar again: by the time the mail with an invitation is here, the provider
 * has put the event into it.
 */
export const announceCalendarInvite = (mailbox: MailboxContext, accountId: string): void =>
  mailbox.sendToRenderers('calendar', 'onEventsChanged', {
    action: 'mail',
    accountEmail: getAccountEmail(mailbox, accountId),
  })
