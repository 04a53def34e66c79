// Lists the connected accounts that do not work until the user acts. Banner, toast and promotions all follow this one
// list.

import { useIntervalFn } from '@vueuse/core'
import { type ComputedRef, computed, shallowRef } from 'vue'
import { accountNeedsAttention } from '#renderer/mail/account-rules.ts'
import { useProviderHealth } from '#renderer/mail/provider-health.ts'
import type { Account } from '#shared/types/account.ts'
import { INVALID_CERTIFICATE } from '#shared/types/mail-events.ts'

/**
 * How long an invalid certificate may last before the user is told. In a train or a hotel, the network's own page
 * replaces every server until the user has signed in there.
 */
const PASSING_MS = 5 * 60_000
const CLOCK_TICK_MS = 30_000

export type AccountIssue = Readonly<{
  account: Account
  reason: 'needs_reauth' | 'suspended' | 'disconnected' | 'untrusted_server'
}>

export type AccountAttention = Readonly<{
  /** The issues, in the order of the accounts. */
  issues: ComputedRef<readonly AccountIssue[]>
  /** A text that changes with the issues; empty when there are none. */
  issuesKey: ComputedRef<string>
}>

export const useAccountAttention = (accounts: () => readonly Account[]): AccountAttention => {
  const { degraded } = useProviderHealth()
  const now = shallowRef(Date.now())
  /**
   * Since when the computer has neither slept nor been without a network. A fault counts only from then on, as nobody
   * was there before to see it end.
   */
  let watchedSince = 0
  useIntervalFn(() => {
    const time = Date.now()
    const hasPaused = !navigator.onLine || time - now.value > 3 * CLOCK_TICK_MS
    // An issue that is shown already stays, or it would be news again after each sleep.
    if (hasPaused && !issues.value.some(({ reason }) => reason === 'untrusted_server')) watchedSince = time
    now.value = time
  }, CLOCK_TICK_MS)
  const isUntrusted = ({ id }: Account): boolean =>
    degraded.value.some(
      ({ accountId, reason, since }) =>
        accountId === id &&
        reason === INVALID_CERTIFICATE &&
        now.value - Math.max(since, watchedSince) > PASSING_MS,
    )
  const issues = computed(() =>
    accounts().flatMap((account): AccountIssue[] => {
      if (accountNeedsAttention(account)) return [{ account, reason: reasonOf(account) }]
      return isUntrusted(account) ? [{ account, reason: 'untrusted_server' }] : []
    }),
  )
  const issuesKey = computed(() =>
    issues.value.map(({ account, reason }) => `${account.id} ${reason}`).join('\n'),
  )
  return { issues, issuesKey }
}

const reasonOf = ({ needsReauth, suspended }: Account): AccountIssue['reason'] => {
  if (needsReauth) return 'needs_reauth'
  return suspended ? 'suspended' : 'disconnected'
}
