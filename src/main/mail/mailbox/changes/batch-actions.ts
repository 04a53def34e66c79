// Changes a selection of messages, through the queue.

import { isClientTempEmailId } from '#shared/mail/message-ids.ts'
import { folderForLog } from '#shared/telemetry/values.ts'
import type { BatchOutcome, RemovalOutcome, UndoneMove } from '#shared/types/mail-changes.ts'
import type { MarkReadBatchInput, QueuedMove } from '../../ops/actions/batch-actions.ts'
import type { OpSettledEvent } from '../../ops/ops-context.ts'
import { deleteDraftViaOps } from '../drafts/draft-writes.ts'
import type { MailboxContext } from '../mailbox-context.ts'
import { _requireOps } from '../require-ops.ts'
import { listMovedMail, listRemainingMail } from './remaining-mail.ts'

type Item = Readonly<{
  emailId: string
  accountId: string
  accountEmail: string
  /** The folder that the message leaves. */
  folderId: string
  /** Well-known name of that folder. A deletion from the trash is for good. */
  folderWellKnownName?: string | undefined
}>

type Batch = Readonly<{ items: readonly Item[]; source?: string | undefined }>
type MoveBatch = Batch & Readonly<{ targetFolderId: string }>

type Verdict = 'moved' | 'rejected' | 'held'

export type AwaitedMoves = Readonly<{
  moved: string[]
  /** "unsupported" stands for a post of a group mailbox. */
  failed: Readonly<{ emailId: string; reason: 'unsupported' | 'rejected' }>[]
  /** Messages whose moves the queue goes on with. */
  pending: string[]
}>

const MOVE_OUTCOME_TIMEOUT_MS = 30_000

/** What a result means for a move. A move that is tried again has no verdict yet. */
const VERDICTS: Partial<Record<OpSettledEvent['result'], Verdict>> = {
  ok: 'moved',
  gone: 'moved',
  reject: 'rejected',
  // The queue goes on with the move once the user has signed in again, and that can take long.
  auth: 'held',
}

export const archiveBatchViaOps = async (mailbox: MailboxContext, batch: Batch): Promise<RemovalOutcome> => {
  const { opIds } = await _requireOps(mailbox).archiveBatch(toQueueInput(batch))
  return { ...acceptAll(batch), opIds }
}

/** Deletes messages. A draft that no server has stored is discarded, because its id means nothing there. */
export const deleteBatchViaOps = async (mailbox: MailboxContext, batch: Batch): Promise<RemovalOutcome> => {
  const drafts = batch.items.filter(({ emailId }) => isClientTempEmailId(emailId))
  const items = batch.items.filter(item => !drafts.includes(item))
  const { opIds } = await _requireOps(mailbox).deleteBatch(toQueueInput({ ...batch, items }))
  for (const { accountId, emailId } of drafts) await deleteDraftViaOps(mailbox, { accountId, emailId })
  return { ...acceptAll(batch), opIds }
}

export const moveToFolderBatchViaOps = async (
  mailbox: MailboxContext,
  { isUndo, ...batch }: MoveBatch & UndoneMove,
): Promise<BatchOutcome> => {
  if (!isUndo) {
    await queueMoves(mailbox, batch)
    return acceptAll(batch)
  }
  const moved = await listMovedMail(mailbox, batch.items, batch.targetFolderId)
  const items = await listRemainingMail(mailbox, moved, batch.targetFolderId)
  await queueMoves(mailbox, { ...batch, items })
  // When nothing is left to bring back, the undo has failed.
  return acceptAll(items.length > 0 || moved.length < batch.items.length ? batch : { items })
}

export const markReadBatchViaOps = async (
  mailbox: MailboxContext,
  batch: MarkReadBatchInput,
): Promise<void> => _requireOps(mailbox).markReadBatch(batch)

/** Moves messages and waits for the servers' answers, or until the time is up. Without a network nobody waits. */
export const moveToFolderBatchAwaitOutcome = async (
  mailbox: MailboxContext,
  { timeoutMs = MOVE_OUTCOME_TIMEOUT_MS, ...batch }: MoveBatch & Readonly<{ timeoutMs?: number | undefined }>,
): Promise<AwaitedMoves> => {
  const verdicts = new Map<string, Verdict>()
  const awaitedOpIds = new Set<string>()
  const { promise: allSettled, resolve: stopWaiting } = Promise.withResolvers<void>()
  // Subscribed before the first move is queued, which can be settled while the later ones are still being written.
  const unsubscribe = _requireOps(mailbox).onOpSettled(({ opId, opType, result }) => {
    const verdict = VERDICTS[result]
    if (opType !== 'move' || !verdict) return
    verdicts.set(opId, verdict)
    if (awaitedOpIds.delete(opId) && awaitedOpIds.size === 0) stopWaiting()
  })
  try {
    const moves = await queueMoves(mailbox, batch)
    for (const { opId, cancelOut } of moves) if (!cancelOut && !verdicts.has(opId)) awaitedOpIds.add(opId)
    if (awaitedOpIds.size > 0 && !_requireOps(mailbox).isOffline()) {
      const timer = setTimeout(stopWaiting, timeoutMs).unref()
      await allSettled
      clearTimeout(timer)
    }
    const outcome = sortByVerdict(batch.items, moves, verdicts)
    mailbox.log.info('moveBatchAwaitOutcome', {
      target: folderForLog(batch.targetFolderId),
      count: batch.items.length,
      moved: outcome.moved.length,
      failed: outcome.failed.length,
      pending: outcome.pending.length,
    })
    return outcome
  } finally {
    unsubscribe()
  }
}

/**
 * Moves messages that the user has seen in their folders some time ago, and waits like `moveToFolderBatchAwaitOutcome`.
 * Those that stay are not in the result.
 */
export const moveRemainingBatchAwaitOutcome = async (
  mailbox: MailboxContext,
  batch: Parameters<typeof moveToFolderBatchAwaitOutcome>[1],
): Promise<AwaitedMoves> => {
  const items = await listRemainingMail(mailbox, batch.items, batch.targetFolderId)
  return moveToFolderBatchAwaitOutcome(mailbox, { ...batch, items })
}

const queueMoves = (mailbox: MailboxContext, batch: MoveBatch): Promise<readonly QueuedMove[]> =>
  _requireOps(mailbox).moveBatch({ ...toQueueInput(batch), targetFolderId: batch.targetFolderId })

const toQueueInput = ({ items, source }: Batch) => ({
  items: items.map(({ folderId, ...message }) => ({ ...message, sourceFolder: folderId })),
  source,
})

/** Reports all as changed, because the queue reports what goes wrong from here on. */
const acceptAll = ({ items }: Batch): BatchOutcome => ({
  success: items.map(item => item.emailId),
  failed: [],
})

const sortByVerdict = (
  items: readonly Item[],
  moves: readonly QueuedMove[],
  verdicts: ReadonlyMap<string, Verdict>,
): AwaitedMoves => {
  const keyOf = ({ accountId, emailId }: Item | QueuedMove) => `${accountId}\0${emailId}`
  const movesByKey = new Map(moves.map(move => [keyOf(move), move]))
  const outcome: AwaitedMoves = { moved: [], failed: [], pending: [] }
  for (const item of items) {
    const { emailId } = item
    const move = movesByKey.get(keyOf(item))
    const verdict = move ? (move.cancelOut ? 'moved' : verdicts.get(move.opId)) : 'unsupported'
    if (verdict === 'moved') outcome.moved.push(emailId)
    else if (!verdict || verdict === 'held') outcome.pending.push(emailId)
    else outcome.failed.push({ emailId, reason: verdict })
  }
  return outcome
}
