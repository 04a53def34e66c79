import type { MailApi } from '../mail-api.ts'

/** The IMAP mailboxes that this device serves itself, as the owner of the user's mailbox drives them. */
export const nativeAccounts = ({ direct, gates }: MailApi) => ({
  /** When the mailbox of a user opens. */
  startNativeMail: direct.start,
  /** At sign-out. */
  logoutNativeMail: direct.logout,

  usesNativeMail: (accountId: string): boolean =>
    direct.runtime()?.activeAccountIds().includes(accountId) ?? false,

  /** After the network was away, or the computer asleep. */
  noteNetworkReturn(): void {
    direct.runtime()?.noteNetworkReturn()
  },
  abandonNativeSends(): void {
    direct.runtime()?.abandonSends()
  },
  suspendNativeAccount(accountId: string): void {
    direct.runtime()?.suspend(accountId)
  },
  async forgetNativeAccount(accountId: string): Promise<void> {
    await direct.runtime()?.forget(accountId)
  },
  /** Unlike forgetting, it lets the account fetch a new login should it come back. */
  async discardNativeLogin(accountId: string): Promise<void> {
    const runtime = direct.runtime()
    await runtime?.forget(accountId)
    runtime?.revive(accountId)
  },
  /** Of sent messages, which still wait for their folder. They go with the mail of a removed mailbox. */
  async deleteUnfiledCopies(accountId: string): Promise<void> {
    await direct.runtime()?.deleteUnfiledCopies(accountId)
  },
  /** Then the mail server has taken the message, and its copy is still to come into Sent. */
  hasUnfiledCopy: (accountId: string, messageId: string): boolean =>
    direct.runtime()?.hasUnfiledCopy(accountId, messageId) ?? false,
  /** True when the account had been removed on this device. */
  reviveNativeAccount: (accountId: string): boolean => direct.runtime()?.revive(accountId) ?? false,

  _onNeedsReauth: gates._onNeedsReauth,
  _onAccountRemoved: gates._onAccountRemoved,
  setNeedsReauthHandler: gates.setNeedsReauthHandler,
  setFolderIdRejectedHandler: gates.setFolderIdRejectedHandler,
})
