// Finds the mail that the menu of a line changes: the selection that the line belongs to, its closed conversation, or
// one message.

import { planThreadMarkToggle } from '../../thread-mark-plan.ts'
import type { BulkOperations } from '../bulk-operations.ts'
import type { ListModel } from '../list-model.ts'
import type { ListEntry } from '../list-types.ts'
import { findSelectionAround, threadRowActionPayload } from '../row-context.ts'
import { threadMemberUnion } from '../thread-rows.ts'

export type RowTarget = Readonly<{
  kind: 'bulk' | 'thread' | 'single'
  /** Runs a change that needs only the ids of the messages, and ends their selection. */
  change(act: (ids: readonly string[]) => void): void
  archive(): void
  remove(): void
  markRead(isRead: boolean): void
  mark(marked: boolean): void
  reportPhishing(): void
  move(targetFolderId: string): void
}>

const SOURCE = 'context_menu'

export const resolveRowTarget = (list: ListModel, bulk: BulkOperations, entry: ListEntry): RowTarget => {
  const selectedIds = findSelectionAround(list, entry)
  if (selectedIds) return toSelectionTarget(bulk, selectedIds)
  return toThreadTarget(list, entry) ?? toMessageTarget(list, entry)
}

const toSelectionTarget = (bulk: BulkOperations, selectedIds: readonly string[]): RowTarget => ({
  kind: 'bulk',
  change: bulk.consumeSelection,
  archive: () => bulk.bulkArchive(SOURCE),
  remove: () => bulk.bulkDelete(SOURCE),
  markRead: isRead => bulk.bulkMarkRead(isRead, SOURCE),
  mark: marked => bulk.bulkMark(marked, SOURCE),
  reportPhishing: () => bulk.bulkReportPhishing(SOURCE),
  // The selection can change while a new folder is created, so the ids are passed.
  move: targetFolderId => bulk.bulkMove(targetFolderId, selectedIds),
})

const toThreadTarget = (list: ListModel, entry: ListEntry): RowTarget | null => {
  const payload = threadRowActionPayload(list, entry)
  if (!payload) return null
  const { memberIds, ...thread } = payload
  return {
    ...toIdsTarget(list, memberIds, thread.accountId),
    kind: 'thread',
    archive: () => list.emit('thread-archive', payload),
    remove: () => list.emit('thread-trash', payload),
    // The user's own replies in Sent are never marked as unread.
    markRead: isRead =>
      list.emit(
        'bulk-mark-read',
        { ids: isRead ? memberIds : list.store.selectRemovableIds(memberIds), isRead },
        SOURCE,
      ),
    // `marked` is what the line showed when the user chose: messages that were read since can have a star.
    mark(marked) {
      const members = threadMemberUnion(entry.row, list.conversations.value)
      const plan = planThreadMarkToggle(members, !marked, entry.row.representative.id)
      if (plan) list.emit('bulk-mark', plan, SOURCE)
    },
    move: targetFolderId => list.emit('thread-move', { ...thread, targetFolderId }),
  }
}

const toMessageTarget = (list: ListModel, { id, email, row }: ListEntry): RowTarget =>
  toIdsTarget(list, [id], email.accountId || row.representative.accountId)

const toIdsTarget = ({ emit }: ListModel, ids: readonly string[], accountId: string): RowTarget => ({
  kind: 'single',
  change: act => act(ids),
  archive: () => emit('bulk-archive', ids, SOURCE),
  remove: () => emit('bulk-delete', ids, SOURCE),
  markRead: isRead => emit('bulk-mark-read', { ids, isRead }, SOURCE),
  mark: marked => emit('bulk-mark', { ids, marked }, SOURCE),
  reportPhishing: () =>
    emit('bulk-report-phishing', ids, SOURCE, accountId ? ids.map(emailId => ({ emailId, accountId })) : []),
  move: targetFolderId => emit('bulk-move', { ids, targetFolderId }),
})
