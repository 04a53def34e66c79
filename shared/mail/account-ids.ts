import { textOf } from '#shared/outside-values.ts'
import type { Account } from '#shared/types/account.ts'

export type ProviderKind = 'gmail' | 'outlook' | 'imap'

/** Includes the other names that the server and the sign-in pages have for the providers. */
const PROVIDER_KINDS: ReadonlyMap<string, ProviderKind> = new Map([
  ['gmail', 'gmail'],
  ['google', 'gmail'],
  ['outlook', 'outlook'],
  ['microsoft', 'outlook'],
  ['imap', 'imap'],
])

const ACCOUNT_ID = /^(gmail|outlook|imap)-/i

export const canonicalPlatform = (platform: string | null | undefined): ProviderKind | null =>
  PROVIDER_KINDS.get(textOf(platform).trim().toLowerCase()) ?? null

/** Gmail has labels instead of folders, and the application does not create those. */
export const supportsFolderCreation = ({ platform }: Pick<Account, 'platform'>): boolean =>
  canonicalPlatform(platform) === 'outlook' || canonicalPlatform(platform) === 'imap'

export const providerKindFromAccountId = (accountId: string | null | undefined): ProviderKind | 'unknown' =>
  canonicalPlatform(ACCOUNT_ID.exec(textOf(accountId))?.[1]) ?? 'unknown'

export const isImapAccountId = (accountId: string | null | undefined): boolean =>
  providerKindFromAccountId(accountId) === 'imap'

export const isOutlookAccountId = (accountId: string | null | undefined): boolean =>
  providerKindFromAccountId(accountId) === 'outlook'

export const imapAccountIdOf = (address: string): string => `imap-${address.trim().toLowerCase()}`

/** Returns the address at the end of an account id, or an empty text for anything else. */
export const accountEmailFromAccountId = (accountId: string | null | undefined): string => {
  const id = textOf(accountId)
  return ACCOUNT_ID.test(id) ? id.slice(id.indexOf('-') + 1) : ''
}

/** Returns the address by which people know an account. */
export const accountDisplayEmail = (
  account: Partial<Pick<Account, 'email' | 'displayEmail'>> | null | undefined,
): string => textOf(account?.displayEmail).trim() || textOf(account?.email).trim()
