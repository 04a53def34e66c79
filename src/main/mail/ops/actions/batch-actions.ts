// Changes of a selection, which may span accounts. Each message gets a row of its own, and the worker joins them into
// batches again. Probes, log lines and usage events come once for each account, never for each message.

import type { RemovalReceipt } from '#shared/types/mail-changes.ts'
import type { EnqueueInput, EnqueueResult, OpType } from '#shared/types/op-queue.ts'
import type { OpsContext } from '../ops-context.ts'
import { _assertStarted } from '../queue-access.ts'
import { _removalUndoContexts } from '../undo/undo-context.ts'
import { _emitReductionMergedIfNeeded, _trackAction, OP_TYPE_TO_ACTION } from './action-log.ts'
import {
  type AccountAction,
  type ActionDetails,
  beginAction,
  deleteOpType,
  receiptOf,
  refreshAndWake,
  removalHold,
} from './action-steps.ts'
import { _settleFolderMaskBeforeMoveOut } from './folder-read.ts'
import { _assertNotSnoozed, _dropGroupMembers } from './guards.ts'

type Item = Readonly<{ accountId: string; emailId: string; accountEmail?: string }>
type FiledItem = Item & Readonly<{ sourceFolder: string }>
type DeletedItem = FiledItem & Readonly<{ folderWellKnownName?: string | null }>
type BatchInput<Member> = Readonly<{ items: readonly Member[]; source?: string }>

export type ArchiveBatchInput = BatchInput<FiledItem>
export type MoveBatchInput = BatchInput<FiledItem> & Readonly<{ targetFolderId: string }>
export type DeleteBatchInput = BatchInput<DeletedItem>
export type MarkReadBatchInput = BatchInput<Item> & Readonly<{ isRead: boolean }>
export type StarBatchInput = BatchInput<Item> & Readonly<{ isStarred: boolean }>

/** `emailId` is the one that the move was asked for, also when the message has another by now. */
export type QueuedMove = Readonly<{ accountId: string; emailId: string; opId: string; cancelOut: boolean }>

type AccountBatch<Member> = Readonly<{ action: AccountAction; items: readonly Member[] }>

/** The tidy reports its own outcome, so its moves end without a toast. */
const TIDY_SOURCE = 'one_click_tidy'

export const archiveBatch = async (
  context: OpsContext,
  input: ArchiveBatchInput,
): Promise<RemovalReceipt> => {
  const { source } = input
  const batches = await splitByAccount(context, input, 'archive')
  await prepareMoveOut(batches, source)
  const results: EnqueueResult[][] = []
  for (const { action, items } of batches) {
    const hold = removalHold(action)
    const undoContexts = await _removalUndoContexts(action.run.cache, action.accountId, items)
    const changes = items.map((item): EnqueueInput => {
      const apply = { ...undoContexts.get(item.emailId) }
      return { ...filedMessageOf(item), opType: 'archive', apply, ...hold }
    })
    results.push(await enqueueAllAndReport(action, changes, { source }))
    refreshAndWake(action, sourceFoldersOf(items))
  }
  return receiptOf(results.flat())
}

/** Also takes the ids that IMAP messages had before their last move. */
export const moveBatch = async (
  context: OpsContext,
  input: MoveBatchInput,
): Promise<readonly QueuedMove[]> => {
  const { targetFolderId, source } = input
  const currentItems = input.items.map(item => ({
    ...item,
    askedId: item.emailId,
    emailId: context.movedIds.resolve(item.emailId),
  }))
  const batches = await splitByAccount(context, { items: currentItems, source }, 'move')
  await prepareMoveOut(batches, source)
  const change = { opType: 'move', apply: { targetFolderId }, silentSuccess: source === TIDY_SOURCE } as const
  const moves: QueuedMove[] = []
  for (const { action, items } of batches) {
    const changes = items.map(item => ({ ...filedMessageOf(item), ...change }))
    const results = await enqueueAllAndReport(action, changes, { source, toFolder: targetFolderId })
    refreshAndWake(action, sourceFoldersOf(items))
    for (const [index, { accountId, askedId }] of items.entries()) {
      const { opId = '', cancelOut = false } = results[index] ?? {}
      moves.push({ accountId, emailId: askedId, opId, cancelOut })
    }
  }
  return moves
}

/** Messages in the trash are deleted for good, and are not in the receipt. */
export const deleteBatch = async (context: OpsContext, input: DeleteBatchInput): Promise<RemovalReceipt> => {
  const { source } = input
  const undoable: EnqueueResult[][] = []
  for (const { action, items } of await splitByAccount(context, input, 'delete-soft')) {
    const { 'delete-soft': soft = [], 'delete-permanent': permanent = [] } = Object.groupBy(items, item =>
      deleteOpType(item.folderWellKnownName),
    )
    const hold = removalHold(action)
    const undoContexts = await _removalUndoContexts(action.run.cache, action.accountId, soft)
    const deletionOf = (item: DeletedItem): EnqueueInput => ({
      ...filedMessageOf(item),
      opType: deleteOpType(item.folderWellKnownName),
      apply: { folderWellKnownName: item.folderWellKnownName ?? null, ...undoContexts.get(item.emailId) },
    })
    const heldDeletions = soft.map(item => ({ ...deletionOf(item), ...hold }))
    undoable.push(await enqueueAllAndReport(action, heldDeletions, { source }))
    await enqueueAllAndReport(action, permanent.map(deletionOf), { source })
    refreshAndWake(action, sourceFoldersOf(items))
  }
  return receiptOf(undoable.flat())
}

export const markReadBatch = (context: OpsContext, input: MarkReadBatchInput): Promise<void> =>
  setFlags(context, input, { opType: 'mark-read', apply: { isRead: input.isRead } }, input.isRead)

export const toggleStarBatch = (context: OpsContext, input: StarBatchInput): Promise<void> =>
  setFlags(context, input, { opType: 'star', apply: { isStarred: input.isStarred } }, input.isStarred)

const setFlags = async (
  context: OpsContext,
  input: BatchInput<Item>,
  flag:
    | Readonly<{ opType: 'mark-read'; apply: { isRead: boolean } }>
    | Readonly<{ opType: 'star'; apply: { isStarred: boolean } }>,
  value: boolean,
): Promise<void> => {
  for (const { action, items } of await splitByAccount(context, input, flag.opType)) {
    const changes = items.map(item => ({ ...messageOfItem(item), ...flag }))
    await enqueueAllAndReport(action, changes, { source: input.source, value })
    refreshAndWake(action, [null])
  }
}

/** In the order in which the accounts first appear. Without group posts, and without accounts that had nothing else. */
const splitByAccount = async <Member extends Item>(
  context: OpsContext,
  { items, source }: BatchInput<Member>,
  opType: OpType,
): Promise<readonly AccountBatch<Member>[]> => {
  _assertStarted(context)
  const itemsByAccount = Map.groupBy(items, item => item.accountId)
  const actions = [...itemsByAccount.keys()].map(accountId => beginAction(context, accountId))
  const kept = await _dropGroupMembers(context, itemsByAccount, opType, source)
  return actions
    .map(action => ({ action, items: kept.get(action.accountId) ?? [] }))
    .filter(batch => batch.items.length > 0)
}

/** For all accounts before the first move is queued: one snoozed conversation refuses the whole selection. */
const prepareMoveOut = async (batches: readonly AccountBatch<Item>[], source?: string): Promise<void> => {
  for (const { action, items } of batches) {
    const emailIds = items.map(item => item.emailId)
    const references = emailIds.map(emailId => ({ emailId }))
    await _assertNotSnoozed(action.context, action.accountId, references, source)
    await _settleFolderMaskBeforeMoveOut(action, emailIds, items[0]?.accountEmail)
  }
}

/** Takes changes of one type, and answers in their order. */
const enqueueAllAndReport = async (
  { context, accountId, enqueue }: AccountAction,
  changes: readonly EnqueueInput[],
  details: ActionDetails,
): Promise<EnqueueResult[]> => {
  const [first] = changes
  if (!first) return []
  const results: EnqueueResult[] = []
  for (const change of changes) results.push(await enqueue(change))
  const { opType, emailId, sourceFolder } = first
  const count = changes.length
  const merged = results.reduce((sum, result) => sum + result.mergedCount, 0)
  context.log.info(batchLogLine(first, `count:${count} merged:${merged}`))
  const action = OP_TYPE_TO_ACTION[opType] ?? opType
  _trackAction(context, {
    ...details,
    action,
    scope: 'batch',
    count,
    accountId,
    folder: sourceFolder,
    merged,
  })
  _emitReductionMergedIfNeeded(context, { accountId, emailId: emailId ?? '', opType, mergedCount: merged })
  return results
}

const batchLogLine = (change: EnqueueInput, counts: string): string => {
  const start = `Batch enqueued op_type:${change.opType} account_id:${change.accountId}`
  if (change.opType === 'move') return `${start} target:${change.apply.targetFolderId} ${counts}`
  if (change.opType === 'mark-read') return `${start} ${counts} is_read:${change.apply.isRead}`
  if (change.opType === 'star') return `${start} ${counts} is_starred:${change.apply.isStarred}`
  return `${start} ${counts}`
}

const messageOfItem = ({ accountId, emailId, accountEmail }: Item): Item => ({
  accountId,
  emailId,
  accountEmail,
})

const filedMessageOf = (item: FiledItem): FiledItem => ({
  ...messageOfItem(item),
  sourceFolder: item.sourceFolder,
})

const sourceFoldersOf = (items: readonly FiledItem[]): readonly string[] =>
  items.map(item => item.sourceFolder)
