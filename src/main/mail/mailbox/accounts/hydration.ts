// Reads the accounts from the database, which are known before the server has answered.

import { parseAccount } from '#main/mail-api/wire/account.ts'
import type { Account } from '#shared/types/account.ts'
import type { MailboxContext } from '../mailbox-context.ts'

/**
 * Fills the registry only. The sync manager and the queue do not exist yet, and get the accounts at the first
 * registration.
 */
export const _hydrateAccountsFromStorage = async (mailbox: MailboxContext): Promise<readonly Account[]> => {
  const accounts = await _listStoredAccounts(mailbox)
  if (accounts.length > 0) mailbox.accounts = new Map(accounts.map(account => [account.id, account]))
  return accounts
}

/** Includes accounts that the server has forgotten, until their mail is deleted. */
export const _listStoredAccounts = async ({ storage }: MailboxContext): Promise<readonly Account[]> => {
  const rows = (await storage?.getAccounts()) ?? []
  return rows.flatMap(row => parseAccount(row) ?? []).filter(({ id }) => id)
}

/** Finds also an account that the server has forgotten, and that has therefore left the registry. */
export const _findPersistedAccountId = async (
  { storage, log }: MailboxContext,
  email: string,
  platform: string,
): Promise<string | null> => {
  try {
    const rows = (await storage?.getAccounts()) ?? []
    const match = rows.find(
      row => row.id && row.email === email && row.platform?.toLowerCase() === platform.toLowerCase(),
    )
    return match?.id ?? null
  } catch (error) {
    log.warn('findPersistedAccountId failed', { reason: error })
    return null
  }
}
