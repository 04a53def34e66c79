// Starts to drag a line. Several messages are shown as their number.

import { useI18n } from 'vue-i18n'
import { setDragImage } from '#renderer/components/drag-image.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import type { ListModel } from '../list/list-model.ts'
import type { ListEntry } from '../list/list-types.ts'
import { buildRowDragPayload } from './drag-payload.ts'
import { scopeOfDrag, useMailDrag } from './mail-drag.ts'

/**
 * Must be called during a component's setup, since `useI18n` needs it. The handler builds the
 * payload afresh at each start, so it sees the current selection.
 */
export const useRowDrag = (list: ListModel) => {
  const { t } = useI18n()
  const { track } = useTracking()
  const { beginMailDrag } = useMailDrag()

  return {
    onRowDragStart(entry: ListEntry, event: DragEvent): void {
      const payload = buildRowDragPayload(list, entry)
      if (!payload) {
        // Cancels the browser's drag, so no drop can follow without a stored payload.
        event.preventDefault()
        return
      }
      const count = payload.emailIds.length
      beginMailDrag(payload, event.dataTransfer)
      // The count goes in twice: as the number in the text and as the choice of the plural form.
      // One message keeps the browser's own image.
      if (count > 1) setDragImage(event.dataTransfer, t('mail.list.bulkSelected', { n: count }, count))
      track('mail_drag_move_started', { count, scope: scopeOfDrag(payload) })
    },
  }
}
