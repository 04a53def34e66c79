import { onScopeDispose, type Ref, watch } from 'vue'
import type { ShellMode } from '#renderer/core/shell-host.ts'
import { useAccountsStore } from '../../mail/store/accounts.ts'
import { useEmailStore } from '../../mail/store/email/email-store.ts'

/** The rail names the mailboxes in every mode, so the shell keeps them current and does not wait for the mail screen. */
export const useShellMail = (activeMode: Readonly<Ref<ShellMode>>) => {
  const emailStore = useEmailStore()
  onScopeDispose(useAccountsStore().attach())
  void emailStore.loadAccounts()
  watch(
    () => activeMode.value === 'mail',
    isActive => emailStore.setMailViewActive(isActive),
    { immediate: true },
  )
  return emailStore
}
