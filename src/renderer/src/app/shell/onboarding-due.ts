// Leads a user without an account to connect one.

import { computed, type Ref, watch } from 'vue'
import { getLogger } from '#renderer/core/logger.ts'
import type { ShellMode } from '#renderer/core/shell-host.ts'
import { requestSettings } from '#renderer/core/shell-requests.ts'
import { track } from '#renderer/core/telemetry/use-tracking.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { waitUntilBrowserShows } from '#renderer/mail/browser-start.ts'
import { MailIpcError } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import type { useEmailStore } from '#renderer/mail/store/email/email-store.ts'

type EmailStore = Pick<
  ReturnType<typeof useEmailStore>,
  'accounts' | 'accountsInitialized' | 'accountsServerConfirmed' | 'addAccountPending' | 'oauthBindPending'
>

type Provider = 'google' | 'outlook'

const LAUNCH_FAILED = 'settings.accounts.oauthNetworkError'

const log = getLogger('Shell')

/** The modes that can be used without an account. The agent helps to connect the first one. */
const FREE_MODES: readonly ShellMode[] = ['onboarding', 'calendar', 'referral', 'catch']

export const useOnboarding = (store: EmailStore, activeMode: Ref<ShellMode>) => {
  /**
   * Whether the list of accounts is known. An empty one says nothing until the backend has confirmed it: a failed load
   * is empty too.
   */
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

  const user = useUserScope()
  let openingPageOf: Provider | null = null

  const pickProvider = async (provider: Provider, loginHint?: string): Promise<void> => {
    // A double click would open two pages, of which only the second adds the account.
    if (openingPageOf === provider) return
    openingPageOf = provider
    const tellFailure = user.prepareFailure()
    const startedAt = performance.now()
    try {
      await useMail().addAccount(provider, loginHint ? { loginHint } : undefined)
      const durationMs = Math.round(performance.now() - startedAt)
      track('onboarding_account_connected', { provider, duration_ms: durationMs })
      await waitUntilBrowserShows()
    } catch (error) {
      log.error('[Shell] onboarding addAccount failed', error)
      const reason = error instanceof MailIpcError ? (error.code ?? 'ipc_error') : 'unknown'
      track('onboarding_failed', { provider, reason })
      tellFailure(LAUNCH_FAILED)
    } finally {
      if (openingPageOf === provider) openingPageOf = null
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
