// Selects the accounts to ask for the number of their snoozed conversations, and merges their answers into the known
// numbers.

import type { Account } from '#shared/types/account.ts'
import { supportsHostedMailState } from './account-rules.ts'

type ProbeScope = Readonly<{
  /** Asks exactly these accounts, also when their numbers are known. */
  accountIds?: readonly string[]
  /** The accounts that are being asked already. */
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

/** An account whose answer is null keeps its count. One that was removed loses it. */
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
