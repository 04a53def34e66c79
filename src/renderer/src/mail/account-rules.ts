// What screens want to know about one account.

import { i18n } from '#renderer/core/i18n/i18n.ts'
import { canonicalPlatform } from '#shared/mail/account-ids.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import { isAccountAgnosticFolderId } from '#shared/mail/folder-ids.ts'
import { findFolderByKey, flattenAccountFolders } from '#shared/mail/folder-tree.ts'
import { imapUnsupportedCodeOf } from '#shared/mail/refusals.ts'
import type { Account } from '#shared/types/account.ts'

type WithPlatform = Pick<Account, 'platform'>

/** True while the account does not work until the user acts. A missing permission alone does not count. */
export const accountNeedsAttention = (account: Account): boolean =>
  account.needsReauth || account.suspended || account.isConnected === false

/** The one account of a user who has only one: for that user the view of all accounts is that account's. */
export const findOnlyAccount = (accounts: readonly Account[]): Account | null =>
  accounts.length === 1 ? (accounts[0] ?? null) : null

type MailScope = 'email' | 'calendar' | 'contacts'

/** The permissions that an account has not granted. A shared mailbox has none of its own. */
export const missingMailScopes = (
  account: Pick<Account, 'isShared' | 'hasEmailScope' | 'hasCalendarScope' | 'hasContactsScope'>,
): readonly MailScope[] => {
  if (account.isShared) return []
  return [
    ...(account.hasEmailScope === false ? (['email'] as const) : []),
    ...(account.hasCalendarScope ? [] : (['calendar'] as const)),
    ...(account.hasContactsScope ? [] : (['contacts'] as const)),
  ]
}

export const accountNeedsAuth = (account: Account): boolean => missingMailScopes(account).length > 0

/** The permissions to ask the provider for: always mail, and of the rest what is missing. */
export const buildIncrementalOauthScopes = (platform: string, missing: readonly MailScope[]): string => {
  const names =
    platform === 'google'
      ? { email: 'gmail', calendar: 'calendar', contacts: 'contacts_readonly' }
      : { email: 'email', calendar: 'calendar', contacts: 'contacts' }
  const others = (['calendar', 'contacts'] as const).filter(scope => missing.includes(scope))
  return (['email', ...others] as const).map(scope => names[scope]).join(',')
}

/** The second line of an account's row. Empty where the first line is the address already. */
export const accountRowSubEmail = (label: string, displayEmail: string): string =>
  sameEmail(label, displayEmail) ? '' : displayEmail

/** The provider that signs the account in. Null for an account with a password. */
export const mailProviderForAccount = (
  account: WithPlatform | null | undefined,
): 'google' | 'outlook' | null => {
  const kind = canonicalPlatform(account?.platform)
  if (kind === 'gmail') return 'google'
  return kind === 'outlook' ? kind : null
}

const RECONNECT_PLATFORMS = ['gmail', 'outlook', 'imap'] as const

/** Reads the platform that a link names, in any letter case. Null for anything else. */
export const parseReconnectPlatform = (platform: string): (typeof RECONNECT_PLATFORMS)[number] | null =>
  RECONNECT_PLATFORMS.find(known => known === platform.trim().toLowerCase()) ?? null

export const matchAccountForReconnect = (
  accounts: readonly Account[],
  email: string,
  platform: string,
): Account | null => {
  const kind = parseReconnectPlatform(platform)
  if (!kind || email.trim() === '') return null
  return (
    accounts.find(
      account => canonicalPlatform(account.platform) === kind && sameEmail(account.email, email),
    ) ?? null
  )
}

const PROVIDER_NAMES = { gmail: 'Gmail', outlook: 'Outlook', imap: 'IMAP' } as const

export const providerDisplayName = (platform: string | null | undefined): string => {
  const kind = canonicalPlatform(platform)
  return kind ? PROVIDER_NAMES[kind] : i18n.global.t('mail.providerHealth.unknownProvider')
}

/** Whether the backend keeps the scheduled sends and snoozes of this account. */
export const supportsHostedMailState = ({ platform }: WithPlatform): boolean =>
  canonicalPlatform(platform) !== null

/** Prefers the count of the cache: it is newer than that of the folder tree. */
export const inboxUnreadForAccount = (
  account: Account,
  inboxUnreadByAccount: ReadonlyMap<string, number>,
): number => inboxUnreadByAccount.get(account.id) ?? findFolderByKey(account, 'inbox')?.unreadCount ?? 0

/** Whether a view of this folder still means something in the account. */
export const accountOwnsFolderId = (
  account: Pick<Account, 'folders'> | null | undefined,
  folderId: string | null | undefined,
): boolean =>
  isAccountAgnosticFolderId(folderId) ||
  flattenAccountFolders(account?.folders).some(({ id, wellKnownName }) =>
    [id, wellKnownName].some(name => name?.toLowerCase() === folderId?.toLowerCase()),
  )

/** The message for an operation that an IMAP server cannot do. Null for every other failure. */
export const imapUnsupportedI18nKey = (error: unknown): string | null =>
  imapUnsupportedCodeOf(error) && 'mail.toast.imapUnsupported'
