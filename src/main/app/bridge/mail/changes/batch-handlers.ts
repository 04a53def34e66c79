// Handles changes of several messages. The queue can accept a message only if its folder is known. All others are
// changed directly on their server, which cannot be undone. If the second part of a call fails, the first part remains.

import { getLogger } from '#main/foundation/logger.ts'
import {
  archiveBatchViaOps,
  deleteBatchViaOps,
  markReadBatchViaOps,
  moveToFolderBatchViaOps,
} from '#main/mail/mailbox/changes/batch-actions.ts'
import { captureSessionLease } from '#main/mail/mailbox/leases.ts'
import { _requireOps } from '#main/mail/mailbox/require-ops.ts'
import { assertLease } from '#main/mail/sync/write-guards.ts'
import { filledText } from '#shared/read-fields.ts'
import { folderForLog } from '#shared/telemetry/values.ts'
import type { BatchChange, BatchOutcome, SourceFolder } from '#shared/types/mail-changes.ts'
import {
  answerMailCalls,
  type MailServices,
  requireAccount,
  requireBoolean,
  requireList,
  requireText,
} from '../mail-calls.ts'

/**
 * Stands for a part of a batch that had no items. Every call can get this same object, which stays
 * unchanged because joinOutcomes copies both lists into new ones.
 */
const NOTHING: BatchOutcome = { success: [], failed: [] }

const log = getLogger('main')

export const batchHandlers = ({ emailApi, mailService }: MailServices) => {
  const mailbox = mailService.context

  /** Checks every item before anything is changed. `shared` supplies what an item does not contain. */
  const readBatch = (batch: BatchChange, shared: SourceFolder = {}) => ({
    items: requireList(batch?.items).map(item => ({
      emailId: requireText(item?.emailId),
      ...requireAccount(mailService, item.accountId),
      folderId: filledText(item.folderId) ?? filledText(shared.folderId),
      folderWellKnownName: filledText(item.folderWellKnownName) ?? filledText(shared.folderWellKnownName),
    })),
    source: filledText(batch.source),
  })

  // Divides the checked items by whether a folder ID remains after the fallback to `shared`. With
  // A in folder 'f1' and B without a folder, `queued.items` is [A] and `direct` is [B], each in
  // the order of the batch. Since readBatch runs through the whole list first, one bad item stops
  // the call before either part is sent.
  const splitBatch = (batch: BatchChange, shared?: SourceFolder) => {
    const { items, source } = readBatch(batch, shared)
    const filed = items.flatMap(({ folderId, ...item }) => (folderId ? { ...item, folderId } : []))
    const direct = items.flatMap(({ folderId, ...item }) => (folderId ? [] : item))
    return { direct, queued: { items: filed, source } }
  }

  /** Sends the direct changes. Throws if somebody else has signed in by the time of the answer. */
  const askServer = async <Item>(items: readonly Item[], request: () => Promise<BatchOutcome>) => {
    // An empty part costs no request and no session check, so a batch whose folders are all known
    // depends on the queue alone.
    if (items.length === 0) return NOTHING
    // The lease has to be taken before the request. Taken after the await, it would describe
    // whoever is signed in by then, and the check below could not notice a change.
    const isSameSession = captureSessionLease(mailbox)
    const outcome = await request()
    assertLease(isSameSession)
    return outcome
  }

  return answerMailCalls(
    mailService,
    {
      markReadBatch: (_window, batch) =>
        markReadBatchViaOps(mailbox, { ...readBatch(batch), isRead: requireBoolean(batch.isRead) }),
      toggleStarBatch: (_window, batch) =>
        _requireOps(mailbox).toggleStarBatch({
          ...readBatch(batch),
          isStarred: requireBoolean(batch.isStarred),
        }),
      async archiveBatch(_window, batch) {
        log.info(`[Bridge] mailArchiveBatch ${countOf(batch)}`)
        const { direct, queued } = splitBatch(batch)
        // The server goes first here, so if its request fails or the session has changed, nothing
        // has been queued yet.
        const served = await askServer(direct, () => emailApi.archiveBatch(direct))
        const accepted = await archiveBatchViaOps(mailbox, queued)
        // Only queued items have operation IDs, so an undo that works with `opIds` does not reach
        // the items that went straight to the server.
        return { ...joinOutcomes(served, accepted), opIds: accepted.opIds }
      },
      async moveToFolderBatch(_window, batch) {
        const targetFolderId = requireText(batch?.targetFolderId)
        log.info(`[Bridge] mailMoveToFolderBatch ${countOf(batch)}`, { target: folderForLog(targetFolderId) })
        const { direct, queued } = splitBatch(batch)
        const served = await askServer(direct, () => emailApi.moveToFolderBatch(direct, targetFolderId))
        const move = { ...queued, targetFolderId, isUndo: batch.isUndo === true }
        return joinOutcomes(served, await moveToFolderBatchViaOps(mailbox, move))
      },
      async deleteBatch(_window, batch) {
        // The batch itself is the fallback: its own folder applies to each item that names none. A
        // deletion of { emailId, accountId } with a folderId on the batch is therefore queued, not
        // sent directly.
        const { direct, queued } = splitBatch(batch, batch)
        // The order is the reverse of archiving: if the queue refuses its part, no message has
        // been deleted directly yet.
        const accepted = await deleteBatchViaOps(mailbox, queued)
        const served = await askServer(direct, () => emailApi.deleteBatch(direct))
        const deletedIds = new Set(served.success)
        // Only messages whose deletion the server confirmed leave the cache. Those in `failed`
        // stay visible, because they are not in `deletedIds`.
        for (const { emailId, accountId } of direct)
          if (deletedIds.has(emailId)) await mailService.controlPlane.removeLocal(emailId, accountId)
        return { ...joinOutcomes(accepted, served), opIds: accepted.opIds }
      },
    },
    countOf,
  )
}

/**
 * Also runs on input that nobody has checked, since the handlers log before they read the items.
 * Three items give 'count:3', and a missing batch or a list that is no array gives 'count:-'.
 */
const countOf = (batch: BatchChange): string =>
  `count:${Array.isArray(batch?.items) ? batch.items.length : '-'}`

const joinOutcomes = (first: BatchOutcome, second: BatchOutcome): BatchOutcome => ({
  success: [...first.success, ...second.success],
  failed: [...first.failed, ...second.failed],
})
