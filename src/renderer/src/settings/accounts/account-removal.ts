// Removes an account. The backend's answer can be lost, so a failed removal stays open until its outcome is known: the
// next press only checks again, or asks a second time when the account is known to be still there.

import { ref, shallowRef } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { Account } from '#shared/types/account.ts'

type RemovalFailure = 'removeStillPresent' | 'removeUnconfirmed' | 'removeFailed'

const FAILURES: ReadonlyMap<string | undefined, RemovalFailure> = new Map([
  ['account-remove-still-present', 'removeStillPresent'],
  ['account-remove-unconfirmed', 'removeUnconfirmed'],
])

const log = getLogger('Settings')

export const useAccountRemoval = () => {
  const accountToRemove = shallowRef<Account | null>(null)
  const removeBusy = ref(false)
  /** Why the last attempt has failed. */
  const removeFailure = ref<RemovalFailure | null>(null)

  const ask = (account: Account | null): void => {
    // A user who closes the question would never learn that a running removal has failed.
    if (removeBusy.value) return
    accountToRemove.value = account
    removeFailure.value = null
  }

  const performRemoveAccount = async (): Promise<void> => {
    const account = accountToRemove.value
    if (!account || removeBusy.value) return
    const { email, platform } = account
    const retryConfirmed = removeFailure.value === 'removeStillPresent'
    removeBusy.value = true
    removeFailure.value = null
    try {
      await useMail().removeAccount({ email, platform, retryConfirmed })
      accountToRemove.value = null
    } catch (error) {
      log.error('[Settings] removeAccount failed', error)
      removeFailure.value =
        FAILURES.get(error instanceof MailIpcError ? error.code : undefined) ?? 'removeFailed'
    } finally {
      removeBusy.value = false
    }
  }

  return {
    accountToRemove,
    removeBusy,
    removeFailure,
    askToRemove: (account: Account): void => ask(account),
    cancelRemoval: (): void => ask(null),
    performRemoveAccount,
  }
}

export type AccountRemoval = ReturnType<typeof useAccountRemoval>
