// Tells the user of accounts that no longer work, in the banner and, when that changes, in a toast. Both repair an
// account with one click.

import { computed, reactive, watch } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { isolate } from '#renderer/core/i18n/isolate.ts'
import { requestSettings } from '#renderer/core/shell-requests.ts'
import { dismissToast, type ToastSpec } from '#renderer/core/toasts.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { mailProviderForAccount } from '#renderer/mail/account-rules.ts'
import { useAccountsStore } from '#renderer/mail/store/accounts.ts'
import { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import { accountDisplayEmail } from '#shared/mail/account-ids.ts'
import type { Account } from '#shared/types/account.ts'
import type { AccountAttention } from './account-attention.ts'
import { provideAccountStatus } from './account-status.ts'
import { useReconnect } from './reconnect.ts'

const NAMED_ACCOUNTS = 3

const { t } = i18n.global

export const useAccountNotices = ({ issues, issuesKey }: AccountAttention) => {
  const roster = useAccountsStore()
  const emailStore = useEmailStore()
  const user = useUserScope()
  const isSameUser = user.fence()
  const accountToasts = createRecoveredAccountToasts(dismissToast)
  /** Accounts that the user is repairing, and therefore knows to be broken. */
  const underRepair = new Set<string>()

  const isBroken = (accountId: string): boolean =>
    issues.value.some(({ account }) => account.id === accountId)
  const sweepToasts = () => accountToasts.sweep(id => (isBroken(id) ? 'broken' : 'healthy'))

  const showToastAbout = (accounts: readonly Account[], toast: ToastSpec): void => {
    if (!isSameUser()) return
    const toastId = user.showToast(toast)
    for (const { id } of accounts) accountToasts.track(id, toastId)
    sweepToasts()
  }

  const reconnect = useReconnect({
    accounts: () => roster.accounts,
    accountsLoaded: roster.ensureLoaded,
    // Only failures come here: nobody signs in to that account now, and the next news of it counts again.
    notify: (account, toast) => {
      underRepair.delete(account.id)
      showToastAbout([account], toast)
    },
    onLaunch: ({ id }) => underRepair.add(id),
  })

  /** The broken account if there is only one. Several are repaired from their list in the settings. */
  const soleAccount = computed(() => (issues.value.length === 1 ? issues.value[0]?.account : undefined))
  const opensBrowser = computed(() => mailProviderForAccount(soleAccount.value) !== null)
  const message = computed(() => {
    const sentences = [
      ['mail.accountStatus.message', issues.value.filter(({ reason }) => reason !== 'untrusted_server')],
      [
        'mail.accountStatus.untrustedServer',
        issues.value.filter(({ reason }) => reason === 'untrusted_server'),
      ],
    ] as const
    return sentences
      .filter(([, told]) => told.length > 0)
      .map(([key, told]) => t(key, { email: listAddresses(told) }))
      .join(' ')
  })
  const action = computed(() => ({
    label: t(opensBrowser.value ? 'mail.accountStatus.reconnectAction' : 'mail.accountStatus.reviewAction'),
    onClick: () =>
      soleAccount.value ? reconnect.reconnectAccount(soleAccount.value) : requestSettings('accounts'),
  }))

  provideAccountStatus(
    reactive({
      visible: computed(() => issues.value.length > 0),
      title: computed(() => t('mail.accountStatus.title', issues.value.length)),
      message,
      primaryLabel: computed(() => action.value.label),
      primaryIcon: computed(() => (opensBrowser.value ? 'refresh' : 'settings')),
      primaryBusy: computed(() => reconnect.busyAccountId.value !== null),
      showSettingsAction: opensBrowser,
      onPrimary: () => void action.value.onClick(),
      onSettings: () => requestSettings('accounts'),
    }),
  )

  /** The issues that the user knows of. What was broken when the accounts were first known is left to the banner. */
  let toldKey: string | undefined
  watch(
    [issuesKey, () => roster.accountsInitialized] as const,
    ([key, isInitialized]) => {
      const isNews = toldKey !== undefined && key !== '' && key !== toldKey
      toldKey = isInitialized ? key : undefined
      if (!isInitialized || !isNews) return
      const accounts = issues.value.map(({ account }) => account)
      if (accounts.some(({ id }) => underRepair.has(id))) {
        for (const { id } of accounts) underRepair.delete(id)
        return
      }
      showToastAbout(accounts, {
        tone: 'warn',
        text: message.value,
        duration: 6000,
        logKey: 'mail.accountStatus.needsAttention',
        action: action.value,
      })
    },
    { immediate: true },
  )

  // Such an account is not listed as broken: a new sign-in would be refused like the old one.
  user.listen(main =>
    main.mail?.onOpsReauthNeeded(({ email, blockReason }) => {
      if (blockReason !== 'tenant_resource_disabled') return
      user.showToast({
        tone: 'warn',
        text: t('mail.accountStatus.title', 1),
        subtext: t('calendar.orgBlockedBody', { providers: isolate(email) }),
        subtextLines: 3,
        duration: 0,
        logKey: 'mail.accountStatus.blockedByAdministrator',
      })
    }),
  )

  watch(issuesKey, sweepToasts)
  // Until the user is back from the browser, the account can seem healthy and broken again.
  watch(
    () => emailStore.addAccountPending,
    provider => provider === null && underRepair.clear(),
  )

  return reconnect
}

type AccountState = 'healthy' | 'broken'

type TrackedToast = Readonly<{ toastId: string; wasSeenBroken: boolean }>

/** Removes a toast about a broken account once the account works again. */
const createRecoveredAccountToasts = (dismissToast: (toastId: string) => void) => {
  const toasts = new Map<string, TrackedToast>()
  return {
    /** Remembers a toast about an account, and removes an older one. */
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

const listAddresses = (issues: AccountAttention['issues']['value']): string => {
  const addresses = issues.map(({ account }) => isolate(accountDisplayEmail(account)))
  const others = addresses.length - NAMED_ACCOUNTS
  const named =
    others > 0 ? [...addresses.slice(0, NAMED_ACCOUNTS), t('mail.accountStatus.more', others)] : addresses
  return new Intl.ListFormat(i18n.global.locale.value).format(named)
}
