// Changes of one message or one conversation, their undo, and new folders.

import { getLogger } from '#main/foundation/logger.ts'
import { createFolder } from '#main/mail/mailbox/changes/folder-creation.ts'
import { archiveViaOps, moveToFolderViaOps } from '#main/mail/mailbox/changes/message-actions.ts'
import { _requireOps } from '#main/mail/mailbox/require-ops.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { filledText } from '#shared/read-fields.ts'
import { folderForLog } from '#shared/telemetry/values.ts'
import type { MessageChange, MessageRemoval, ThreadChange } from '#shared/types/mail-changes.ts'
import type { HandlersOf } from '../registrar.ts'
import {
  answerMail,
  confirmMail,
  type MailServices,
  requireAccount,
  requireBoolean,
  requireList,
  requireText,
} from './mail-calls.ts'

const log = getLogger('main')

/**
 * The readers below turn a window's argument into the fields that the queue takes. They are called
 * inside the callbacks for answerMail and confirmMail, so a bad field fails that one call before
 * its change is queued.
 */
export const changeHandlers = ({ emailApi, mailService }: MailServices) => {
  const mailbox = mailService.context
  // Looked up at each call and not when the handlers are built, so a queue that is created or
  // replaced later is the one that gets the change.
  const queue = () => _requireOps(mailbox)
  // The emailId is read with a question mark and must be there, so a missing change is refused at
  // that point and the later fields can be read plainly. A missing source is no error.
  const readMessage = (change: MessageChange) => ({
    emailId: requireText(change?.emailId),
    ...requireAccount(mailService, change.accountId),
    source: filledText(change.source),
  })
  // The folder that the message leaves is required here, unlike in readVerdict.
  const readRemoval = (change: MessageRemoval) => ({
    ...readMessage(change),
    sourceFolder: requireText(change.folderId),
  })
  // Serves spam, not spam and phishing, which are accepted without a source folder.
  const readVerdict = (change: MessageRemoval) => ({
    ...readMessage(change),
    sourceFolder: filledText(change.folderId),
  })
  // Takes only the accountId from requireAccount; platform and source are what the window sent,
  // and both may be missing.
  const readThread = (change: ThreadChange) => ({
    threadId: requireText(change?.threadId),
    accountId: requireAccount(mailService, change.accountId).accountId,
    sourceFolder: requireText(change.sourceFolderId),
    platform: filledText(change.platform),
    source: filledText(change.source),
  })

  return {
    // The wanted state is sent along and must be a real boolean, so a missing isRead is refused
    // and not taken as "unread".
    markRead: (_window, change) =>
      confirmMail(mailService, 'markRead', () =>
        queue().markRead({ ...readMessage(change), isRead: requireBoolean(change.isRead) }),
      ),
    // Sets the star to the given isStarred and does not flip it, so the same call made twice asks
    // for the same state twice.
    toggleStar: (_window, change) =>
      confirmMail(mailService, 'toggleStar', () =>
        queue().toggleStar({ ...readMessage(change), isStarred: requireBoolean(change.isStarred) }),
      ),
    archive: (_window, change) =>
      answerMail(mailService, 'archive', () => archiveViaOps(mailbox, readRemoval(change))),
    remove: (_window, change) =>
      answerMail(mailService, 'remove', () =>
        queue().deleteEmail({
          ...readRemoval(change),
          folderWellKnownName: filledText(change.folderWellKnownName),
        }),
      ),
    moveToFolder: (_window, change) =>
      answerMail(
        mailService,
        'moveToFolder',
        async () => {
          // The source is split off because only the queued move takes it; the direct request
          // below gets the message without it.
          const { source, ...message } = readMessage(change)
          const targetFolderId = requireText(change.targetFolderId)
          const sourceFolder = filledText(change.folderId)
          log.info(
            `[Bridge] mailMoveToFolder account_id:${message.accountId} email_id:${message.emailId} target:${folderForLog(targetFolderId)} source_folder:${sourceFolder ?? '-'}`,
          )
          const todoId = filledText(change.todoId)
          // Only a literal true marks an undo; a missing or other value makes it an ordinary move.
          const isUndo = change.isUndo === true
          if (sourceFolder)
            return moveToFolderViaOps(mailbox, {
              ...message,
              sourceFolder,
              targetFolderId,
              source,
              todoId,
              isUndo,
              inboxLabelId: filledText(change.inboxLabelId),
            })
          await emailApi.moveToFolder({ ...message, folderId: targetFolderId })
          return true
        },
        `email_id:${change?.emailId}`,
      ),
    markSpam: (_window, change) =>
      confirmMail(mailService, 'markSpam', () => queue().markSpam(readVerdict(change))),
    // A missing restoreFolderId does not refuse the call; it is handed on as not given.
    markNotSpam: (_window, change) =>
      confirmMail(mailService, 'markNotSpam', () =>
        queue().notSpam({ ...readVerdict(change), restoreFolderId: filledText(change.restoreFolderId) }),
      ),
    reportPhishing: (_window, change) =>
      confirmMail(mailService, 'reportPhishing', () => queue().reportPhishing(readVerdict(change))),

    // Needs a target besides the thread's own fields, and a missing one is refused before
    // threadMove is called.
    threadMove: (_window, change) =>
      confirmMail(mailService, 'threadMove', () =>
        queue().threadMove({ ...readThread(change), targetFolderId: requireText(change.targetFolderId) }),
      ),
    // Archiving and moving to the trash take no target from the window; the thread, its account
    // and its source folder are enough.
    threadArchive: (_window, change) =>
      answerMail(mailService, 'threadArchive', () => queue().threadArchive(readThread(change))),
    threadTrash: (_window, change) =>
      answerMail(mailService, 'threadTrash', () => queue().threadTrash(readThread(change))),

    // The checked opIds stand after the spread, so they replace the list that the window sent,
    // while the other fields of the request go on unchanged. One bad id refuses the whole undo.
    undoRemoval: (_window, request) =>
      answerMail(mailService, 'undoRemoval', () =>
        queue().undoRemoval({ ...request, opIds: requireList(request?.opIds).map(requireText) }),
      ),
    sendHeldMoves: (_window, folder) =>
      confirmMail(mailService, 'sendHeldMoves', () =>
        queue().sendHeldMoves(requireText(folder.accountId), requireText(folder.folderId)),
      ),
    // The name and the account are required, while the parent folder may be missing.
    createFolder: (_window, folder) =>
      answerMail(mailService, 'createFolder', () =>
        createFolder(mailbox, {
          folderName: requireText(folder?.folderName),
          accountId: requireAccount(mailService, folder.accountId).accountId,
          parentFolderId: filledText(folder.parentFolderId),
        }).catch(error => {
          // Another device has made it, and the user looks for it here.
          if (error instanceof MailApiError && error.code === 'DUPLICATE_NAME')
            void mailService.refreshAccountsFromServer({ force: true, reason: 'folder-made' })
          // Thrown again in each case, a duplicate name included, so the window learns that its
          // call made no folder. The refresh is started without waiting, and its outcome does not
          // change this answer.
          throw error
        }),
      ),
  } satisfies Partial<HandlersOf<'mail'>>
}
