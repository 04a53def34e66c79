// Turns drags of chips, and Alt with an arrow key, into the moves that a row of recipients asks of its host.

import { ref, watch } from 'vue'
import { recordOf, wordOf } from '#shared/read-fields.ts'
import { RECIPIENT_FIELDS, type RecipientField, type RecipientMove } from './chip-moves.ts'

type RecipientDragPayload = Readonly<{ field: RecipientField; index: number; email: string }>

type MovableRow = Readonly<{
  /** Undefined while the chips of this row cannot be moved. */
  field: () => RecipientField | undefined
  entries: () => readonly string[]
  root: () => HTMLElement | null
  onMoveStart: () => void
  move: (move: RecipientMove) => void
}>

export const DRAG_MIME = 'application/x-vedovud-recipient'

export const useChipDrag = (row: MovableRow) => {
  const draggedIndex = ref<number>()
  const dropSlot = ref<number>()
  /** True while a chip of another row is dragged over this one. */
  const isDragOver = ref(false)

  const listChips = () => [...(row.root()?.querySelectorAll('.recipient-chip') ?? [])]
  const isRightToLeft = () => row.root()?.matches(':dir(rtl)') ?? false

  const clearDropTarget = () => {
    dropSlot.value = undefined
    isDragOver.value = false
  }
  const onDragEnd = () => {
    draggedIndex.value = undefined
    clearDropTarget()
  }
  // Ends the drag also for a chip that has moved to another row: its element is gone before the event of the end.
  watch(() => row.entries().length, onDragEnd)

  const onDragStart = ({ dataTransfer }: DragEvent, index: number, email: string) => {
    const field = row.field()
    if (!field || !dataTransfer) return
    row.onMoveStart()
    draggedIndex.value = index
    dataTransfer.effectAllowed = 'move'
    dataTransfer.setData(DRAG_MIME, JSON.stringify({ field, index, email } satisfies RecipientDragPayload))
    dataTransfer.setData('text/plain', email)
  }

  const onDragOver = (event: DragEvent) => {
    if (!row.field() || !event.dataTransfer?.types.includes(DRAG_MIME)) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'move'
    dropSlot.value = computeDropIndex(event)
    isDragOver.value = draggedIndex.value === undefined
  }

  const computeDropIndex = ({ clientX, clientY }: DragEvent): number => {
    const chips = listChips()
    const direction = isRightToLeft() ? -1 : 1
    let slot = chips.length
    for (const [index, chip] of chips.entries()) {
      const { top, bottom, left, width } = chip.getBoundingClientRect()
      if (clientY < top || clientY > bottom) continue
      if ((clientX - left - width / 2) * direction < 0) return index
      slot = index + 1
    }
    return slot
  }

  const onDragLeave = ({ relatedTarget }: DragEvent) => {
    if (!(relatedTarget instanceof Node && row.root()?.contains(relatedTarget))) clearDropTarget()
  }

  const onDrop = (event: DragEvent) => {
    const [toField, toIndex] = [row.field(), dropSlot.value]
    clearDropTarget()
    const data = event.dataTransfer?.getData(DRAG_MIME)
    if (!toField || !data) return
    event.preventDefault()
    const dragged = parseDragPayload(data)
    if (!dragged || (dragged.field === toField && toIndex === undefined)) return
    row.move({ fromField: dragged.field, toField, fromIndex: dragged.index, email: dragged.email, toIndex })
  }

  const onChipKeydown = (event: KeyboardEvent, fromIndex: number, email: string) => {
    const field = row.field()
    if (!field || !event.altKey || (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight')) return
    const isForward = event.key === (isRightToLeft() ? 'ArrowLeft' : 'ArrowRight')
    const target = fromIndex + (isForward ? 1 : -1)
    if (target < 0 || target >= row.entries().length) return
    event.preventDefault()
    row.onMoveStart()
    row.move({ fromField: field, toField: field, fromIndex, email, toIndex: isForward ? target + 1 : target })
    requestAnimationFrame(() => listChips()[target]?.querySelector('button')?.focus())
  }

  return {
    draggedIndex,
    dropSlot,
    isDragOver,
    onDragStart,
    onDragOver,
    onDragLeave,
    onDragEnd,
    onDrop,
    onChipKeydown,
  }
}

/** Any page or program can start a drag of this type, so the data is checked. */
const parseDragPayload = (data: string): RecipientDragPayload | null => {
  try {
    const payload = recordOf(JSON.parse(data))
    const { index, email } = payload
    const field = wordOf(RECIPIENT_FIELDS, payload.field)
    return field && typeof index === 'number' && typeof email === 'string' ? { field, index, email } : null
  } catch {
    return null
  }
}
