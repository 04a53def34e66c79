// Archives the mail that the agent considers done.

import { taggedLog } from '#main/foundation/tagged-log.ts'
import { findAccountOfMessage } from '#main/mail/mailbox/accounts/lookups.ts'
import { archiveViaOps } from '#main/mail/mailbox/changes/message-actions.ts'
import { findFolderIdByKey } from '#main/mail/mailbox/folder-lookups.ts'
import type { MailService } from '#main/mail/mailbox/mail-service.ts'
import { isSettledAsGone } from '#main/mail/mailbox/reading/gone-messages.ts'
import { openEmail } from '#main/mail/mailbox/reading/open-email.ts'
import { readEmail } from '#main/mail/mailbox/reading/read-email.ts'
import { computeEmailFolders } from '#main/mail/sync/cache/email-folders.ts'
import { messageOf } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import type { CleanupItem } from '#shared/types/agent-home.ts'
import { requireList, requireText } from '../mail/mail-calls.ts'
import { answerAgent } from './answer-agent.ts'

const log = taggedLog('[AgentHome]')

/** Archiving from here would bring back what was deleted, or move what the user has written. */
const SETTLED_FOLDERS = ['archive', 'trash', 'spam', 'sent', 'drafts'] as const

export const agentCleanupHandler = ({ mailService }: Readonly<{ mailService: MailService }>) => {
  const mailbox = mailService.context

  /** Reads the folders of a cached message, which the message itself does not contain. */
  const cachedFolderIds = async (accountId: string, emailId: string): Promise<readonly string[]> =>
    (await mailbox.storage?.getFoldersForEmails(accountId, [emailId]))?.get(emailId) ?? []

  /** Finds the folders of a message. The server is asked only if this device does not know them. */
  const locate = async (emailId: string, target: Readonly<{ accountId: string; accountEmail: string }>) => {
    const knownIds = await cachedFolderIds(target.accountId, emailId)
    if (knownIds.length > 0) return { emailId, folderIds: knownIds }
    // Otherwise a message that is cached with its text would be opened without asking the server.
    const email = (await mailbox.cache?.getEmail(emailId))
      ? await readEmail(mailbox, { emailId, ...target, forceRemote: true })
      : (await openEmail(mailbox, { emailId, ...target })).email
    const filedIds = email.folderId ? [email.folderId] : await cachedFolderIds(target.accountId, email.id)
    return { emailId: email.id, folderIds: filedIds.length > 0 ? filedIds : computeEmailFolders(email) }
  }

  /** Whether the user has already moved the message away. The server may not know that yet. */
  const isLeaving = async (
    place: Readonly<{ emailId: string; accountId: string; folderId: string }>,
  ): Promise<boolean> => {
    const leaving = await mailbox.storage?.listEmailsTakenElsewhere([place], place.folderId)
    return leaving?.includes(place.emailId) === true
  }

  const archive = async ({ accountEmail, messageId, todoId }: CleanupItem): Promise<void> => {
    const account = findAccountOfMessage(mailbox, { accountEmail, messageId })
    if (!account) throw new Error('account_not_registered')
    const target = { accountId: account.id, accountEmail: account.email }
    const { emailId, folderIds } = await locate(messageId, target).catch(error => {
      throw isSettledAsGone(error) ? new Error('email_not_found') : error
    })
    const inbox = findFolderIdByKey(mailbox, account.id, 'inbox')
    const sourceFolder = folderIds.find(id => id === inbox) ?? folderIds[0] ?? inbox
    if (!sourceFolder) throw new Error('no_source_folder')
    const settledFolders = SETTLED_FOLDERS.map(key => findFolderIdByKey(mailbox, account.id, key))
    if (sourceFolder !== inbox && folderIds.some(id => settledFolders.includes(id))) return
    if (await isLeaving({ emailId, accountId: account.id, folderId: sourceFolder })) return
    await archiveViaOps(mailbox, { emailId, ...target, sourceFolder, todoId: filledText(todoId) })
  }

  return answerAgent({
    async homeCleanupBatch(_window, batch) {
      const items = requireList(batch?.items)
      const action = requireText(batch.action)
      log.info('cleanup', { action, count: items.length })
      if (action !== 'archive') {
        log.warn('unsupported_action', { action })
        return { failed: items.map(item => ({ ...item, reason: `unsupported_action: ${action}` })) }
      }
      await mailService.waitForOpening()
      const failed: (CleanupItem & Readonly<{ reason: string }>)[] = []
      for (const item of items)
        await archive(item).catch(error => failed.push({ ...item, reason: messageOf(error) }))
      if (failed.length > 0)
        log.warn('partial_failure', { action, failed: failed.length, count: items.length })
      return { failed }
    },
  })
}
