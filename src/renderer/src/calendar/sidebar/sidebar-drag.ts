// Lets the user reorder the rows of a section of the sidebar by dragging their handles, and saves the order.

import { computed, shallowRef } from 'vue'
import { whenDragEnds } from '#renderer/components/drag-end.ts'
import { setDragImage } from '#renderer/components/drag-image.ts'
import { setCalendarSidebarOrder } from '#renderer/core/preferences/preference-setters.ts'
import { appPreferences } from '#renderer/core/preferences/preferences.ts'
import { applySavedOrder, type DropEdge, moveInOrder } from '#renderer/core/saved-order.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { calendarSectionKind } from '#shared/calendar/sidebar-order.ts'

/** The application's own type: as plain text, the key could be dropped into a text field. */
const CALENDAR_DRAG_MIME = 'application/x-vedovud-calendar'

export const computeCalendarDropOrder = moveInOrder

type Group<Item> = Readonly<{
  /** The key under which the order is saved, such as `CALENDAR_ORDER_HOLIDAYS`. */
  section: string
  items: () => readonly Item[]
  keyOf: (item: Item) => string
  /** The text under the pointer during a drag. */
  labelOf: (item: Item) => string
}>

/**
 * `ordered` holds the items in display order. Bind `place(item)` with `v-bind` to the element that moves as one: a
 * `SidebarRow`, or an element around several rows.
 */
export const useSidebarOrder = <Item>({ section, items, keyOf, labelOf }: Group<Item>) => {
  const { track } = useTracking()
  const calendarDrag = shallowRef<string | null>(null)
  const calendarDropTarget = shallowRef<Readonly<{ key: string; edge: DropEdge }> | null>(null)

  const ordered = computed(() =>
    applySavedOrder(items(), appPreferences.calendarSidebarOrder[section], keyOf),
  )

  const endDrag = (): void => {
    calendarDrag.value = null
    calendarDropTarget.value = null
  }

  const classesOf = (key: string): readonly string[] => {
    const target = calendarDropTarget.value
    return [
      'sidebar-place',
      ...(calendarDrag.value === key ? ['is-dragging'] : []),
      ...(target?.key === key ? [`drop-${target.edge}`] : []),
    ]
  }

  const startDrag = (key: string, { dataTransfer }: DragEvent): void => {
    const dragged = ordered.value.find(item => keyOf(item) === key)
    if (!dragged) return
    calendarDrag.value = key
    whenDragEnds(endDrag)
    if (!dataTransfer) return
    dataTransfer.effectAllowed = 'move'
    dataTransfer.setData(CALENDAR_DRAG_MIME, key)
    setDragImage(dataTransfer, labelOf(dragged))
  }

  const dragOver = (key: string, event: DragEvent): void => {
    if (calendarDrag.value === null || !(event.currentTarget instanceof HTMLElement)) return
    event.preventDefault()
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'move'
    const { top, height } = event.currentTarget.getBoundingClientRect()
    const edge = event.clientY < top + height / 2 ? 'before' : 'after'
    const target = calendarDropTarget.value
    // The browser repeats this event even while the pointer rests.
    if (target?.key !== key || target.edge !== edge) calendarDropTarget.value = { key, edge }
  }

  const dragLeave = ({ currentTarget, relatedTarget }: DragEvent): void => {
    const isStillInside =
      currentTarget instanceof Node && relatedTarget instanceof Node && currentTarget.contains(relatedTarget)
    if (!isStillInside) calendarDropTarget.value = null
  }

  const drop = async (key: string, event: DragEvent): Promise<void> => {
    const dragged = calendarDrag.value
    const edge = calendarDropTarget.value?.edge ?? 'before'
    endDrag()
    if (dragged === null) return
    event.preventDefault()
    const move = computeCalendarDropOrder(ordered.value.map(keyOf), dragged, key, edge)
    if (!move || !(await setCalendarSidebarOrder(section, move.ids))) return
    track('calendar_sidebar_reorder', {
      section: calendarSectionKind(section),
      from_index: move.fromIndex,
      to_index: move.toIndex,
    })
  }

  /** Each key keeps its listeners, so that a row is redrawn only when something about it has changed. */
  const listeners = new Map<string, ReturnType<typeof listenersOf>>()
  const listenersOf = (key: string) => ({
    onDragstart: (event: DragEvent) => startDrag(key, event),
    onDragover: (event: DragEvent) => dragOver(key, event),
    onDragleave: dragLeave,
    onDrop: (event: DragEvent) => void drop(key, event),
  })

  return {
    ordered,
    place(item: Item) {
      const key = keyOf(item)
      const ofKey = listeners.get(key) ?? listenersOf(key)
      listeners.set(key, ofKey)
      return { class: classesOf(key), ...ofKey }
    },
  }
}
