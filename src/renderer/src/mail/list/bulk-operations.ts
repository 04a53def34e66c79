// Passes the selection to the page, which changes the mail. Posts of a group mailbox cannot be changed and stay out.

import { useI18n } from 'vue-i18n'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { showToast } from '#renderer/core/toasts.ts'
import { isGroupEmailInView } from '../group-read.ts'
import type { ActionSource } from '../store/email/change-types.ts'
import type { ListModel } from './list-model.ts'
import type { ListSelection } from './list-selection.ts'

const BULK_DELETE_CONFIRM_FROM = 50

export type BulkOperations = ReturnType<typeof useBulkOperations>

export const useBulkOperations = (list: ListModel, { clearSelection }: ListSelection) => {
  const { props, emit, store, state, listedEmails } = list
  const { t } = useI18n()
  const { track } = useTracking()

  const partitionGroupRows = (ids: readonly string[]): readonly string[] => {
    const ownIds = ids.filter(id => !isGroupEmailInView(listedEmails.value.get(id), props.folderId))
    const n = ids.length - ownIds.length
    if (n > 0)
      showToast({ text: t('mail.toast.groupOpSkipped', { n }, n), logKey: 'mail.toast.groupOpSkipped' })
    return ownIds
  }

  const withSelection = (
    act: (ids: readonly string[]) => void,
    selectedIds: Iterable<string> = state.selectedIds,
  ): void => {
    const ids = partitionGroupRows([...selectedIds])
    if (ids.length > 0) act(ids)
  }

  const consumeSelection = (act: (ids: readonly string[]) => void, selectedIds?: Iterable<string>): void =>
    withSelection(ids => {
      act(ids)
      clearSelection()
    }, selectedIds)

  /** False in the trash: there the page itself asks before it deletes permanently. */
  const needsConfirmation = (ids: readonly string[]): boolean =>
    props.folderKey !== 'trash' && (state.selectionFromSelectAll || ids.length >= BULK_DELETE_CONFIRM_FROM)

  const deleteNow = (ids: readonly string[], source: ActionSource | undefined): void => {
    emit('bulk-delete', ids, source)
    clearSelection()
  }

  return {
    consumeSelection,
    bulkArchive: (source?: ActionSource) => consumeSelection(ids => emit('bulk-archive', ids, source)),
    bulkSpam: (source?: ActionSource) => consumeSelection(ids => emit('bulk-spam', ids, source)),
    bulkReportPhishing: (source?: ActionSource) =>
      consumeSelection(ids => emit('bulk-report-phishing', ids, source)),
    /** Pass the selection as it was when the user opened the choice of folders, if that took time. */
    bulkMove: (targetFolderId: string, selectedIds?: readonly string[]) =>
      consumeSelection(ids => emit('bulk-move', { ids, targetFolderId }), selectedIds),
    bulkMark: (marked: boolean, source?: ActionSource) =>
      consumeSelection(ids => emit('bulk-mark', { ids, marked }, source)),
    /**
     * Keeps the selection: marking as read is often the step before archiving. The user's own replies in Sent came
     * along with their conversation, and are never marked as unread.
     */
    bulkMarkRead: (isRead: boolean, source?: ActionSource) =>
      withSelection(ids =>
        emit('bulk-mark-read', { ids: isRead ? ids : store.selectRemovableIds(ids), isRead }, source),
      ),

    bulkDelete: (source?: ActionSource) =>
      withSelection(ids => {
        if (!needsConfirmation(ids)) return deleteNow(ids, source)
        state.pendingBulkDelete = { ids, removableCount: store.selectRemovableIds(ids).length, source }
        track('mail_bulk_delete_confirm_shown', {
          count: ids.length,
          from_select_all: state.selectionFromSelectAll,
        })
      }),

    onBulkDeleteConfirmed(): void {
      const pending = state.pendingBulkDelete
      if (!pending) return
      state.pendingBulkDelete = null
      track('mail_bulk_delete_confirm_accepted', { count: pending.ids.length })
      deleteNow(pending.ids, pending.source)
    },

    onBulkDeleteCancelled(): void {
      state.pendingBulkDelete = null
    },
  }
}
