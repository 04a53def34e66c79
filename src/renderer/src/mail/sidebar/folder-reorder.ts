// Lets the user change the order of folders by dragging them.

import { shallowRef } from 'vue'
import { whenDragEnds } from '#renderer/components/drag-end.ts'
import { setDragImage } from '#renderer/components/drag-image.ts'
import { setSidebarFolderOrder } from '#renderer/core/preferences/preference-setters.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { applySavedOrder, type DropEdge, moveInOrder } from '#renderer/core/saved-order.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { isGroupFolderId, isVirtualFolderId, SIDEBAR_ROOT_SCOPE } from '#shared/mail/folder-ids.ts'
import { findFolderById } from '#shared/mail/folder-tree.ts'
import { listOf } from '#shared/outside-values.ts'
import type { Account, Folder } from '#shared/types/account.ts'
import { splitAccountFolders } from './sidebar-folds.ts'
import type { FolderRow } from './sidebar-rows.ts'

type Ids = readonly string[]

/**
 * The top-level folders of an account stand in two groups, and a drag stays within one of them.
 */
type Buckets = Readonly<Record<FolderRow['bucket'], Ids>>

/** Not plain text, or the folder's id could be dropped into a message that is being written. */
const FOLDER_DRAG_MIME = 'application/x-vedovud-folder'

/** Whether the row can be dragged. Only folders of the provider can. */
export const isRowDraggable = ({ account, entry: { folderId } }: FolderRow): boolean =>
  account !== null && !isVirtualFolderId(folderId) && !isGroupFolderId(folderId, account.id)

export const useFolderReorder = () => {
  const { track } = useTracking()
  const folderDrag = shallowRef<FolderRow | null>(null)
  const folderDropTarget = shallowRef<Readonly<{ rowId: string; edge: DropEdge }> | null>(null)

  // Clears the dragged row and the drop mark together, so that no row keeps a class from a
  // finished drag.
  const endFolderDrag = (): void => {
    folderDrag.value = null
    folderDropTarget.value = null
  }

  return {
    leaveFolderRows(): void {
      folderDropTarget.value = null
    },

    // The drop mark comes before the dragging style, so the dragged row shows the line too while
    // the pointer is over itself.
    folderRowDropClass(row: FolderRow): string | undefined {
      if (folderDropTarget.value?.rowId === row.id) return `drop-${folderDropTarget.value.edge}`
      return folderDrag.value?.id === row.id ? 'is-dragging' : undefined
    },

    onFolderDragStart(row: FolderRow, { dataTransfer }: DragEvent): void {
      folderDrag.value = row
      // Registered before the check of dataTransfer, so the state set above is cleared even when
      // the event carries no data.
      whenDragEnds(endFolderDrag)
      if (!dataTransfer) return
      dataTransfer.effectAllowed = 'move'
      dataTransfer.setData(FOLDER_DRAG_MIME, row.entry.folderId)
      // A picture of the whole row would hide the line that marks its new place.
      setDragImage(dataTransfer, row.entry.label)
    },

    onFolderDragOver(row: FolderRow, event: DragEvent): void {
      // Cleared first, so a row that cannot take the folder does not leave the line standing at
      // the previous row.
      folderDropTarget.value = null
      if (!_isValidDropTarget(folderDrag.value, row) || !(event.currentTarget instanceof HTMLElement)) return
      // Browsers refuse a drop unless dragover is cancelled, so this is reached for valid targets
      // only.
      event.preventDefault()
      const { top, height } = event.currentTarget.getBoundingClientRect()
      // The middle of the row decides. With a top of 100 and a height of 28 it lies at 114: a
      // pointer at 113 means before, one at 114 means after.
      folderDropTarget.value = { rowId: row.id, edge: event.clientY < top + height / 2 ? 'before' : 'after' }
    },

    async onFolderDrop(row: FolderRow, event: DragEvent): Promise<void> {
      // The dragged row and the edge must be read before endFolderDrag, which sets both refs to
      // null.
      const dragged = folderDrag.value
      const edge = folderDropTarget.value?.edge ?? 'before'
      endFolderDrag()
      if (!dragged || !row.account || !_isValidDropTarget(dragged, row)) return
      event.preventDefault()

      const { account, bucket } = row
      const { scope } = row.entry
      // Null means that the row lies below a parent folder. There the scope is the parent's id,
      // and one plain list of siblings is enough.
      const buckets = scope === SIDEBAR_ROOT_SCOPE ? _rootBucketIds(account) : null
      const siblings = buckets ? buckets[bucket] : childIds(account, scope)
      const move = moveInOrder(siblings, dragged.entry.folderId, row.entry.folderId, edge)
      // Without a move there is nothing to save or to track.
      if (!move) return
      // Only the group of the dropped row changes, but the list is saved whole. With top [a, b]
      // and more [c, d], dragging d before c saves [a, b, d, c].
      const order = buckets ? joinBuckets({ ...buckets, [bucket]: move.ids }) : move.ids
      // The event is tracked after the order has been saved, and not at all if the setter reports
      // no success.
      if (!(await setSidebarFolderOrder(account.id, scope, order))) return
      track('mail_folder_reorder', {
        provider: account.platform.toLowerCase() || 'unknown',
        scope: buckets ? 'root' : 'child',
        bucket,
        from_index: move.fromIndex,
        to_index: move.toIndex,
      })
    },
  }
}

/**
 * Both rows must share account, scope and group, so a drag reorders siblings and cannot move a
 * folder to another parent. The check that the target is draggable also rules out rows without an
 * account.
 */
const _isValidDropTarget = (dragged: FolderRow | null, row: FolderRow): boolean =>
  dragged !== null &&
  isRowDraggable(row) &&
  row.account?.id === dragged.account?.id &&
  row.entry.scope === dragged.entry.scope &&
  row.bucket === dragged.bucket

const idsOf = (folders: readonly Folder[]): Ids => folders.map(({ id }) => id)

const _rootBucketIds = (account: Account): Buckets => {
  const { top, more } = splitAccountFolders(account)
  return { top: idsOf(top), more: idsOf(more) }
}

/** The order of both groups is saved in one list. */
const joinBuckets = ({ top, more }: Buckets): Ids => [...top, ...more]

/**
 * The saved order is applied before the move, so that a new drag builds on the earlier ones and
 * not on the order of the provider.
 */
const childIds = (account: Account, parentId: string): Ids => {
  const children = idsOf(listOf(findFolderById(account, parentId)?.children))
  return applySavedOrder(children, appPreferences.sidebarFolderOrder[account.id]?.[parentId], id => id)
}
