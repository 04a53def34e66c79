/*
 * Joins four signs of work on an account into one flag, and closes the promotion when the flag
 * rises and refreshes it when the flag falls.
 */
import { type ComputedRef, computed, watch } from 'vue'
import type { SettingsTab } from '#renderer/core/shell-requests.ts'

type MailboxWork = Readonly<{
  isSettingsOpen: () => boolean
  settingsTab: () => SettingsTab
  hasBrokenMailbox: () => boolean
  isOauthBindPending: () => boolean
  addAccountPending: () => string | null
  closePromotion: () => void
  refreshPromotion: () => void
}>

/** Whether the user is repairing or adding an account. The promotion hides until that is done. */
export const useMailboxRecoveryPromoGate = (work: MailboxWork): ComputedRef<boolean> => {
  const isRecovering = computed(
    () =>
      (work.isSettingsOpen() && work.settingsTab() === 'accounts') ||
      work.hasBrokenMailbox() ||
      work.isOauthBindPending() ||
      work.addAccountPending() !== null,
  )
  // Not immediate: a flag that is true from the start closes nothing, so the caller has to read
  // the returned value too.
  watch(isRecovering, hasBegun => (hasBegun ? work.closePromotion() : work.refreshPromotion()))
  return isRecovering
}
