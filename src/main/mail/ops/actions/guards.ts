// What is refused before anything is queued, whichever button, key or drag has asked for it: changes of a group
// mailbox's posts, and moves of snoozed conversations. A probe that fails lets the change through.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isGroupFolderId } from '#shared/mail/folder-ids.ts'
import { GROUP_OP_UNSUPPORTED_CODE, SNOOZE_IMMOVABLE_CODE } from '#shared/mail/refusals.ts'
import { isSnoozeEnabled, isSnoozeEnabledSync } from '#shared/mail/snooze.ts'
import { OP_KINDS, type OpType } from '#shared/types/op-kinds.ts'
import type { OpsContext } from '../ops-context.ts'
import { _trackAction, type TrackedAction } from './action-log.ts'

type GuardedOp = Readonly<{
  accountId: string
  opType: OpType
  emailIds?: readonly string[]
  threadId?: string
  /**
   * The folder that the user has picked as the object of the action. The one on the screen says nothing about a
   * message.
   */
  operandFolder?: string
  source?: string
  scope?: TrackedAction['scope']
}>

type MailReference = Readonly<{ emailId: string }> | Readonly<{ threadId: string }>

/** Whether group posts refuse this change. They can be answered, and nothing else. */
export const isGroupUnsupportedOp = (opType: OpType): boolean => !OP_KINDS[opType].isOfText

export const _assertGroupOpSupported = async (context: OpsContext, op: GuardedOp): Promise<void> => {
  if (!isGroupUnsupportedOp(op.opType)) return
  if (!isGroupFolderId(op.operandFolder, op.accountId) && !(await _anyRefIsGroupOwned(context, op))) return
  reportGroupRefusal(context, op)
  throw new Error(GROUP_OP_UNSUPPORTED_CODE)
}

/** Leaves group posts out of a selection, so that the rest is still changed. A list may come back empty. */
export const _dropGroupMembers = async <Item extends Readonly<{ emailId: string }>>(
  context: OpsContext,
  itemsByAccount: ReadonlyMap<string, readonly Item[]>,
  opType: OpType,
  source: string | undefined,
): Promise<ReadonlyMap<string, readonly Item[]>> => {
  if (!isGroupUnsupportedOp(opType)) return itemsByAccount
  const keptByAccount = new Map(itemsByAccount)
  for (const [accountId, items] of itemsByAccount) {
    const emailIds = items.map(item => item.emailId)
    const groupPosts = new Set(await _anyGroupOwnedIds(context, accountId, emailIds))
    if (groupPosts.size === 0) continue
    const kept = items.filter(item => !groupPosts.has(item.emailId))
    const counts = ` skipped:${groupPosts.size} kept:${kept.length}`
    reportGroupRefusal(context, { accountId, opType, source, scope: 'batch' }, counts)
    keptByAccount.set(accountId, kept)
  }
  return keptByAccount
}

export const _anyGroupOwnedIds = async (
  { run, log }: OpsContext,
  accountId: string,
  emailIds: readonly string[],
): Promise<readonly string[]> => {
  if (!run || emailIds.length === 0 || isImapAccountId(accountId)) return []
  try {
    return await run.opQueueStorage.listGroupOwnedEmailIds(accountId, emailIds)
  } catch (error) {
    log.warn('group-op probe failed', { accountId, msg: error })
    return []
  }
}

export const _threadHasGroupMember = async (
  { run, log }: OpsContext,
  accountId: string,
  threadId: string | null | undefined,
): Promise<boolean> => {
  if (!run || !threadId || isImapAccountId(accountId)) return false
  try {
    return await run.opQueueStorage.threadHasGroupMember(accountId, threadId)
  } catch (error) {
    log.warn('group-op thread probe failed', { accountId, msg: error })
    return false
  }
}

/**
 * Refuses to move snoozed mail: the snooze decides when a conversation returns to the inbox, and a move would fight it.
 */
export const _assertNotSnoozed = async (
  context: OpsContext,
  accountId: string,
  references: readonly MailReference[],
  source: string | undefined,
): Promise<void> => {
  const cache = context.run?.cache
  if (!cache || !isSnoozeEnabledSync()) return
  // Mostly nothing is snoozed, and asking for each message takes as long as archiving them all.
  if (references.length > 1 && !(await cache.hasSnoozes(accountId).catch(() => true))) return
  for (const reference of references) {
    const isHidden = await cache.isSnoozeHidden(accountId, reference).catch((error: unknown) => {
      context.log.warn('snooze probe failed', { accountId, msg: error })
      return false
    })
    if (!isHidden) continue
    // The server is asked only now: after the start its answer can take long, and hardly any mail is snoozed.
    if (!(await isSnoozeEnabled())) return
    const scope = 'threadId' in reference ? 'thread' : 'single'
    _trackAction(context, { action: 'snooze_move_blocked', source, scope, count: 1, accountId })
    throw new Error(SNOOZE_IMMOVABLE_CODE)
  }
}

const _anyRefIsGroupOwned = async (
  context: OpsContext,
  { accountId, emailIds = [], threadId }: GuardedOp,
): Promise<boolean> =>
  (await _anyGroupOwnedIds(context, accountId, emailIds)).length > 0 ||
  _threadHasGroupMember(context, accountId, threadId)

const reportGroupRefusal = (
  { log, telemetry }: OpsContext,
  { accountId, opType, source, scope = 'single' }: GuardedOp,
  counts = '',
): void => {
  const surface = source || 'unknown'
  log.info(`Group op refused account_id:${accountId} op_type:${opType} source:${surface}${counts}`)
  telemetry.groupOpRefused({ opType, surface, scope, accountId })
}
