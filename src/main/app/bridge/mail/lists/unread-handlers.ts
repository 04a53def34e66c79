// Handles the unread counts of the folders, and marking a whole folder as read.

import { markAggregateFolderReadViaOps, markFolderReadViaOps } from '#main/mail/mailbox/unread/folder-read.ts'
import { listFolderUnreadOverrides } from '#main/mail/mailbox/unread/overrides.ts'
import { refreshUnreadCounts } from '#main/mail/mailbox/unread/refresh-counts.ts'
import { CoalescedRefreshReset } from '#main/mail/sync/coalesced-refresh.ts'
import { answerMailCalls, type MailServices, requireAccount, requireText } from '../mail-calls.ts'

export const unreadHandlers = ({ mailService }: MailServices) => {
  const mailbox = mailService.context
  return answerMailCalls(mailService, {
    refreshUnreadCounts: (_window, options) =>
      refreshUnreadCounts(mailbox, { force: options?.force === true }).catch(error => {
        if (!(error instanceof CoalescedRefreshReset)) throw error
        // The mailbox is closing. The window gets the known accounts, as it does when a newer refresh replaces this
        // one.
        return mailService.listKnownAccounts()
      }),
    maskedFolderUnread: () => listFolderUnreadOverrides(mailbox),
    async markFolderRead(_window, folder) {
      const folderId = requireText(folder?.folderId)
      const { accountId } = requireAccount(mailService, folder.accountId)
      await markFolderReadViaOps(mailbox, { accountId, folderId })
    },
    async markAggregateFolderRead(_window, request) {
      await markAggregateFolderReadViaOps(mailbox, { folderKey: requireText(request?.folderKey) })
    },
  })
}
