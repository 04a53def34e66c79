// Whoever has no mailbox yet is led to connect one.

import { computed, type Ref, watch } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import type { ShellMode } from '#renderer/core/shell-host.ts'
import { requestSettings } from '#renderer/core/shell-requests.ts'
import { sendEvent } from '#renderer/core/telemetry/send-event.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { useEmailStore } from '#renderer/mail/store/email/email-store.ts'

type EmailStore = Pick<
  ReturnType<typeof useEmailStore>,
  'accounts' | 'accountsInitialized' | 'accountsServerConfirmed' | 'addAccountPending' | 'oauthBindPending'
>

const log = getLogger('Shell')

/** These stay within reach without a mailbox. The agent helps to connect the first one. */
const FREE_MODES: readonly ShellMode[] = ['onboarding', 'calendar', 'referral', 'catch']

export const useOnboarding = (store: EmailStore, activeMode: Ref<ShellMode>) => {
  /** An empty list means nothing until the backend has confirmed it: a failed load is empty too. */
  const isRosterKnown = computed(
    () => store.accountsInitialized && (store.accounts.length > 0 || store.accountsServerConfirmed),
  )
  const isDue = computed(() => isRosterKnown.value && store.accounts.length === 0)

  watch(isDue, due => {
    if (due) activeMode.value = 'onboarding'
    else if (activeMode.value === 'onboarding') activeMode.value = 'mail'
  })
  watch(activeMode, mode => {
    if (isDue.value && !FREE_MODES.includes(mode)) activeMode.value = 'onboarding'
  })

  const pickProvider = async (provider: 'google' | 'outlook', loginHint?: string): Promise<void> => {
    const startedAt = performance.now()
    try {
      await useMail().addAccount(provider, loginHint ? { loginHint } : undefined)
      const durationMs = Math.round(performance.now() - startedAt)
      sendEvent('onboarding_account_connected', { provider, duration_ms: durationMs })
    } catch (error) {
      log.error('[Shell] onboarding addAccount failed', error)
      const reason = error instanceof MailIpcError ? (error.code ?? 'ipc_error') : 'unknown'
      sendEvent('onboarding_failed', { provider, reason })
    }
  }

  const inputs = computed(() => ({
    pending: store.oauthBindPending,
    awaitingBrowser: store.addAccountPending !== null,
    onSelectProvider: pickProvider,
    onSelectImapSmtp: () => requestSettings('accounts', { addMailbox: { mailProvider: undefined } }),
  }))

  return { isDue, isRosterKnown, inputs }
}
