// Most changes write nothing before their commit, and vanish with their row. These are the two that do.

import { isRestorableFolder } from '#shared/mail/folder-ids.ts'
import { filledText } from '#shared/read-fields.ts'
import { hasStableMoveIds } from '../op-families.ts'
import { tryOrWarn } from '../queue-log.ts'
import { type CacheWriter, leasedCache } from './cache-writer.ts'

/** An undo has shown the mail in its folder again. It stays there when the removal may never have happened. */
export const rollBackUndoStep = async (writer: CacheWriter): Promise<void> => {
  const { context, op, payload } = writer
  const { accountId, emailId, opType } = op
  const folderId = filledText(payload.apply.restoreFolderId)
  const threadId = filledText(payload.apply.threadId)
  if (!folderId || payload.apply.originUncertain === true) return
  if (opType === 'thread-move' && threadId) {
    await tryOrWarn(context.log, `undo thread reverse rollback failed op_id:${op.id} msg:`, async () => {
      await leasedCache(writer).removeThreadFromFolder(threadId, accountId, folderId)
      leasedCache(writer).emitFolderRefresh(accountId, folderId)
    })
  } else if ((opType === 'not-spam' || opType === 'move') && emailId) {
    await tryOrWarn(context.log, `undo reverse rollback failed op_id:${op.id} msg:`, async () => {
      await leasedCache(writer).removeEmailFromFolder(emailId, accountId, folderId)
      leasedCache(writer).emitFolderRefresh(accountId, folderId)
    })
  }
}

/** On Outlook "not spam" has put the message into the inbox at once. */
export const rollBackNotSpam = async (writer: CacheWriter): Promise<void> => {
  const { context, cache, op, payload } = writer
  const { accountId, emailId } = op
  const { undoOf, firstSourceFolder: folderOnServer = payload.sourceFolder } = payload
  if (op.opType !== 'not-spam' || undoOf || !emailId || !hasStableMoveIds(accountId)) return
  if (!folderOnServer || !isRestorableFolder(folderOnServer)) return
  const target = { accountId, emailIds: [emailId], threadId: null }
  const write = async () => leasedCache(writer).relocateEmailToFolder(emailId, accountId, folderOnServer)
  await tryOrWarn(context.log, `not-spam rollback failed op_id:${op.id} msg:`, async () => {
    await (cache.unreadCorrections?.trackOptimisticWrite({ opId: op.id, target, write }) ?? write())
    leasedCache(writer).emitFolderRefresh(accountId, cache.resolveWellKnownFolderId(accountId, 'inbox'))
  })
}
