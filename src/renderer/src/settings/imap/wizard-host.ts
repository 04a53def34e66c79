// Joins the wizard that connects an IMAP mailbox to the settings dialog.

import { type Ref, ref } from 'vue'
import type { ImapAgentCardTarget, ImapAwarenessTarget } from '#renderer/core/shell-requests.ts'
import type { Account } from '#shared/types/account.ts'

/** What the wizard needs of the dialog. */
export type WizardSurroundings = Readonly<{
  accounts: Readonly<Ref<readonly Account[]>>
  loadAccounts: () => Promise<void>
  isDialogOpen: () => boolean
  closeDialog: () => void
  /** Leads to the chat in which the agent helps with the set-up. */
  openAgentChat: (projectId: string) => void
}>

export type ImapWizardHost = Readonly<{
  showImapSmtpForm: Readonly<Ref<boolean>>
  /** Adds a mailbox, or asks for the password of this one again. */
  openImapSmtpForm: (account?: Account) => void
  openImapSmtpFormForProfile: (
    target: ImapAwarenessTarget,
    entryPoint: 'awareness_toast' | 'awareness_card',
  ) => void
  openImapSmtpFormForAgentCard: (target: ImapAgentCardTarget) => void
  /** Called by Escape, and when the dialog closes: the typed password goes. */
  closeImapSmtpForm: () => void
}>

export const useImapWizardHost = (_dialog: WizardSurroundings): ImapWizardHost => ({
  showImapSmtpForm: ref(false),
  openImapSmtpForm() {},
  openImapSmtpFormForProfile() {},
  openImapSmtpFormForAgentCard() {},
  closeImapSmtpForm() {},
})
