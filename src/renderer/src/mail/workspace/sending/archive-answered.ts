// Archives a message after the reply to it, once the send cannot be undone any more.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { resolveActiveFolderId, resolveFolderId } from '#shared/mail/folder-tree.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { AnsweredMail } from '../drafts/draft-session.ts'
import type { WorkspaceContext } from '../workspace-context.ts'

type AnsweredPlace = Readonly<{ emailId: string; accountId: string; folderId: string | null }>

export const createArchiveAnswered = (context: WorkspaceContext) => {
  const { store, state, mail, composerRef, findAccount, log } = context

  /** Finds the message that is replied to. A reopened draft knows only its id. */
  const findAnswered = (origin: EmailRow, accountId: string): AnsweredPlace | null => {
    const account = findAccount(accountId)
    if (state.composer?.mode === 'draft') {
      const emailId = state.session?.replyToMessageId
      return emailId ? { emailId, accountId, folderId: resolveFolderId(account, 'inbox') } : null
    }
    const { activeFolderKey, activeFolderId } = store
    // The rows of the list have no folder id.
    const folderId = origin.folderId || resolveActiveFolderId(account, activeFolderKey, activeFolderId)
    return { emailId: origin.id, accountId, folderId }
  }

  /** Finds the folder that the message is archived from, which need not be the viewed one. */
  const findFolderToLeave = async (answered: AnsweredPlace, threadId: string): Promise<string | null> => {
    const { emailId, accountId, folderId } = answered
    const query = { threadId, accountId, headersOnly: true }
    // The conversation of a reopened draft may not be cached.
    const members =
      store.threadMessagesCache.get(threadId) ?? (await mail.getLocalThreadMembers(query).catch(() => []))
    const member = members.find(({ id }) => id === emailId)
    const account = findAccount(accountId)
    const inboxId = resolveFolderId(account, 'inbox')
    const known = member?.folders?.length ? member.folders : null
    // Gmail's archive only removes mail from the inbox. A search result may have no known labels yet.
    if (providerKindFromAccountId(accountId) === 'gmail')
      return !known || known.some(id => id === inboxId) ? inboxId : null
    const folderIds = known ?? [folderId ?? inboxId]
    const keepers = [resolveFolderId(account, 'sent'), resolveFolderId(account, 'archive')]
    return folderIds.find(id => !keepers.includes(id)) ?? null
  }

  return {
    async sendAndArchive(): Promise<void> {
      const origin = state.composer?.originMail
      const accountId = origin?.accountId || store.activeAccountId
      if (!origin?.id || !accountId || !composerRef.value) return
      const found = findAnswered(origin, accountId)
      // Searches for the folder while the message is being sent.
      const answered = found && {
        emailId: found.emailId,
        accountId,
        folderToLeave: findFolderToLeave(found, origin.threadId ?? ''),
      }
      const previousAnswered = state.pendingArchiveAfterSend
      state.pendingArchiveAfterSend = answered
      await composerRef.value.send()
      // After a failure the next send may be an ordinary one. After a second key press the first send still archives.
      if (state.pendingArchiveAfterSend === answered) state.pendingArchiveAfterSend = previousAnswered
    },

    async archiveAnswered(answered: AnsweredMail | null): Promise<void> {
      const folderId = await answered?.folderToLeave
      if (!answered || !folderId) return
      const { emailId, accountId } = answered
      try {
        await mail.archive({ emailId, accountId, folderId })
      } catch (error) {
        log.warn(`[MailWorkspace] archive after send failed email_id:${emailId} reason:${messageOf(error)}`)
      }
    },
  }
}
