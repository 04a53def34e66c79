// The texts in the row of a connected account.

import { avatarInitials } from '#renderer/core/avatar-initials.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { accountRowSubEmail } from '#renderer/mail/account-rules.ts'
import { accountDisplayEmail, canonicalPlatform } from '#shared/mail/account-ids.ts'
import type { Account } from '#shared/types/account.ts'

const AVATAR_COLORS = ['#2563eb', '#10b981', '#f59e0b', '#ef4444', '#8b5cf6', '#06b6d4'] as const

const isImap = ({ platform }: Account): boolean => canonicalPlatform(platform) === 'imap'

export const connectedAccountLabel = (account: Account): string =>
  (!isImap(account) && account.name) || accountDisplayEmail(account)

/** Returns the provider's name, or an empty text for an unknown one. */
export const accountProviderLabel = ({ platform }: Account): string => {
  const kind = canonicalPlatform(platform)
  return kind ? i18n.global.t(`settings.accounts.platformLabel.${kind}`) : ''
}

/** Returns the parts of the line under the label. */
export const accountSubParts = (account: Account): readonly string[] =>
  [
    accountRowSubEmail(connectedAccountLabel(account), accountDisplayEmail(account)),
    accountProviderLabel(account),
  ].filter(Boolean)

export const connectedAccountInitials = (account: Account): string =>
  avatarInitials(accountDisplayEmail(account), isImap(account) ? '' : account.name)

/** Returns a colour that is always the same for an address. */
export const accountAvatarColor = (address: string): string => {
  let hash = 0
  for (const character of address) hash = (hash * 31 + character.charCodeAt(0)) >>> 0
  return AVATAR_COLORS[hash % AVATAR_COLORS.length] ?? AVATAR_COLORS[0]
}
