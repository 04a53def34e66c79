// Which connected mailboxes do not work until the user acts. Banner, toast and promotions all follow this one list.

import { type ComputedRef, computed } from 'vue'
import { accountNeedsAttention } from '#renderer/mail/account-rules.ts'
import { useProviderHealth } from '#renderer/mail/provider-health.ts'
import type { Account } from '#shared/types/account.ts'
import { INVALID_CERTIFICATE } from '#shared/types/mail-events.ts'

export type AccountIssue = Readonly<{
  account: Account
  reason: 'needs_reauth' | 'suspended' | 'disconnected' | 'untrusted_server'
}>

export type AccountAttention = Readonly<{
  /** In the order of the mailboxes. */
  issues: ComputedRef<readonly AccountIssue[]>
  /** Changes with the issues; empty when there are none. */
  issuesKey: ComputedRef<string>
}>

export const useAccountAttention = (accounts: () => readonly Account[]): AccountAttention => {
  const { degraded } = useProviderHealth()
  const isUntrusted = ({ id }: Account): boolean =>
    degraded.value.some(({ accountId, reason }) => accountId === id && reason === INVALID_CERTIFICATE)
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
