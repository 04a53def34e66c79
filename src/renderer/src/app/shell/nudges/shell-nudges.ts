// Starts the small helpers of the signed-in window, each of which watches something and sometimes tells the user. They
// end with the window's component.

import { watch } from 'vue'
import type { ShellHost } from '#renderer/core/shell-host.ts'
import type { useEmailStore } from '#renderer/mail/store/email/email-store.ts'
import { useAugustCampaignStore } from '#renderer/promotions/campaign-store.ts'
import type { AccountAttention } from '../account-attention.ts'
import type { useSettingsDialog } from '../settings-requests.ts'
import { createCampaignRefresh } from './campaign-refresh.ts'
import { useForegroundTime } from './foreground-time.ts'
import { useImapAwarenessNudge } from './imap-awareness.ts'
import { useEmptyMailboxHint } from './mailbox-hint.ts'
import { useMailboxRecoveryPromoGate } from './mailbox-recovery.ts'

type Frame = Readonly<{
  activeMode: ShellHost['activeMode']
  emailStore: ReturnType<typeof useEmailStore>
  settings: Pick<ReturnType<typeof useSettingsDialog>, 'isOpen' | 'activeTab'>
  issues: AccountAttention['issues']
}>

export const useShellNudges = ({ activeMode, emailStore, settings, issues }: Frame) => {
  const accounts = () => emailStore.accounts

  useForegroundTime(activeMode)
  useEmptyMailboxHint(accounts)

  const campaign = useAugustCampaignStore()
  const hasMailbox = () => emailStore.accountsInitialized && accounts().length > 0
  const refreshCampaign = createCampaignRefresh({
    canRefresh: () => hasMailbox() && !isRecovering.value,
    refresh: () => void campaign.refresh(),
  })
  const isRecovering = useMailboxRecoveryPromoGate({
    isSettingsOpen: () => settings.isOpen.value,
    settingsTab: () => settings.activeTab.value,
    hasBrokenMailbox: () => issues.value.length > 0,
    isOauthBindPending: () => emailStore.oauthBindPending,
    addAccountPending: () => emailStore.addAccountPending,
    closePromotion: campaign.hideModal,
    // Another account brings other people whom the user can invite.
    refreshPromotion: () => refreshCampaign({ isForced: true }),
  })
  watch(hasMailbox, () => refreshCampaign())
  watch(
    () => campaign.rosterStale && activeMode.value !== 'referral',
    // The user has invited people, so fewer are left and less can be earned.
    isOvertaken => isOvertaken && refreshCampaign({ isForced: true }),
  )

  return {
    isRecovering,
    imapAwareness: useImapAwarenessNudge({
      accounts,
      isLoaded: () => emailStore.accountsInitialized,
      isServerConfirmed: () => emailStore.accountsServerConfirmed,
      // The offer leads to the settings, and one request at a time is enough.
      isToastSuppressed: () => settings.isOpen.value || isRecovering.value,
    }),
  }
}
