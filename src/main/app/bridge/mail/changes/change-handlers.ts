// Handles changes of one message or conversation, their undo, and new folders.

import { getLogger } from '#main/foundation/logger.ts'
import { createFolder } from '#main/mail/mailbox/changes/folder-creation.ts'
import { archiveViaOps, moveToFolderViaOps } from '#main/mail/mailbox/changes/message-actions.ts'
import { _requireOps } from '#main/mail/mailbox/require-ops.ts'
import { MailApiError } from '#main/mail-api/mail-api-error.ts'
import { filledText } from '#shared/read-fields.ts'
import { folderForLog } from '#shared/telemetry/values.ts'
import type { MessageChange, MessageRemoval, ThreadChange } from '#shared/types/mail-changes.ts'
import type { HandlersOf } from '../../registrar.ts'
import {
  answerMailCalls,
  type MailServices,
  requireAccount,
  requireBoolean,
  requireList,
  requireText,
} from '../mail-calls.ts'

const log = getLogger('main')

export const changeHandlers = ({ emailApi, mailService }: MailServices) => {
  const mailbox = mailService.context
  // Looked up anew for each call, so creating the handlers does not require the queue yet.
  const queue = () => _requireOps(mailbox)
  // The email ID is read first and with `?.`, so a missing change ends in requireText and not in a
  // TypeError at `change.accountId`. The other readers keep the same order.
  const readMessage = (change: MessageChange) => ({
    emailId: requireText(change?.emailId),
    ...requireAccount(mailService, change.accountId),
    source: filledText(change.source),
  })
  // Archiving and deleting need the folder that the message leaves, so a call without one is
  // refused.
  const readRemoval = (change: MessageRemoval) => ({
    ...readMessage(change),
    sourceFolder: requireText(change.folderId),
  })
  // Spam and phishing verdicts also work without a folder; an absent one is passed on as
  // undefined.
  const readVerdict = (change: MessageRemoval) => ({
    ...readMessage(change),
    sourceFolder: filledText(change.folderId),
  })
  const readThread = (change: ThreadChange) => ({
    threadId: requireText(change?.threadId),
    accountId: requireAccount(mailService, change.accountId).accountId,
    sourceFolder: requireText(change.sourceFolderId),
    platform: filledText(change.platform),
    source: filledText(change.source),
  })

  // The calls form two groups because answerMailCalls takes one describing function for a whole
  // group. Only moveToFolder is described by its email ID.
  return {
    ...answerMailCalls(mailService, {
      markRead: (_window, change) =>
        queue().markRead({ ...readMessage(change), isRead: requireBoolean(change.isRead) }),
      toggleStar: (_window, change) =>
        queue().toggleStar({ ...readMessage(change), isStarred: requireBoolean(change.isStarred) }),
      archive: (_window, change) => archiveViaOps(mailbox, readRemoval(change)),
      remove: (_window, change) =>
        queue().deleteEmail({
          ...readRemoval(change),
          folderWellKnownName: filledText(change.folderWellKnownName),
        }),
      markSpam: (_window, change) => queue().markSpam(readVerdict(change)),
      markNotSpam: (_window, change) =>
        queue().notSpam({ ...readVerdict(change), restoreFolderId: filledText(change.restoreFolderId) }),
      reportPhishing: (_window, change) => queue().reportPhishing(readVerdict(change)),

      threadMove: (_window, change) =>
        queue().threadMove({ ...readThread(change), targetFolderId: requireText(change.targetFolderId) }),
      threadArchive: (_window, change) => queue().threadArchive(readThread(change)),
      threadTrash: (_window, change) => queue().threadTrash(readThread(change)),

      // The checked IDs come after the spread and so replace the received list; the other fields
      // of the request pass through as they came.
      undoRemoval: (_window, request) =>
        queue().undoRemoval({ ...request, opIds: requireList(request?.opIds).map(requireText) }),
      sendHeldMoves: (_window, folder) =>
        queue().sendHeldMoves(requireText(folder.accountId), requireText(folder.folderId)),
      // The catch handles only a failure of the creation itself. Input that is refused throws
      // while the arguments are being built, before there is a promise to catch.
      createFolder: (_window, folder) =>
        createFolder(mailbox, {
          folderName: requireText(folder?.folderName),
          accountId: requireAccount(mailService, folder.accountId).accountId,
          parentFolderId: filledText(folder.parentFolderId),
        }).catch(error => {
          // The folder was created on another device, and the user expects to see it here.
          if (error instanceof MailApiError && error.code === 'DUPLICATE_NAME')
            void mailService.refreshAccountsFromServer({ force: true, reason: 'folder-made' })
          // The refresh is not awaited and does not turn the failure into a success: the window
          // still gets the original error.
          throw error
        }),
    }),

    ...answerMailCalls(
      mailService,
      {
        async moveToFolder(_window, change) {
          // `source` is split off because only the queue takes it. The direct request below sends
          // `message` without it.
          const { source, ...message } = readMessage(change)
          const targetFolderId = requireText(change.targetFolderId)
          const sourceFolder = filledText(change.folderId)
          log.info('[Bridge] mailMoveToFolder', {
            accountId: message.accountId,
            emailId: message.emailId,
            target: folderForLog(targetFolderId),
            sourceFolder,
          })
          const todoId = filledText(change.todoId)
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
          // Here `folderId` means the destination, whereas `change.folderId` is the folder that
          // the message leaves. Nothing is queued and the cache is not changed, so the message
          // stays listed in its old folder for now.
          await emailApi.moveToFolder({ ...message, folderId: targetFolderId })
          return true
        },
      },
      (change: MessageChange) => `email_id:${change?.emailId}`,
    ),
  } satisfies Partial<HandlersOf<'mail'>>
}
