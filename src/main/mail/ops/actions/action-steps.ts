// The steps that actions on messages, selections, conversations and folders have in common.

import { isImapAccountId, providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { isGmailUserLabel } from '#shared/mail/folder-ids.ts'
import { isTrashWellKnownName } from '#shared/mail/folders.ts'
import { IMAP_REMOVAL_UNDO_HOLD_MS } from '#shared/mail/limits.ts'
import type { RemovalReceipt } from '#shared/types/mail-changes.ts'
import type { EnqueueInput, EnqueueResult } from '#shared/types/op-queue.ts'
import { assertLease } from '../../sync/write-guards.ts'
import { _resolvePhysicalTargetFolder, listTouchedFolders } from '../commit/commit-targets.ts'
import type { OpsContext, OpsRun } from '../ops-context.ts'
import { _assertStarted, _wakeAccount, captureLease } from '../queue-access.ts'
import { _logEnqueueResult, _trackAction, OP_TYPE_TO_ACTION, type TrackedAction } from './action-log.ts'

/** Properties of an action's usage event that its rows do not contain. */
export type ActionDetails = Pick<TrackedAction, 'source' | 'toFolder' | 'value'>

/** Lets one action write into the queue of one account. */
export type AccountAction = Readonly<{
  context: OpsContext
  run: OpsRun
  accountId: string
  /**
   * Returns the row as it is to be stored now. Throws once the account has been removed or the queue stopped: a late
   * row would leave after the next sign-in.
   */
  admit(input: EnqueueInput): EnqueueInput
  enqueue(input: EnqueueInput): Promise<EnqueueResult>
}>

/** Must be called before the first `await` of an action. */
export const beginAction = (context: OpsContext, accountId: string): AccountAction => {
  const run = _assertStarted(context)
  const isSameAccount = captureLease(run, accountId)
  const admit = (input: EnqueueInput): EnqueueInput => {
    assertLease(() => _assertStarted(context) === run && isSameAccount())
    const { cache } = run
    const impliedTarget = cache && _resolvePhysicalTargetFolder(cache, input, { apply: input.apply })
    return { ...followMovedId(context, input), impliedTarget }
  }
  return { context, run, accountId, admit, enqueue: async input => run.opQueueStorage.enqueue(admit(input)) }
}

/**
 * Replaces the id that an IMAP message had before its last move: a separate window may still know only that one. The
 * move may also have ended while the guards ran, and its commit renames only stored rows.
 */
const followMovedId = ({ movedIds }: OpsContext, input: EnqueueInput): EnqueueInput =>
  input.emailId ? { ...input, emailId: movedIds.resolve(input.emailId) } : input

/** Queues the change of one message or conversation, with its log line and its usage event. */
export const enqueueAndReport = async (
  { context, accountId, enqueue }: AccountAction,
  input: EnqueueInput,
  details: ActionDetails,
): Promise<EnqueueResult> => {
  const { opType, emailId, threadId, sourceFolder } = input
  const result = await enqueue(input)
  _logEnqueueResult(context, opType, accountId, emailId ?? threadId, result)
  _trackAction(context, {
    ...details,
    action: OP_TYPE_TO_ACTION[opType] ?? opType,
    scope: emailId === null ? 'thread' : 'single',
    count: 1,
    accountId,
    folder: sourceFolder,
    merged: result.mergedCount,
  })
  return result
}

/**
 * Wakes the worker, and makes the windows read the folders again, which now show the change. Null stands for all
 * folders of the account.
 */
export const refreshAndWake = (
  { context, run, accountId }: AccountAction,
  folderIds: readonly (string | null | undefined)[],
): void => {
  for (const folderId of new Set(folderIds)) run.cache?.emitFolderRefresh(accountId, folderId ?? null)
  _wakeAccount(context, accountId)
}

/** Wakes the worker, and refreshes the folders that the changes take mail out of. */
export const refreshSourcesAndWake = (action: AccountAction, changes: readonly EnqueueInput[]): void =>
  refreshAndWake(
    action,
    changes.flatMap(change => listTouchedFolders(action.run.cache, change, change.sourceFolder)),
  )

/**
 * Keeps a removal on the device for as long as Undo is offered if the account is an IMAP one: no removal can be
 * reversed on an IMAP server.
 */
export const removalHold = ({
  context,
  accountId,
}: AccountAction): Pick<EnqueueInput, 'initialNextRetryAt'> =>
  isImapAccountId(accountId) ? { initialNextRetryAt: context.clock.now() + IMAP_REMOVAL_UNDO_HOLD_MS } : {}

/**
 * Keeps a Gmail move on the device while Undo is offered if its undo would lose labels. Another move gives back one of
 * the user's labels at most, and mail that returns from the trash shows under its own only after the next sync.
 */
export const labelHold = async (
  { context, run: { cache }, accountId }: AccountAction,
  emailIds: readonly string[],
  targetFolderId: string,
): Promise<Pick<EnqueueInput, 'initialNextRetryAt'>> => {
  if (!cache || providerKindFromAccountId(accountId) !== 'gmail') return {}
  const restorable = ['TRASH', 'SPAM'].includes(targetFolderId) ? 0 : 1
  // A failed read does not stop the move. Only its undo is then less exact.
  const foldersById = await cache.listFolderIdsForEmails(accountId, emailIds).catch(() => null)
  const losesLabels = foldersById
    ?.values()
    .some(folders => folders.filter(isGmailUserLabel).length > restorable)
  return losesLabels ? { initialNextRetryAt: context.clock.now() + IMAP_REMOVAL_UNDO_HOLD_MS } : {}
}

export const deleteOpType = (folderWellKnownName: string | null | undefined) =>
  isTrashWellKnownName(folderWellKnownName) ? 'delete-permanent' : 'delete-soft'

export const receiptOf = (results: readonly EnqueueResult[]): RemovalReceipt => ({
  opIds: results.map(result => result.opId).filter(Boolean),
})
