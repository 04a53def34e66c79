// Changes of one message. None of them asks a server: the row in the queue shows the change until its worker has sent it.

import { randomUUID } from 'node:crypto'
import { providerKindFromAccountId } from '#shared/mail/account-ids.ts'
import { GMAIL_SYNTHETIC_ARCHIVE_ID, isRestorableFolder } from '#shared/mail/folder-ids.ts'
import type { InboxLabel, RemovalReceipt } from '#shared/types/mail-changes.ts'
import type { EnqueueInput, EnqueueResult } from '#shared/types/op-queue.ts'
import { hasStableMoveIds } from '../op-families.ts'
import type { OpsContext } from '../ops-context.ts'
import { _removalUndoContexts } from '../undo/undo-context.ts'
import { _emitReductionMergedIfNeeded, _trackAction } from './action-log.ts'
import {
  type AccountAction,
  type ActionDetails,
  beginAction,
  deleteOpType,
  enqueueAndReport,
  labelHold,
  receiptOf,
  refreshAndWake,
  refreshSourcesAndWake,
  removalHold,
} from './action-steps.ts'
import { _settleFolderMaskBeforeMoveOut } from './folder-read.ts'
import { _assertGroupOpSupported, _assertNotSnoozed } from './guards.ts'

type MessageInput = Readonly<{
  accountId: string
  emailId: string
  accountEmail?: string
  /** Where the user has acted: a button, a key, a menu. */
  source?: string
}>

export type MarkReadInput = MessageInput & Readonly<{ isRead: boolean }>
export type StarInput = MessageInput & Readonly<{ isStarred: boolean }>
export type ArchiveInput = MessageInput &
  Readonly<{
    sourceFolder: string
    /** The to-do that counts as done with the change, until a server refuses that. */
    todoId?: string | undefined
  }>
/** With an `inboxLabelId`, the message returns to Gmail's inbox under that label. */
export type MoveInput = ArchiveInput & InboxLabel & Readonly<{ targetFolderId: string }>
export type DeleteInput = ArchiveInput & Readonly<{ folderWellKnownName?: string | null }>
export type SpamInput = MessageInput & Readonly<{ sourceFolder?: string }>
export type NotSpamInput = SpamInput &
  Readonly<{
    /** For an undo: the folder of the message when it was reported. */
    restoreFolderId?: string | undefined
  }>

/** The source of a "read" mark that is set by opening a message. */
const READ_BY_OPENING = 'auto_read'

export const markRead = (context: OpsContext, input: MarkReadInput): Promise<void> => {
  const { accountId, emailId, accountEmail, isRead, source } = input
  const message = { accountId, emailId, accountEmail }
  // A failure is not shown: in a folder that is shared read-only, mail always stays unread.
  const silentFailure = source === READ_BY_OPENING
  return setFlag(
    context,
    { ...message, opType: 'mark-read', apply: { isRead }, silentFailure },
    { source, value: isRead },
  )
}

export const toggleStar = (context: OpsContext, input: StarInput): Promise<void> => {
  const { accountId, emailId, accountEmail, isStarred, source } = input
  const change = { accountId, emailId, accountEmail, opType: 'star', apply: { isStarred } } as const
  return setFlag(context, change, { source, value: isStarred })
}

export const archive = async (context: OpsContext, input: ArchiveInput): Promise<RemovalReceipt> => {
  const { source, ...asked } = input
  const message = { ...asked, emailId: context.movedIds.resolve(asked.emailId) }
  const { accountId, emailId } = message
  const action = beginAction(context, accountId)
  await _assertGroupOpSupported(context, { accountId, opType: 'archive', emailIds: [emailId], source })
  await _assertNotSnoozed(context, accountId, [{ emailId }], source)
  await _settleFolderMaskBeforeMoveOut(action, [emailId], message.accountEmail)
  const apply = { ...(await _removalUndoContexts(action.run, accountId, [message])).get(emailId) }
  const change = { ...message, opType: 'archive', apply, ...removalHold(action) } as const
  const result = await enqueueAndReport(action, change, { source })
  refreshSourcesAndWake(action, [change])
  return receiptOf([result])
}

/**
 * Moves a message. Also takes the id that an IMAP message had before its last move, which is all that the undo of a
 * move knows.
 */
export const move = async (context: OpsContext, input: MoveInput): Promise<void> => {
  const { accountId, accountEmail, sourceFolder, targetFolderId, inboxLabelId, source, todoId } = input
  const action = beginAction(context, accountId)
  const emailId = context.movedIds.resolve(input.emailId)
  const opType = 'move'
  const guarded = { accountId, opType, emailIds: [emailId], operandFolder: targetFolderId, source } as const
  await _assertGroupOpSupported(context, guarded)
  await _assertNotSnoozed(context, accountId, [{ emailId }], source)
  await _settleFolderMaskBeforeMoveOut(action, [emailId], accountEmail)
  const message = { accountId, emailId, accountEmail, sourceFolder }
  if (inboxLabelId) {
    await returnWithLabel(action, message, { inboxLabelId, inboxId: targetFolderId })
    const moved = { action: opType, scope: 'single', count: 1, accountId, folder: sourceFolder } as const
    _trackAction(context, { ...moved, source, toFolder: targetFolderId })
  } else
    await enqueueAndReport(
      action,
      {
        ...message,
        ...(await labelHold(action, [emailId], targetFolderId)),
        opType,
        apply: { targetFolderId },
        todoId,
      },
      { source, toFolder: targetFolderId },
    )
  refreshAndWake(action, [sourceFolder])
}

/** Deletes a message. One in the trash is deleted for good, and that has no undo. */
export const deleteEmail = async (context: OpsContext, input: DeleteInput): Promise<RemovalReceipt> => {
  const { source, folderWellKnownName = null, ...message } = input
  const { accountId, emailId } = message
  const action = beginAction(context, accountId)
  const opType = deleteOpType(folderWellKnownName)
  await _assertGroupOpSupported(context, { accountId, opType, emailIds: [emailId], source })
  const canUndo = opType === 'delete-soft'
  const undoContexts = await _removalUndoContexts(action.run, accountId, canUndo ? [message] : [])
  const apply = { folderWellKnownName, ...undoContexts.get(emailId) }
  const change: EnqueueInput = { ...message, opType, apply, ...(canUndo && removalHold(action)) }
  const result = await enqueueAndReport(action, change, { source })
  refreshAndWake(action, [message.sourceFolder])
  return receiptOf(canUndo ? [result] : [])
}

export const markSpam = (context: OpsContext, input: SpamInput): Promise<void> =>
  reportMessage(context, 'mark-spam', input)

export const reportPhishing = (context: OpsContext, input: SpamInput): Promise<void> =>
  reportMessage(context, 'report-phishing', input)

/** Takes back a spam report. Like `move`, it accepts the id that an IMAP message had before it was reported. */
export const notSpam = async (context: OpsContext, input: NotSpamInput): Promise<void> => {
  const { accountId, accountEmail, sourceFolder, restoreFolderId, source } = input
  const action = beginAction(context, accountId)
  const emailId = context.movedIds.resolve(input.emailId)
  if (restoreFolderId && mustReturnByMove(action, restoreFolderId)) {
    const message = { accountId, emailId, accountEmail, sourceFolder }
    const move = { ...message, opType: 'move', apply: { targetFolderId: restoreFolderId } } as const
    const result = await enqueueAndReport(action, move, { source, toFolder: restoreFolderId })
    refreshAndWake(action, [_spamRefreshFolder(result, sourceFolder)])
    return
  }
  const result = await enqueueSpamVerdict(action, 'not-spam', { ...input, emailId })
  // Gmail moves mail that is marked as "not spam" into the inbox, so a message that was not there is archived again.
  if (context.reportedOutsideInbox.delete(emailId) && restoreFolderId)
    await action.enqueue({
      accountId,
      emailId,
      accountEmail,
      opType: 'archive',
      apply: {},
      silentSuccess: true,
      sourceFolder: action.run.cache?.resolveWellKnownFolderId(accountId, 'inbox') ?? undefined,
    })
  const isPlainInsert = result.mergedCount === 0 && !result.cancelOut
  if (isPlainInsert && hasStableMoveIds(accountId)) await showInInbox(action, emailId, result.opId)
  refreshAndWake(action, [_spamRefreshFolder(result, sourceFolder)])
}

/**
 * Whether a message has to be moved to get back to its folder. "Not spam" moves it to the inbox, and only Gmail keeps
 * its labels.
 */
const mustReturnByMove = ({ run: { cache }, accountId }: AccountAction, folderId: string): boolean =>
  providerKindFromAccountId(accountId) !== 'gmail' &&
  isRestorableFolder(folderId) &&
  folderId !== cache?.resolveWellKnownFolderId(accountId, 'inbox')

/**
 * Returns a message to Gmail's inbox under a label. Only mail that returns as "not spam" keeps its label there, so it
 * gets the label first.
 */
const returnWithLabel = async (
  { context, run, admit }: AccountAction,
  message: Pick<EnqueueInput, 'accountId' | 'emailId' | 'accountEmail' | 'sourceFolder'>,
  { inboxLabelId, inboxId }: Readonly<{ inboxLabelId: string; inboxId: string }>,
): Promise<void> => {
  const toInbox = { ...message, sourceFolder: GMAIL_SYNTHETIC_ARCHIVE_ID, opType: 'not-spam' } as const
  const undoOf = { opId: randomUUID(), createdAt: context.clock.now(), isSecondMove: true }
  const steps: readonly EnqueueInput[] =
    message.sourceFolder === inboxLabelId
      ? [{ ...toInbox, apply: {}, silentSuccess: true }]
      : [
          { ...message, opType: 'move', apply: { targetFolderId: inboxLabelId }, undoOf },
          { ...toInbox, apply: { restoreFolderId: inboxId }, undoOf: { ...undoOf, after: true } },
        ]
  await run.opQueueStorage.enqueueAll(steps.map(admit))
}

const setFlag = async (
  context: OpsContext,
  change: EnqueueInput & Readonly<{ emailId: string }>,
  details: ActionDetails,
): Promise<void> => {
  const { accountId, emailId, opType } = change
  const action = beginAction(context, accountId)
  await _assertGroupOpSupported(context, { accountId, opType, emailIds: [emailId], source: details.source })
  const { mergedCount } = await enqueueAndReport(action, change, details)
  refreshAndWake(action, [null])
  _emitReductionMergedIfNeeded(context, { accountId, emailId, opType, mergedCount })
}

const reportMessage = async (
  context: OpsContext,
  opType: 'mark-spam' | 'report-phishing',
  input: SpamInput,
): Promise<void> => {
  const { accountId, emailId } = input
  const action = beginAction(context, accountId)
  const undoContexts = await _removalUndoContexts(action.run, accountId, [input])
  const result = await enqueueSpamVerdict(action, opType, input)
  if (undoContexts.get(emailId)?.wasInInbox === false) context.reportedOutsideInbox.add(emailId)
  else context.reportedOutsideInbox.delete(emailId)
  refreshAndWake(action, [_spamRefreshFolder(result, input.sourceFolder)])
}

/**
 * Queues a verdict on spam, also without a source folder: its row replaces a waiting move, which would otherwise be
 * sent after it.
 */
const enqueueSpamVerdict = async (
  action: AccountAction,
  opType: 'mark-spam' | 'report-phishing' | 'not-spam',
  { accountId, emailId, accountEmail, sourceFolder, source }: SpamInput,
): Promise<EnqueueResult> => {
  await _assertGroupOpSupported(action.context, { accountId, opType, emailIds: [emailId], source })
  const change = { accountId, emailId, accountEmail, sourceFolder, opType, apply: {} }
  return enqueueAndReport(action, change, { source })
}

/**
 * The folder to refresh, or null for all: a row that was replaced has hidden the message from a folder that is no
 * longer known.
 */
const _spamRefreshFolder = ({ mergedCount }: EnqueueResult, sourceFolder: string | undefined) =>
  mergedCount > 0 ? null : sourceFolder

/** Shows a message in the inbox at once by writing the cache. The queue can only hide a message from a folder. */
const showInInbox = async (
  { context: { log }, run: { cache }, accountId }: AccountAction,
  emailId: string,
  opId: string,
): Promise<void> => {
  const inboxId = cache?.resolveWellKnownFolderId(accountId, 'inbox')
  if (!cache || !inboxId) return
  const target = { accountId, emailIds: [emailId], threadId: null }
  const write = () => cache.relocateEmailToFolder(emailId, accountId, inboxId)
  try {
    await (cache.unreadCorrections?.trackOptimisticWrite({ opId, target, write }) ?? write())
  } catch (error) {
    log.warn('not-spam optimistic relocate failed', { accountId, emailId, msg: error })
  }
}
