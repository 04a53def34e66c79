// Changes of a selection, which may span accounts. Each message gets a row of its own, and the worker joins them into
// batches again. Probes, log lines and usage events come once for each account, never for each message.

import { folderForLog } from '#shared/telemetry/values.ts'
import type { RemovalReceipt } from '#shared/types/mail-changes.ts'
import type { OpType } from '#shared/types/op-kinds.ts'
import type { EnqueueInput, EnqueueResult } from '#shared/types/op-queue.ts'
import type { OpsContext } from '../ops-context.ts'
import { _assertStarted } from '../queue-access.ts'
import { resolveEmailId } from '../sending/queued-drafts.ts'
import { _removalUndoContexts } from '../undo/undo-context.ts'
import { _emitReductionMergedIfNeeded, _trackAction, OP_TYPE_TO_ACTION } from './action-log.ts'
import {
  type AccountAction,
  type ActionDetails,
  beginAction,
  deleteOpType,
  labelHold,
  receiptOf,
  refreshSourcesAndWake,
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

/** `emailId` is the id with which the move was requested, even if the message has another one by now. */
export type QueuedMove = Readonly<{ accountId: string; emailId: string; opId: string; cancelOut: boolean }>

type AccountBatch<Member> = Readonly<{ action: AccountAction; items: readonly Member[] }>

/** The rows of one type for one account. */
type ChangeGroup = Readonly<{ action: AccountAction; changes: readonly EnqueueInput[] }>

/** A tidy-up waits for its moves and reports their outcome, so they end without a toast. */
const TIDY_SOURCE = 'one_click_tidy'

export const archiveBatch = async (
  context: OpsContext,
  input: ArchiveBatchInput,
): Promise<RemovalReceipt> => {
  const { source } = input
  const batches = await splitByAccount(context, input, 'archive')
  await prepareMoveOut(batches, source)
  const groups: ChangeGroup[] = []
  for (const { action, items } of batches) {
    const hold = removalHold(action)
    const undoContexts = await _removalUndoContexts(action.run, action.accountId, items)
    const changes = items.map((item): EnqueueInput => {
      const apply = { ...undoContexts.get(item.emailId) }
      return { ...filedMessageOf(item), opType: 'archive', apply, ...hold }
    })
    groups.push({ action, changes })
  }
  return receiptOf(await enqueueSelection(groups, { source }))
}

export const moveBatch = async (
  context: OpsContext,
  input: MoveBatchInput,
): Promise<readonly QueuedMove[]> => {
  const { targetFolderId, source } = input
  const items = input.items.map(item => ({ ...item, askedId: item.emailId }))
  const batches = await splitByAccount(context, { items, source }, 'move')
  await prepareMoveOut(batches, source)
  const isTidy = source === TIDY_SOURCE
  const change = { opType: 'move', apply: { targetFolderId }, silentSuccess: isTidy } as const
  const groups: ChangeGroup[] = []
  for (const { action, items } of batches) {
    const emailIds = items.map(({ emailId }) => emailId)
    const hold = isTidy ? {} : await labelHold(action, emailIds, targetFolderId)
    groups.push({ action, changes: items.map(item => ({ ...filedMessageOf(item), ...change, ...hold })) })
  }
  const results = await enqueueSelection(groups, { source, toFolder: targetFolderId })
  return batches
    .flatMap(batch => batch.items)
    .map(({ accountId, askedId }, index) => {
      const { opId = '', cancelOut = false } = results[index] ?? {}
      return { accountId, emailId: askedId, opId, cancelOut }
    })
}

/** Messages in the trash are deleted for good, and are not in the receipt. */
export const deleteBatch = async (context: OpsContext, input: DeleteBatchInput): Promise<RemovalReceipt> => {
  const groups: ChangeGroup[] = []
  for (const { action, items } of await splitByAccount(context, input, 'delete-soft')) {
    const { 'delete-soft': soft = [], 'delete-permanent': permanent = [] } = Object.groupBy(items, item =>
      deleteOpType(item.folderWellKnownName),
    )
    const hold = removalHold(action)
    const undoContexts = await _removalUndoContexts(action.run, action.accountId, soft)
    const deletionOf = (item: DeletedItem): EnqueueInput => ({
      ...filedMessageOf(item),
      opType: deleteOpType(item.folderWellKnownName),
      apply: { folderWellKnownName: item.folderWellKnownName ?? null, ...undoContexts.get(item.emailId) },
    })
    const heldDeletions = soft.map(item => ({ ...deletionOf(item), ...hold }))
    groups.push({ action, changes: heldDeletions }, { action, changes: permanent.map(deletionOf) })
  }
  const results = await enqueueSelection(groups, { source: input.source })
  const changes = groups.flatMap(group => group.changes)
  return receiptOf(results.filter((_, index) => changes[index]?.opType === 'delete-soft'))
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
  const groups = (await splitByAccount(context, input, flag.opType)).map(({ action, items }) => ({
    action,
    changes: items.map(item => ({ ...messageOfItem(item), ...flag })),
  }))
  await enqueueSelection(groups, { source: input.source, value })
}

/**
 * Groups the selection by account, in the order in which the accounts first appear. Group posts are left out, and so
 * are accounts that had nothing else.
 */
const splitByAccount = async <Member extends Item>(
  context: OpsContext,
  { items, source }: BatchInput<Member>,
  opType: OpType,
): Promise<readonly AccountBatch<Member>[]> => {
  _assertStarted(context)
  // A window may still know an IMAP message by the id from before its last move, and a draft by that from before its
  // last save.
  const currentItems = items.map(item => ({
    ...item,
    emailId: context.movedIds.resolve(resolveEmailId(context, item.emailId)),
  }))
  const itemsByAccount = Map.groupBy(currentItems, item => item.accountId)
  const actions = [...itemsByAccount.keys()].map(accountId => beginAction(context, accountId))
  const kept = await _dropGroupMembers(context, itemsByAccount, opType, source)
  return actions
    .map(action => ({ action, items: kept.get(action.accountId) ?? [] }))
    .filter(batch => batch.items.length > 0)
}

/** Runs for all accounts before the first move is queued: one snoozed conversation refuses the whole selection. */
const prepareMoveOut = async (batches: readonly AccountBatch<Item>[], source?: string): Promise<void> => {
  for (const { action, items } of batches) {
    const emailIds = items.map(item => item.emailId)
    const references = emailIds.map(emailId => ({ emailId }))
    await _assertNotSnoozed(action.context, action.accountId, references, source)
    await _settleFolderMaskBeforeMoveOut(action, emailIds, items[0]?.accountEmail)
  }
}

/**
 * Stores all rows or none, and returns the results in their order. After a failure the window shows the whole selection
 * again, so no part of it may still be carried out.
 */
const enqueueSelection = async (
  groups: readonly ChangeGroup[],
  details: ActionDetails,
): Promise<readonly EnqueueResult[]> => {
  const rows = groups.flatMap(({ action, changes }) => changes.map(action.admit))
  const results = (await groups[0]?.action.run.opQueueStorage.enqueueAll(rows)) ?? []
  const unreported = [...results]
  for (const group of groups) reportGroup(group, unreported.splice(0, group.changes.length), details)
  for (const [action, ofAccount] of Map.groupBy(groups, group => group.action))
    refreshSourcesAndWake(
      action,
      ofAccount.flatMap(({ changes }) => changes),
    )
  return results
}

const reportGroup = (
  { action: { context, accountId }, changes }: ChangeGroup,
  results: readonly EnqueueResult[],
  details: ActionDetails,
): void => {
  const [first] = changes
  if (!first) return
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
}

const batchLogLine = (change: EnqueueInput, counts: string): string => {
  const start = `Batch enqueued op_type:${change.opType} account_id:${change.accountId}`
  if (change.opType === 'move')
    return `${start} target:${folderForLog(change.apply.targetFolderId)} ${counts}`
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
