// Reverts refused changes in the cache. Most changes write nothing there before their commit, and disappear with their
// row in the queue; these are the two that do write.

import { isRestorableFolder } from '#shared/mail/folder-ids.ts'
import { filledText } from '#shared/read-fields.ts'
import { hasStableMoveIds, RETURN_OP_TYPES } from '../op-families.ts'
import { parsePayload } from '../op-payload.ts'
import { tryOrWarn } from '../queue-log.ts'
import { type CacheWriter, leasedCache } from './cache-writer.ts'

export const rollBackUndoStep = async (writer: CacheWriter): Promise<void> => {
  const { context, op, payload } = writer
  if (RETURN_OP_TYPES.has(op.opType)) await hideRestored(writer)
  const { undoOf: removalId, undoAfter } = payload
  // A message that cannot get its label back still returns to the inbox.
  if (!removalId || undoAfter || op.opType === 'move') return
  // The later steps expect the mail where this step should have moved it. They would leave it in the trash and count it
  // as restored.
  await tryOrWarn(
    error => context.log.warn('later undo steps not dropped', { opId: op.id, msg: error }),
    async () => {
      for (const later of (await context.run?.opQueueStorage.removeLaterUndoSteps(removalId)) ?? [])
        await hideRestored({ ...writer, op: later, payload: parsePayload(later) ?? { apply: {} } })
    },
  )
}

/** Hides mail that an undo has shown in its folder again. It stays there when the removal may never have happened. */
const hideRestored = async (writer: CacheWriter): Promise<void> => {
  const { context, op, payload } = writer
  const { accountId, emailId } = op
  const folderId = filledText(payload.apply.restoreFolderId)
  const threadId = filledText(payload.apply.threadId)
  if (!folderId || payload.apply.originUncertain === true) return
  const warn = (error: unknown) =>
    context.log.warn(`undo ${emailId ? '' : 'thread '}reverse rollback failed`, { opId: op.id, msg: error })
  await tryOrWarn(warn, async () => {
    if (emailId) await leasedCache(writer).removeEmailFromFolder(emailId, accountId, folderId)
    else if (threadId) await leasedCache(writer).removeThreadFromFolder(threadId, accountId, folderId)
    leasedCache(writer).emitFolderRefresh(accountId, folderId)
  })
}

/** Takes a refused "not spam" back. On Outlook it has put the message into the inbox at once. */
export const rollBackNotSpam = async (writer: CacheWriter): Promise<void> => {
  const { context, cache, op, payload } = writer
  const { accountId, emailId } = op
  const { undoOf, firstSourceFolder: folderOnServer = payload.sourceFolder } = payload
  if (op.opType !== 'not-spam' || undoOf || !emailId || !hasStableMoveIds(accountId)) return
  if (!folderOnServer || !isRestorableFolder(folderOnServer)) return
  const target = { accountId, emailIds: [emailId], threadId: null }
  const write = async () => leasedCache(writer).relocateEmailToFolder(emailId, accountId, folderOnServer)
  await tryOrWarn(
    error => context.log.warn('not-spam rollback failed', { opId: op.id, msg: error }),
    async () => {
      await (cache.unreadCorrections?.trackOptimisticWrite({ opId: op.id, target, write }) ?? write())
      leasedCache(writer).emitFolderRefresh(accountId, cache.resolveWellKnownFolderId(accountId, 'inbox'))
    },
  )
}
