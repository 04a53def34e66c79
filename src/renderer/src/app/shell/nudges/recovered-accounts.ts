type AccountState = 'healthy' | 'broken'

type TrackedToast = Readonly<{ toastId: string; wasSeenBroken: boolean }>

/** A toast that tells of a broken mailbox goes by itself once that mailbox works again. */
export const createRecoveredAccountToasts = (dismissToast: (toastId: string) => void) => {
  const toasts = new Map<string, TrackedToast>()
  return {
    /** Of two toasts about one mailbox only the newer one stays. */
    track(accountId: string, toastId: string): void {
      const earlier = toasts.get(accountId)
      if (earlier && earlier.toastId !== toastId) dismissToast(earlier.toastId)
      toasts.set(accountId, { toastId, wasSeenBroken: false })
    },
    sweep(stateOf: (accountId: string) => AccountState): void {
      for (const [accountId, { toastId, wasSeenBroken }] of toasts) {
        if (stateOf(accountId) !== 'healthy') toasts.set(accountId, { toastId, wasSeenBroken: true })
        else if (wasSeenBroken) {
          toasts.delete(accountId)
          dismissToast(toastId)
        }
      }
    },
  }
}
