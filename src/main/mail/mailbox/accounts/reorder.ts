import { captureSessionLease } from '../leases.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { listKnownAccounts } from './lookups.ts'
import { refreshAccountsFromServer, sortAccountsByOrder } from './refresh.ts'
import { registerAccounts } from './registry.ts'

/**
 * Stores another order of the accounts; the first becomes the primary one. Nothing changes here when the server
 * refuses.
 */
export const reorderAccounts = async (
  mailbox: MailboxContext,
  accountIds: readonly string[],
): Promise<void> => {
  const isSameSession = captureSessionLease(mailbox)
  await mailbox.api.reorderAccounts(accountIds)
  if (!isSameSession()) return
  mailbox.api.clearAccountOrderCache()
  registerAccounts(mailbox, sortAccountsByOrder(listKnownAccounts(mailbox), accountIds))
  mailbox.sendToRenderers('mail', 'onAccountsUpdated', { accounts: listKnownAccounts(mailbox) })
  // This refresh brings the new primary marks, and outlasts a list in the old order that is still on its way.
  void refreshAccountsFromServer(mailbox, { force: true, reason: 'accounts-reordered' })
}
