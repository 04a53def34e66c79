/**
 * Tells whether a writer may still write for an account: true until the account is removed, and false for good after
 * that, also when it is added again.
 */
export type AccountLease = () => boolean

/** Lets a writer notice that its account was removed while it waited. */
export const createAccountLeases = () => {
  const generations = new Map<string, number>()
  const removedAccounts = new Set<string>()
  const startGeneration = (accountId: string) =>
    generations.set(accountId, (generations.get(accountId) ?? 0) + 1)

  return {
    captureAccountLease(accountId: string): AccountLease {
      const generation = generations.get(accountId)
      return () => !removedAccounts.has(accountId) && generations.get(accountId) === generation
    },

    invalidateAccount(accountId: string): void {
      removedAccounts.add(accountId)
    },

    /** The leases of an account that was never removed stay valid. */
    registerAccount(accountId: string): void {
      if (removedAccounts.delete(accountId)) startGeneration(accountId)
    },

    isAccountRemoved: (accountId: string): boolean => removedAccounts.has(accountId),
  }
}
