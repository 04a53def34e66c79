// The message that is answered leaves its folder with the answer, once that cannot be taken back any more.

import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { resolveActiveFolderId, resolveFolderId } from '#shared/mail/folder-tree.ts'
import { messageOf } from '#shared/outside-values.ts'
import type { EmailRow } from '#shared/types/email.ts'
import type { AnsweredMail } from '../drafts/draft-session.ts'
import type { WorkspaceContext } from '../workspace-context.ts'

type AnsweredPlace = Readonly<{ emailId: string; accountId: string; folderId: string | null }>

export const createArchiveAnswered = (context: WorkspaceContext) => {
  const { store, state, mail, composerRef, findAccount, log } = context

  /** The origin of a reopened draft is the draft itself, which only names the message that it answers. */
  const findAnswered = (origin: EmailRow, accountId: string): AnsweredPlace | null => {
    const account = findAccount(accountId)
    if (state.composer?.mode === 'draft') {
      const emailId = state.session?.replyToMessageId
      return emailId ? { emailId, accountId, folderId: resolveFolderId(account, 'inbox') } : null
    }
    const { activeFolderKey, activeFolderId } = store
    // A listed row names no folder of its own.
    const folderId = origin.folderId || resolveActiveFolderId(account, activeFolderKey, activeFolderId)
    return { emailId: origin.id, accountId, folderId }
  }

  /** The message may lie in another folder than the one on screen. */
  const findFolderToLeave = async (answered: AnsweredPlace, threadId: string): Promise<string | null> => {
    const { emailId, accountId, folderId } = answered
    const query = { threadId, accountId, headersOnly: true }
    // A draft that is opened again comes without its conversation.
    const members =
      store.threadMessagesCache.get(threadId) ?? (await mail.getLocalThreadMembers(query).catch(() => []))
    const member = members.find(({ id }) => id === emailId)
    const account = findAccount(accountId)
    const inboxId = resolveFolderId(account, 'inbox')
    const known = member?.folders?.length ? member.folders : null
    // Archived mail keeps its labels there, and stays in their lists. What a search has found may have none here yet.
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
      // The message leaves meanwhile.
      const answered = found && {
        emailId: found.emailId,
        accountId,
        folderToLeave: findFolderToLeave(found, origin.threadId ?? ''),
      }
      const ofRunningSend = state.pendingArchiveAfterSend
      state.pendingArchiveAfterSend = answered
      await composerRef.value.send()
      // After a failure the next send may be an ordinary one. A second press sends nothing, and takes nothing back.
      if (state.pendingArchiveAfterSend === answered) state.pendingArchiveAfterSend = ofRunningSend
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
