// Everything about the connected accounts that outlives the settings page that shows it.

import { useImapWizardHost, type WizardSurroundings } from '../imap/wizard-host.ts'
import { useAccountList } from './account-list.ts'
import { useAccountPermissions } from './account-permissions.ts'
import { useAccountRemoval } from './account-removal.ts'
import { useAccountSignIn } from './account-sign-in.ts'
import { useSenderNames } from './save-sender-name.ts'

/**
 * The accounts and their loader are left out because the composable below supplies them from its
 * own list.
 */
type Dialog = Omit<WizardSurroundings, 'accounts' | 'loadAccounts'>

export const useConnectedAccounts = (dialog: Dialog) => {
  const list = useAccountList()
  const { accounts, loadAccounts } = list
  // The wizard comes before the sign-in, which needs its `openImapSmtpForm`. The list's values
  // stand after the spread, so they win over equally named ones in `dialog`.
  const wizard = useImapWizardHost({ ...dialog, accounts, loadAccounts })
  return {
    list,
    wizard,
    signIn: useAccountSignIn({ loadAccounts, openImapSmtpForm: wizard.openImapSmtpForm }),
    permissions: useAccountPermissions(),
    removal: useAccountRemoval(),
    senderNames: useSenderNames(),
  }
}

export type ConnectedAccounts = ReturnType<typeof useConnectedAccounts>
