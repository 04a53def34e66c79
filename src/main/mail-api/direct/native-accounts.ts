import type { MailApi } from '../mail-api.ts'

/** The IMAP accounts that this device serves itself, as needed by the owner of the user's mailbox. */
export const nativeAccounts = ({ direct, gates }: MailApi) => ({
  /** Call this when a user's mailbox opens. */
  startNativeMail: direct.start,
  /** Call this at sign-out. */
  logoutNativeMail: direct.logout,

  usesNativeMail: (accountId: string): boolean =>
    direct.runtime()?.activeAccountIds().includes(accountId) ?? false,

  /** Call this after the network was away or the computer asleep. */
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
  /** Like forgetting, but the account may fetch a new login if it comes back. */
  async discardNativeLogin(accountId: string): Promise<void> {
    const runtime = direct.runtime()
    await runtime?.forget(accountId)
    runtime?.revive(accountId)
  },
  /**
   * Deletes the copies of sent messages that still wait for their folder, together with the mail of a
   * removed account.
   */
  async deleteUnfiledCopies(accountId: string): Promise<void> {
    await direct.runtime()?.deleteUnfiledCopies(accountId)
  },
  /** Whether the mail server has accepted the message, but its copy is not in Sent yet. */
  hasUnfiledCopy: (accountId: string, messageId: string): boolean =>
    direct.runtime()?.hasUnfiledCopy(accountId, messageId) ?? false,
  /** Returns true when the account had been removed on this device. */
  reviveNativeAccount: (accountId: string): boolean => direct.runtime()?.revive(accountId) ?? false,

  _onNeedsReauth: gates._onNeedsReauth,
  _onAccountRemoved: gates._onAccountRemoved,
  setNeedsReauthHandler: gates.setNeedsReauthHandler,
  setFolderIdRejectedHandler: gates.setFolderIdRejectedHandler,
})
