// Selects free time in the day grid. A click selects half an hour; a drag, a double click or Enter opens the card for
// a new event.

import { useEventListener } from '@vueuse/core'
import { computed, type Ref, ref, shallowRef, watch } from 'vue'
import { ignoreTrailingClicks, startCapturedPointerDrag } from '#renderer/components/pointer-drag.ts'
import { isAnchoredOverlayOpen } from '#renderer/core/anchored-overlays.ts'
import { belongsToInputMethod } from '#renderer/core/keymap/input-method.ts'
import { calendarTelemetry } from '#renderer/core/telemetry/calendar-telemetry.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { dayFrom } from '../../days.ts'
import type { EventActions } from '../../event/popover/use-event-actions.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import type { TimeLens } from '../../time-zones/use-time-lens.ts'
import { isPlannerShown } from '../../time-zones/zone-places.ts'
import type { GridColumn } from '../columns.ts'
import { clipSegment, pxToMinutes, rangeHours } from '../geometry.ts'
import type { GridDay } from '../segments.ts'
import { useCreateTarget } from './create-target.ts'
import { isDragGesture, type PointerPlace } from './drag-gesture.ts'
import { clickedSlot, draggedSlot, plannedSlot, type Slot, slotClockTimes } from './slot-selection.ts'

export type SlotDrag = ReturnType<typeof useSlotDrag>

/** In these elements, Enter and Escape have another meaning. */
const OWN_KEYS = 'input, textarea, select, [contenteditable], [role="dialog"]'
/** These keys move the focus elsewhere, which ends the selection. */
const LEADING_ELSEWHERE = /^(Tab|Arrow.*)$/

/** `day` is a date such as "2024-05-06". */
type DaySlot = Readonly<{ day: string; slot: Slot }>

type Host = Readonly<{
  grid: Readonly<Ref<HTMLElement | null>>
  columns: Readonly<Ref<readonly GridColumn[]>>
  actions: Pick<EventActions, 'card' | 'isCardOpen' | 'shown'>
  lens: Pick<TimeLens, 'setRange' | 'clearRange'>
  /** The calendar is the mode on screen. */
  isActive: () => boolean
}>

const dateOf = ({ year, month, dayNum }: GridDay): string => dayFrom(year, month, dayNum)

export const useSlotDrag = ({ grid, columns, actions, lens, isActive }: Host) => {
  const calendar = useCalendar()
  const createTarget = useCreateTarget()

  const selected = shallowRef<DaySlot | null>(null)
  const dragged = shallowRef<DaySlot | null>(null)
  const isPressed = ref(false)

  /** The last button pressed since free time was selected. It has the focus, and Enter must press it again. */
  let pressedButton: Element | null = null
  const rememberButton = ({ target }: Event): void => {
    pressedButton = target instanceof Element ? target.closest('button, a') : null
  }
  useEventListener('pointerdown', rememberButton, { capture: true })

  const clearSlotSelection = (): void => {
    selected.value = null
  }
  // The selection would be out of sight, or mean another time.
  watch([() => calendar.visibleWeekDays, () => calendar.referenceTz], clearSlotSelection)
  watch(actions.shown, shown => shown && clearSlotSelection())
  // Enter would replace an open card, which may hold unsaved text.
  watch(actions.isCardOpen, isOpen => isOpen && clearSlotSelection())
  // Two times would be marked, and Enter would take the older one.
  watch(
    () => calendar.plannerSelection,
    selection => selection && clearSlotSelection(),
  )

  /**
   * The visible part of the time selected in the time-zone planner. If an event was selected there, it needs no mark
   * of its own.
   */
  const planned = computed(() => {
    const selection = calendar.plannerSelection
    if (!selection || selection.sourceEventId || !isPlannerShown(calendar)) return null
    const slot = plannedSlot(selection)
    const shown = clipSegment(slot.startMin / 60, slot.endMin / 60, calendar.gridHourRange)
    return shown && { dayIndex: selection.day, startMin: shown.startHour * 60, endMin: shown.endHour * 60 }
  })
  const plannedOn = (day: GridDay): Slot | null =>
    planned.value?.dayIndex === day.index ? planned.value : null

  const minuteAt = (column: Element, { clientY }: PointerPlace): number => {
    const { top, height } = column.getBoundingClientRect()
    const range = calendar.gridHourRange
    return pxToMinutes(clientY - top, range, height / rangeHours(range))
  }

  const select = (day: GridDay, minute: number): void => {
    calendar.clearPlannerSelection()
    selected.value = { day: dateOf(day), slot: clickedSlot(minute) }
    pressedButton = null
    calendarTelemetry.slotSelected('grid_click')
  }

  const createIn = ({ day, slot }: DaySlot, source: string): void => {
    clearSlotSelection()
    const { start, end } = slotClockTimes(day, slot)
    actions.card.value?.openSeed(createTarget.seedForRange(start, end))
    calendarTelemetry.eventCreateOpened(source)
  }

  const clickTime = (day: GridDay, minute: number): void => {
    const selection = calendar.plannerSelection
    if (!selection || !planned.value) {
      select(day, minute)
      return
    }
    const box = plannedOn(day)
    if (box && box.startMin <= minute && minute <= box.endMin)
      createIn({ day: dateOf(day), slot: plannedSlot(selection) }, 'planner_box')
    else calendar.clearPlannerSelection()
  }

  const showInLens = (column: Element, { day, slot }: DaySlot): void => {
    const { start, end } = slotClockTimes(day, slot)
    const [startMs, endMs] = [start, end].map(time => calendarTimeMs(time, calendar.referenceTz))
    if (startMs && endMs) lens.setRange(column, new Date(startMs), new Date(endMs))
  }

  const onKeydown = (press: KeyboardEvent): void => {
    const { target, key } = press
    if (!selected.value || !isActive() || press.defaultPrevented || belongsToInputMethod(press)) return
    if (isAnchoredOverlayOpen() || (target instanceof Element && target.closest(OWN_KEYS))) return
    if (key === 'Enter' && target === pressedButton) return
    if (key === 'Enter') createIn(selected.value, 'slot_key')
    else if (key === 'Escape' || LEADING_ELSEWHERE.test(key)) clearSlotSelection()
    if (key !== 'Enter' && key !== 'Escape') return
    press.preventDefault()
    press.stopPropagation()
  }
  // Captured, to run before the button that still has the focus from an earlier click.
  useEventListener('keydown', onKeydown, { capture: true })

  return {
    clearSlotSelection,
    isRunning: computed(() => isPressed.value),
    /** The time to draw on a day: the one being dragged, else the selected one. */
    slotOn(day: GridDay): Slot | null {
      const shown = dragged.value ?? selected.value
      return shown?.day === dateOf(day) ? shown.slot : null
    },
    planned,
    plannedOn,

    onDayColPointerDown(press: PointerEvent, { day, readOnly }: GridColumn): void {
      const { currentTarget: column } = press
      if (readOnly || press.button !== 0 || !(column instanceof Element)) return
      const first = minuteAt(column, press)
      const slotUntil = (place: PointerPlace): DaySlot => ({
        day: dateOf(day),
        slot: draggedSlot(first, minuteAt(column, place)),
      })

      const follow = (move: MouseEvent): void => {
        if (!dragged.value && !isDragGesture(press, move)) return
        dragged.value = slotUntil(move)
        showInLens(column, dragged.value)
      }
      const end = (release?: PointerEvent): void => {
        const isDrag = dragged.value !== null
        isPressed.value = false
        dragged.value = null
        lens.clearRange()
        if (!release) return
        if (!isDrag) {
          clickTime(day, first)
          return
        }
        ignoreTrailingClicks()
        createIn(slotUntil(release), 'slot_drag')
      }
      isPressed.value = true
      // A press that begins a drag does not move the focus, so keys would still go to a field elsewhere.
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
      startCapturedPointerDrag(press, follow, end, 'default')
    },

    onDayColDblClick(click: MouseEvent, { day, readOnly }: GridColumn): void {
      const { currentTarget: column } = click
      if (readOnly || !(column instanceof Element)) return
      createIn({ day: dateOf(day), slot: clickedSlot(minuteAt(column, click)) }, 'slot_dblclick')
    },

    /**
     * Selects the time at a place where a click has just closed a layer over the grid. An event at that place is not
     * opened.
     */
    selectSlotAt({ x, y }: Readonly<{ x: number; y: number }>): void {
      const hit = document
        .elementsFromPoint(x, y)
        .map(element => element.closest<HTMLElement>('[data-chip-key], [data-column-key]'))
        .find(element => element !== null && grid.value?.contains(element))
      const column = columns.value.find(({ key }) => key === hit?.dataset.columnKey)
      if (hit && column && !column.readOnly) select(column.day, minuteAt(hit, { clientX: x, clientY: y }))
    },
  }
}
