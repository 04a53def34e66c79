// Starts the drag of a line. Several messages show as their number.

import { useI18n } from 'vue-i18n'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import type { ListModel } from '../list/list-model.ts'
import type { ListEntry } from '../list/list-types.ts'
import { buildRowDragPayload } from './drag-payload.ts'
import { scopeOfDrag, useMailDrag } from './mail-drag.ts'

const IMAGE_OFFSET_PX = 12

export const useRowDrag = (list: ListModel) => {
  const { t } = useI18n()
  const { track } = useTracking()
  const { beginMailDrag } = useMailDrag()

  return {
    onRowDragStart(entry: ListEntry, event: DragEvent): void {
      const payload = buildRowDragPayload(list, entry)
      if (!payload) {
        event.preventDefault()
        return
      }
      const count = payload.emailIds.length
      beginMailDrag(payload, event.dataTransfer)
      if (count > 1) _setMultiDragImage(event.dataTransfer, t('mail.list.bulkSelected', { n: count }, count))
      track('mail_drag_move_started', { count, scope: scopeOfDrag(payload) })
    },
  }
}

const _setMultiDragImage = (data: DataTransfer | null, label: string): void => {
  if (!data) return
  const image = document.createElement('span')
  image.className = 'drag-count'
  image.textContent = label
  image.dir = 'auto'
  document.body.append(image)
  data.setDragImage(image, IMAGE_OFFSET_PX, IMAGE_OFFSET_PX)
  // By then the browser has taken its picture.
  setTimeout(() => image.remove())
}
