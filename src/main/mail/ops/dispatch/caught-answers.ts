// Brings replies back that were archived or deleted together with their conversation. Gmail and Outlook change whole
// conversations, so a reply that arrives in the same moment is moved along unread, and the user would never see it.

import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID, isRestorableFolder } from '#shared/mail/folder-ids.ts'
import type { EnqueueInput, QueuedOp } from '#shared/types/op-queue.ts'
import { computeEmailFolders } from '../../sync/cache/email-folders.ts'
import type { OpsCacheBridge } from '../cache-bridge.ts'
import { _resolvePhysicalTargetFolder, resolvePhysicalSourceFolder } from '../commit/commit-targets.ts'
import { REMOVAL_OP_TYPES, removalReversible, THREAD_OP_TYPES } from '../op-families.ts'
import { parsePayload, type StoredPayload } from '../op-payload.ts'
import type { OpsContext } from '../ops-context.ts'
import { _wakeAccount, captureLease } from '../queue-access.ts'
import { tryOrWarn } from '../queue-log.ts'
import type { Dispatch } from './dispatch-context.ts'
import { latestSeen } from './unseen-mail.ts'

type Folders = Pick<OpsCacheBridge, 'resolveWellKnownFolderId'>

type Removal = Readonly<{ row: QueuedOp; payload: StoredPayload; at: number }>

/** The longest time that a message can take to arrive. */
const DELIVERY_MS = 5 * 60_000
/** How far ahead a sender's clock may be. Mail that has come later was filed there by a rule of the user. */
const FAST_CLOCK_MS = 60_000

/** Must be given mail that is new on this device. Never fails. */
export const returnCaughtAnswers = async (
  context: OpsContext,
  accountId: string,
  arrivals: readonly ParsedEmail[],
): Promise<void> => {
  const { run, undo, log } = context
  const cache = run?.cache
  const removals = listRemovedThreads(undo, accountId)
  if (!cache || removals.length === 0) return
  const lease = captureLease(run, accountId)
  for (const email of arrivals) {
    const removal = removals.findLast(({ payload }) => payload.apply.threadId === email.threadId)
    if (!removal || !wasCaught(cache, removal, email)) continue
    const { row, payload } = removal
    await tryOrWarn(
      error => log.warn('caught answer not returned', { emailId: email.id, msg: error }),
      async () => {
        if (!lease()) return
        // Without this, the removal would go on hiding the reply.
        await run.opQueueStorage.noteUnseenMail(row.id, { seenUpTo: Date.parse(email.date) - 1 })
        await run.opQueueStorage.enqueue(buildReturn(cache, row, payload, email.id))
        log.info('Answer returned that its conversation had taken along', { opId: row.id, emailId: email.id })
      },
    )
    _wakeAccount(context, accountId)
  }
}

/**
 * Brings back replies that have come while the removal was being sent. Returns their ids, because the removal must not
 * touch them in the cache.
 */
export const returnLateAnswers = async (
  { run, cache, op, payload, log }: Dispatch,
  threadId: string,
): Promise<readonly string[]> => {
  const { id, accountId } = op
  if (!cache || !payload.sourceFolder || !removalReversible(accountId) || !REMOVAL_OP_TYPES.has(op.opType))
    return []
  const folderId = resolvePhysicalSourceFolder(cache, op, payload.sourceFolder)
  const seenUpTo = latestSeen(payload.newestKnown, op.createdAt)
  const listed = await tryOrWarn(
    error => log.warn('late answers not returned', { opId: id, msg: error }),
    async () => {
      const present = await cache.listThreadActionMemberIds(accountId, threadId, folderId)
      const seen = new Set(await cache.listThreadActionMemberIds(accountId, threadId, folderId, seenUpTo))
      const lateIds = present.filter(emailId => !seen.has(emailId))
      if (lateIds.length > 0) await run.opQueueStorage.noteUnseenMail(id, { seenUpTo })
      for (const emailId of lateIds)
        await run.opQueueStorage.enqueue(buildReturn(cache, op, payload, emailId))
      return lateIds
    },
  )
  return listed ?? []
}

const listRemovedThreads = ({ removalLedger }: OpsContext['undo'], accountId: string): readonly Removal[] =>
  [...removalLedger.values()].flatMap(({ row, verdict, at }) => {
    const payload = parsePayload(row)
    const isOfThread = row.accountId === accountId && THREAD_OP_TYPES.has(row.opType)
    return isOfThread && verdict === 'confirmed' && payload ? { row, payload, at } : []
  })

const wasCaught = (folders: Folders, { row, payload, at }: Removal, email: ParsedEmail): boolean => {
  const sentMs = Date.parse(email.date)
  return (
    email.unread &&
    computeEmailFolders(email).includes(folderAfterRemoval(folders, row, payload)) &&
    sentMs > latestSeen(payload.newestKnown, row.createdAt) &&
    sentMs > row.createdAt - DELIVERY_MS &&
    sentMs <= at + FAST_CLOCK_MS
  )
}

const folderAfterRemoval = (folders: Folders, row: QueuedOp, payload: StoredPayload): string =>
  _resolvePhysicalTargetFolder(folders, row, payload) ?? GMAIL_SYNTHETIC_ARCHIVE_ID

/** Builds the change that brings a reply back. At Gmail its target is the inbox, where every reply arrives. */
const buildReturn = (
  folders: Folders,
  row: QueuedOp,
  payload: StoredPayload,
  emailId: string,
): EnqueueInput => {
  const { accountId } = row
  const { accountEmail, sourceFolder } = payload
  const message = {
    accountId,
    accountEmail,
    emailId,
    sourceFolder: folderAfterRemoval(folders, row, payload),
    silentSuccess: true,
    silentFailure: true,
  }
  const canMoveBack = providerKindFromAccountId(accountId) === 'outlook' && isRestorableFolder(sourceFolder)
  return canMoveBack && sourceFolder
    ? { ...message, opType: 'move', apply: { targetFolderId: sourceFolder } }
    : { ...message, opType: 'not-spam', apply: {} }
}
