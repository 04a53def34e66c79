// Tells which senders are the user, and whether the user has replied in a conversation.

import { normalizeOwnAddress } from '#shared/mail/addresses.ts'
import { listOf } from '#shared/outside-values.ts'
import type { Account, SendAsIdentity } from '#shared/types/account.ts'

export type ThreadMember = Readonly<{ from: string | null; date: string | null; isDraft: boolean }>

/** Returns the addresses under which an account writes, as `normalizeOwnAddress` gives them. */
export const buildOwnIdentitySet = (
  account: Pick<Account, 'email' | 'sendAs'> | null | undefined,
): ReadonlySet<string> => {
  const identities = listOf(account?.sendAs).filter(isOwnIdentity)
  const addresses = [account?.email, ...identities.map(({ address }) => address)]
  return new Set(addresses.map(normalizeOwnAddress).filter(Boolean))
}

/** True once the user has written after somebody else, whoever wrote last. */
export const hasRepliedInThread = (
  members: readonly (ThreadMember | null | undefined)[] | null | undefined,
  ownIdentities: ReadonlySet<string>,
): boolean => {
  let newestOwn = Number.NEGATIVE_INFINITY
  let oldestForeign = Number.POSITIVE_INFINITY
  for (const member of listOf(members)) {
    if (!member || member.isDraft) continue
    const sender = normalizeOwnAddress(member.from)
    const time = memberTime(member.date)
    if (!sender || time === null) continue
    if (ownIdentities.has(sender)) newestOwn = Math.max(newestOwn, time)
    else oldestForeign = Math.min(oldestForeign, time)
  }
  return newestOwn > oldestForeign
}

const isOwnIdentity = ({ source, verified, learnedOutcome }: SendAsIdentity): boolean =>
  source === 'group'
    ? verified !== false && learnedOutcome !== 'denied'
    : source === 'primary' || source === 'alias'

const memberTime = (date: string | null | undefined): number | null => {
  const time = Date.parse(date ?? '')
  return Number.isNaN(time) ? null : time
}
