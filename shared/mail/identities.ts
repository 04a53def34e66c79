// The names and addresses under which the owner of an account sends, and the addresses that are their own.

import { listOf, textOf } from '#shared/outside-values.ts'
import type { Account, SendAsIdentity } from '#shared/types/account.ts'
import { canonicalPlatform } from './account-ids.ts'
import { bareAddressOf } from './addresses.ts'

type NamedAccount = Pick<Account, 'name' | 'platform' | 'senderName'>

type OwnAddresses = Partial<
  Pick<Account, 'email' | 'displayEmail' | 'platform' | 'sendAs' | 'selfAddresses' | 'oauthLoginAliases'>
>

/**
 * Returns the sender's name for a message. The provider's own account name serves last, and never for IMAP,
 * where it is the provider's.
 */
export const identityDisplayName = (
  identity: Pick<SendAsIdentity, 'displayName'> | null | undefined,
  isPrimary: boolean,
  account: NamedAccount,
): string => {
  const ownName = textOf(identity?.displayName).trim()
  const senderName = textOf(account?.senderName).trim()
  if (!isPrimary) return ownName || senderName
  const isImap = canonicalPlatform(account?.platform) === 'imap'
  return senderName || ownName || (isImap ? '' : textOf(account?.name).trim())
}

/**
 * Returns the addresses at which the owner receives and sends as themself, in their own spelling. Newer
 * servers say who owns an address. Without that, only a verified address of an Outlook account counts:
 * elsewhere it may be a colleague's.
 */
export const deriveSelfAddresses = (account: OwnAddresses | null | undefined): readonly string[] => {
  const { selfAddresses, oauthLoginAliases } = account ?? {}
  const identities = listOf(account?.sendAs).filter(({ source }) => source !== 'group')
  const reportsOwnership =
    selfAddresses != null ||
    oauthLoginAliases != null ||
    listOf(account?.sendAs).some(({ ownedByPrincipal }) => ownedByPrincipal !== undefined)
  const isOwn = (identity: SendAsIdentity): boolean =>
    reportsOwnership
      ? identity.ownedByPrincipal === 'owned'
      : identity.verified && canonicalPlatform(account?.platform) === 'outlook'

  const spellings = new Map<string, string>()
  const candidates = [
    ...listOf(selfAddresses),
    ...listOf(oauthLoginAliases),
    ...identities.filter(isOwn).map(({ address }) => address),
  ]
  for (const candidate of candidates) {
    const address = bareAddressOf(candidate)
    if (address && !spellings.has(address)) spellings.set(address, candidate.trim())
  }
  return spellings.size > 0 ? [...spellings.values()] : [textOf(account?.email).trim()].filter(Boolean)
}

/** Returns those addresses and the account's own two, in the form in which addresses are compared. */
export const selfIdentityAddresses = (account: OwnAddresses | null | undefined): readonly string[] => {
  const addresses = [...deriveSelfAddresses(account), account?.email, account?.displayEmail]
  return [...new Set(addresses.map(bareAddressOf))].filter(Boolean)
}
