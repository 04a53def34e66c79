import { type ComputedRef, computed } from 'vue'
import type { Account } from '#shared/types/account.ts'
import { useAccountsStore } from './store/accounts.ts'

/**
 * Keeps accounts current that a component was given once: the user may have chosen another default sender since, or
 * have switched the promotional line off.
 */
export const useCurrentAccounts = (listed: () => readonly Account[]): ComputedRef<readonly Account[]> => {
  const roster = useAccountsStore()
  return computed(() =>
    listed().map(account => roster.accounts.find(({ id }) => id === account.id) ?? account),
  )
}
