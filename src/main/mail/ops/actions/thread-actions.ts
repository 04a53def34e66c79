// Changes of a whole conversation. Each is one row in the queue, which names the conversation and no message.

import { threadActionSourceFolderId } from '#main/mail-api/actions/single-actions.ts'
import { isRestorableFolder } from '#shared/mail/folder-ids.ts'
import type { RemovalReceipt } from '#shared/types/mail-changes.ts'
import type { OpApply } from '#shared/types/op-kinds.ts'
import { hasStableMoveIds, removalReversible } from '../op-families.ts'
import type { OpsContext } from '../ops-context.ts'
import {
  type AccountAction,
  beginAction,
  enqueueAndReport,
  labelHold,
  receiptOf,
  refreshAndWake,
  refreshSourcesAndWake,
  removalHold,
} from './action-steps.ts'
import { _settleFolderMaskBeforeMoveOut } from './folder-read.ts'
import { _assertGroupOpSupported, _assertNotSnoozed } from './guards.ts'

/**
 * `platform` is stored with the queued change, whereas `source` goes to the report and stays out
 * of the stored payload.
 */
export type ThreadInput = Readonly<{
  accountId: string
  threadId: string
  sourceFolder: string
  platform?: string
  source?: string
}>

export type ThreadMoveInput = ThreadInput & Readonly<{ targetFolderId: string }>

type UndoSnapshot = Pick<
  OpApply['thread-archive'],
  'undoMemberIds' | 'undoMembers' | 'undoThreadInInbox' | 'undoOthers'
>

/** A larger conversation is put back as a whole, not member by member. */
const UNDO_MEMBER_SNAPSHOT_CAP = 50

/**
 * Gives no receipt, unlike the two removals below. The checks are awaited before anything is
 * queued, so a change that they refuse leaves no row behind.
 */
export const threadMove = async (context: OpsContext, input: ThreadMoveInput): Promise<void> => {
  const { accountId, threadId, targetFolderId, sourceFolder, platform, source } = input
  const action = beginAction(context, accountId)
  const opType = 'thread-move'
  await _assertGroupOpSupported(context, { ...input, opType, operandFolder: targetFolderId, scope: 'thread' })
  await _assertNotSnoozed(context, accountId, [{ threadId }], source)
  const apply = { threadId, targetFolderId, platform }
  // The members serve the read mask and the hold alone. The row itself has a null `emailId` and
  // stands for the whole conversation, so an empty list after a failed read still lets the move
  // through.
  const memberIds = await listMembers(action, threadId)
  // Comes before the row is queued, while the members still count as mail of the source folder.
  await _settleFolderMaskBeforeMoveOut(action, memberIds, undefined)
  const hold = await labelHold(action, memberIds, targetFolderId)
  await enqueueAndReport(
    action,
    { accountId, emailId: null, threadId, opType, apply, sourceFolder, ...hold },
    { source, toFolder: targetFolderId },
  )
  refreshAndWake(action, [sourceFolder])
}

/**
 * Lists the members for the read mask alone. What an undo needs is read separately in
 * `removeThread`.
 */
export const threadArchive = async (context: OpsContext, input: ThreadInput): Promise<RemovalReceipt> => {
  const { accountId, threadId, source } = input
  const action = beginAction(context, accountId)
  await _assertGroupOpSupported(context, { ...input, opType: 'thread-archive', scope: 'thread' })
  await _assertNotSnoozed(context, accountId, [{ threadId }], source)
  await _settleFolderMaskBeforeMoveOut(action, await listMembers(action, threadId), undefined)
  return removeThread(action, 'thread-archive', input)
}

/** Deletes a conversation, also a snoozed one. */
export const threadTrash = async (context: OpsContext, input: ThreadInput): Promise<RemovalReceipt> => {
  // Goes from the group check straight to the removal: neither the snooze check nor the settling
  // of the read mask is part of a deletion.
  const action = beginAction(context, input.accountId)
  await _assertGroupOpSupported(context, { ...input, opType: 'thread-trash', scope: 'thread' })
  return removeThread(action, 'thread-trash', input)
}

/** Lists the members, or none after a failure, which must not stop the change itself. */
const listMembers = async (
  { run: { cache }, accountId }: AccountAction,
  threadId: string,
): Promise<readonly string[]> => (await cache?.listThreadMemberIds(accountId, threadId).catch(() => [])) ?? []

/**
 * The common end of archiving and deleting. The checks belong to the callers and must have passed
 * before.
 */
const removeThread = async (
  action: AccountAction,
  opType: 'thread-archive' | 'thread-trash',
  { accountId, threadId, sourceFolder, platform, source }: ThreadInput,
): Promise<RemovalReceipt> => {
  // The snapshot has to be complete before the row is queued. It asks for the shown members, and a
  // waiting removal would already leave them out.
  const apply = { threadId, platform, ...(await _undoMemberSnapshot(action, threadId, sourceFolder)) }
  const change = { accountId, emailId: null, threadId, opType, apply, sourceFolder, ...removalHold(action) }
  const result = await enqueueAndReport(action, change, { source })
  refreshSourcesAndWake(action, [change])
  return receiptOf([result])
}

/**
 * Notes where the members are before the removal, as far as an undo needs it and cannot tell it from the source folder.
 */
const _undoMemberSnapshot = async (
  { run: { cache }, accountId }: AccountAction,
  threadId: string,
  sourceFolder: string,
): Promise<UndoSnapshot> => {
  // An empty snapshot adds no undo fields to the payload.
  if (!cache || !removalReversible(accountId)) return {}
  const listMembersUpToCap = async () => {
    // Asks for one more than the cap to tell a full list from a cut one: 50 ids are returned as
    // they are, while 51 mean a larger conversation and give undefined, as does an empty list.
    const limit = UNDO_MEMBER_SNAPSHOT_CAP + 1
    const ids = await cache.listShownThreadMembers(accountId, threadId, sourceFolder, limit)
    return ids.length > 0 && ids.length < limit ? ids : undefined
  }
  // Where ids outlive a move, the ids alone are enough, and they are needed just when the action
  // was limited to the source folder.
  if (hasStableMoveIds(accountId)) {
    const isLimitedToFolder = threadActionSourceFolderId(accountId, undefined, sourceFolder) !== undefined
    return isLimitedToFolder ? { undoMemberIds: await listMembersUpToCap() } : {}
  }

  const inboxId = cache.resolveWellKnownFolderId(accountId, 'inbox')
  if (!inboxId) return {}
  const allIds = await cache.listThreadMemberIds(accountId, threadId)
  const foldersById = new Map(await cache.listFolderIdsForEmails(accountId, allIds))
  // No entry in the map means that the place is unknown. That differs from an entry with an empty
  // list, which is set below for archived mail.
  const unplacedIds = allIds.filter(id => !foldersById.has(id))
  // Archived mail without any label comes into the cache with its conversation, and gets no folder there.
  const archivedIds = unplacedIds.length > 0 ? await cache.listUnlabelledEmails(unplacedIds) : []
  for (const id of archivedIds) foldersById.set(id, [])
  const [trashId, spamId] = (['trash', 'spam'] as const).map(key =>
    cache.resolveWellKnownFolderId(accountId, key),
  )
  // After an undo a message has no folder until a sync brings its labels, and it may well lie in the inbox.
  const isSomeUnplaced = archivedIds.length < unplacedIds.length
  // Collects the members that lay outside both the inbox and the source folder. One in the trash
  // gives `place: 'trash'`, an archived one with an empty list gives an undefined place, and one
  // of unknown place is left out.
  const undoOthers = allIds.flatMap((id): UndoSnapshot['undoOthers'] & object => {
    const folders = foldersById.get(id)
    if (!folders || folders.includes(inboxId) || folders.includes(sourceFolder)) return []
    const place = folders.includes(trashId ?? '')
      ? 'trash'
      : folders.includes(spamId ?? '')
        ? 'spam'
        : undefined
    return [{ id, place }]
  })
  const others = undoOthers.length > 0 ? { undoOthers } : {}
  // For a removal from the inbox, or from a folder that cannot be restored, the members elsewhere
  // are all that is noted.
  if (sourceFolder === inboxId || !isRestorableFolder(sourceFolder)) return others
  const memberIds = await listMembersUpToCap()
  // An unplaced member counts as lying in the inbox. Otherwise one shown member settles the
  // question, hence the limit of 1.
  const undoThreadInInbox =
    isSomeUnplaced || (await cache.listShownThreadMembers(accountId, threadId, inboxId, 1)).length > 0
  // With no shown member, or more than 50, the undo gets no list of members and has to treat the
  // conversation as a whole.
  if (!memberIds) return { ...others, undoThreadInInbox }
  const undoMembers = memberIds.map(id => ({
    id,
    wasInInbox: foldersById.get(id)?.includes(inboxId) ?? false,
  }))
  return { ...others, undoMembers, undoThreadInInbox }
}
