// The user's own photo, for mail that they have sent.

import { bareAddressOf } from '#shared/mail/addresses.ts'
import { selfIdentityAddresses } from '#shared/mail/identities.ts'
import type { Account } from '#shared/types/account.ts'

/** Maps a bare address to the address of a photo. */
export type SelfAvatarIndex = ReadonlyMap<string, string>

export const buildSelfAvatarIndex = (accounts: readonly Account[]): SelfAvatarIndex => {
  const index = new Map<string, string>()
  const add = ({ avatar, isShared }: Account, addresses: readonly (string | null)[]) => {
    const photoUrl = avatar?.trim()
    if (isShared || !photoUrl) return
    for (const address of addresses.map(bareAddressOf))
      if (address && !index.has(address)) index.set(address, photoUrl)
  }
  // An account's own addresses come first, or it would get the photo of another account that has its address as an
  // alias.
  for (const account of accounts) add(account, [account.email, account.displayEmail])
  for (const account of accounts) add(account, selfIdentityAddresses(account))
  return index
}

export const selfAvatarFor = (index: SelfAvatarIndex, from: string | null | undefined): string | null =>
  index.get(bareAddressOf(from)) ?? null
