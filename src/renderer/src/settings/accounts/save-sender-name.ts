// Saves the names under which the connected accounts send. The server keeps them, and they come back with the accounts.

import { ref } from 'vue'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { Account } from '#shared/types/account.ts'

const reasonOf = (error: unknown): string =>
  error instanceof MailIpcError ? String(error.status ?? error.code ?? 'ipc_error') : 'unknown'

export const useSenderNames = () => {
  const { track } = useTracking()
  const user = useUserScope()
  const isSameUser = user.fence()
  const senderNameBusyAccountId = ref<string | null>(null)

  /** Saves the name of an account. An empty text clears it. */
  const saveSenderName = async ({ id, platform }: Account, name: string): Promise<void> => {
    // A field that is unmounted with the settings saves what it holds, also at a sign-out.
    if (!isSameUser()) return
    const properties = { platform, cleared: String(name === '') }
    senderNameBusyAccountId.value = id
    const tellFailure = user.prepareFailure()
    track('settings_sender_name_save_started', properties)
    try {
      await useMail().setSenderName(id, name || null)
      track('settings_sender_name_save_succeeded', properties)
    } catch (error) {
      track('settings_sender_name_save_failed', { ...properties, reason: reasonOf(error) })
      tellFailure('settings.accounts.senderName.saveFailed')
    } finally {
      // Another account may have got its name meanwhile.
      if (senderNameBusyAccountId.value === id) senderNameBusyAccountId.value = null
    }
  }

  return { senderNameBusyAccountId, saveSenderName }
}
