// Which accounts are asked how much they have snoozed, and how the answers join what is known.

import type { Account } from '#shared/types/account.ts'
import { supportsHostedMailState } from './account-rules.ts'

type ProbeScope = Readonly<{
  /** Exactly these, also when they are known. */
  accountIds?: readonly string[]
  /** Are being asked already. */
  pending?: ReadonlySet<string>
}>

export const selectSnoozedProbeTargets = (
  accounts: readonly Account[],
  knownIds: ReadonlySet<string>,
  { accountIds, pending }: ProbeScope = {},
): readonly Account[] =>
  accounts
    .filter(supportsHostedMailState)
    .filter(({ id }) => (accountIds ? accountIds.includes(id) : !knownIds.has(id) && !pending?.has(id)))

/** An account whose answer is null keeps its count, and one that is gone loses it. */
export const mergeSnoozedCounts = (
  previous: ReadonlyMap<string, number>,
  results: Iterable<readonly [accountId: string, count: number | null]>,
  presentIds: ReadonlySet<string>,
): ReadonlyMap<string, number> => {
  const merged = new Map<string, number>()
  for (const [accountId, count] of [...previous, ...results])
    if (presentIds.has(accountId) && typeof count === 'number') merged.set(accountId, count)
  return merged
}
