// Opens messages, and reads conversations and the numbers beside the folders.

import { locateEmailAccount } from '#main/mail/mailbox/accounts/identity.ts'
import { getFolderStats } from '#main/mail/mailbox/accounts/small-reads.ts'
import { openEmail } from '#main/mail/mailbox/reading/open-email.ts'
import { applyLaterMeetingMail } from '#main/mail/mailbox/reading/present-meeting.ts'
import { readEmail } from '#main/mail/mailbox/reading/read-email.ts'
import { getLocalThreadMembers, listThreadMessages } from '#main/mail/mailbox/reading/thread-members.ts'
import { countDraftsInFolder, countInboxUnread } from '#main/mail/mailbox/unread/coalesced-count.ts'
import { filledText } from '#shared/read-fields.ts'
import type { FolderContext } from '#shared/types/reading.ts'
import { answerMailCalls, type MailServices, requireAccount, requireText } from '../mail-calls.ts'

/**
 * Each handler reshapes the page's query into an options object before it calls the mailbox. Only
 * the first field is read with `?.`, so it must stay first: for a missing query, requireText then
 * receives undefined before a plain `query.accountId` is reached.
 */
export const readingHandlers = ({ mailService }: MailServices) => {
  const mailbox = mailService.context
  return answerMailCalls(mailService, {
    async openEmail(_window, query) {
      // conversationView is on unless the page sends exactly false, so an omitted value gives
      // true. The flags of readEmail work the other way round and are on only for exactly true.
      const opened = await openEmail(mailbox, {
        emailId: requireText(query?.emailId),
        ...requireAccount(mailService, query.accountId),
        ...readFolderContext(query),
        threadId: filledText(query.threadId),
        conversationView: query.conversationView !== false,
      })
      // The meeting step needs the opened email, so it waits for openEmail. Its result replaces
      // only `email`; the other fields of the opened answer pass through unchanged.
      return { ...opened, email: await applyLaterMeetingMail(mailbox, opened.email) }
    },
    async readEmail(_window, query) {
      // The optional ids go through filledText, while the four flags compare with true. An omitted
      // flag, or the string 'true', therefore counts as false.
      const email = await readEmail(mailbox, {
        emailId: requireText(query?.emailId),
        ...requireAccount(mailService, query.accountId),
        ...readFolderContext(query),
        groupId: filledText(query.groupId),
        conversationId: filledText(query.conversationId),
        groupDisplayName: filledText(query.groupDisplayName),
        draftId: filledText(query.draftId),
        cacheOnly: query.cacheOnly === true,
        forceRemote: query.forceRemote === true,
        followsMoves: query.followsMoves === true,
        skipSilentRefresh: query.skipSilentRefresh === true,
      })
      return applyLaterMeetingMail(mailbox, email)
    },
    listThreadMessages: (_window, query) =>
      listThreadMessages(mailbox, {
        threadId: requireText(query?.threadId),
        ...requireAccount(mailService, query.accountId),
        folderId: filledText(query.folderId),
      }),
    // The account id is read as plain text here, without asking mailService about it as
    // listThreadMessages does.
    getLocalThreadMembers: (_window, query) =>
      getLocalThreadMembers(mailbox, {
        threadId: requireText(query?.threadId),
        accountId: requireText(query.accountId),
        ...readFolderContext(query),
        headersOnly: query.headersOnly === true,
      }),
    locateEmail: (_window, query) => locateEmailAccount(mailbox, filledText(query?.emailId) ?? ''),

    // The account is optional for these numbers, so it goes through filledText while the folder id
    // goes through requireText.
    folderStats: (_window, query) =>
      getFolderStats(mailbox, {
        folderId: requireText(query?.folderId),
        accountId: filledText(query.accountId),
      }),
    // The number is wrapped in an object, so the page reads `count` from the answer here and for
    // the drafts below.
    countInboxUnread: async (_window, query) => ({
      count: await countInboxUnread(mailbox, requireText(query?.accountId)),
    }),
    countDrafts: async (_window, query) => ({
      count: await countDraftsInFolder(mailbox, requireText(query?.accountId)),
    }),
  })
}

/**
 * Picks just the two folder fields, so spreading the result into options cannot carry other fields
 * of the page's query along.
 */
const readFolderContext = ({ folderId, folderWellKnownName }: FolderContext): FolderContext => ({
  folderId: filledText(folderId),
  folderWellKnownName: filledText(folderWellKnownName),
})
