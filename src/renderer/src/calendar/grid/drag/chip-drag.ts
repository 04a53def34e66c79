// Moves an event by dragging its chip in the day grid, or resizes it at one of its edges. Only the chip follows the
// pointer; everything else is redrawn when the event has its new time.

import { clamp } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, ref, shallowRef } from 'vue'
import { useI18n } from 'vue-i18n'
import { ignoreTrailingClicks, startCapturedPointerDrag } from '#renderer/components/pointer-drag.ts'
import { inlineDirFactor } from '#renderer/core/i18n/i18n.ts'
import { calendarTelemetry } from '#renderer/core/telemetry/calendar-telemetry.ts'
import { isCalendarWriteSource } from '#shared/calendar/constants.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { zonedDecimalHour } from '#shared/calendar/zoned-time.ts'
import type { CalendarEvent, RecurringScope } from '#shared/types/calendar-event.ts'
import { dayFrom } from '../../days.ts'
import { addMinutes } from '../../editor/time-range.ts'
import { useEventNotices } from '../../event/event-notices.ts'
import { resolveEditScopes, resolveEventPermissions } from '../../event/event-permissions.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import type { TimeLens } from '../../time-zones/use-time-lens.ts'
import { clockLabel } from '../clock-label.ts'
import { rangeHours } from '../geometry.ts'
import type { LaidOutSegment } from '../overlap-layout.ts'
import type { GridDay } from '../segments.ts'
import { dragModeAt, isDragGesture, type PointerPlace } from './drag-gesture.ts'
import {
  computeDragDayShift,
  computeDragPreview,
  computeDragTimes,
  type DraggedTimes,
  type DragMode,
} from './drag-times.ts'

export type ChipDrag = ReturnType<typeof useChipDrag>

type Drop = Readonly<{ event: CalendarEvent; mode: DragMode; times: DraggedTimes }>

/** Asks which part of the series to move. Until the user answers, the chip stays where it was dropped. */
type ScopePrompt = Readonly<{ drop: Drop; scopes: readonly RecurringScope[]; anchor: DOMRectReadOnly }>

const scopesOf = ({ source, capabilities }: CalendarEvent): readonly RecurringScope[] =>
  resolveEditScopes(source, capabilities?.supportedEditScopes)

export const canDragEvent = (event: CalendarEvent): boolean =>
  isCalendarWriteSource(event.source) &&
  resolveEventPermissions(event).canEdit &&
  // Some servers allow no change of a series at all.
  (!event.recurring || scopesOf(event).length > 0)

/** The times to start from. An edge that midnight or folded hours have cut off is dragged from where it is visible. */
const shownTimes = (
  { ev, segment, startHour, endHour, clippedStart, clippedEnd }: LaidOutSegment,
  mode: DragMode,
  day: GridDay | undefined,
): DraggedTimes => {
  const { startTime, endTime } = ev
  if (!day) return { startTime, endTime }
  const midnight = `${dayFrom(day.year, day.month, day.dayNum)}T00:00`
  const isStartCut = mode === 'resize-start' && (segment.startsBeforeDay || clippedStart)
  const isEndCut = mode === 'resize-end' && (segment.endsAfterDay || clippedEnd)
  return {
    startTime: isStartCut ? addMinutes(midnight, startHour * 60) : startTime,
    endTime: isEndCut ? addMinutes(midnight, endHour * 60) : endTime,
  }
}

export const useChipDrag = (lens: Pick<TimeLens, 'setRange' | 'clearRange'>) => {
  const { t } = useI18n()
  const calendar = useCalendar()
  const notices = useEventNotices()

  const isPressed = ref(false)
  const draggingKey = ref<string | null>(null)
  /** The times that the event would get. Empty while it would not move. */
  const landingLabel = ref('')
  const scopePrompt = shallowRef<ScopePrompt | null>(null)

  let draggedChip: HTMLElement | null = null
  let frame = 0
  const stopPainting = (): void => {
    cancelAnimationFrame(frame)
    frame = 0
  }

  /** Ends the drag, and returns the chip to the place that the store gives its event. */
  const releaseChip = (): void => {
    stopPainting()
    for (const property of ['translate', 'block-size']) draggedChip?.style.removeProperty(property)
    draggedChip = null
    draggingKey.value = null
    landingLabel.value = ''
    scopePrompt.value = null
  }
  onScopeDispose(releaseChip)

  const describe = ({ startTime, endTime }: DraggedTimes): string => {
    const [start, end] = [startTime, endTime].map(time =>
      clockLabel(zonedDecimalHour(new Date(time), calendar.referenceTz)),
    )
    return t('calendar.dragRange', { start, end })
  }

  /** The current version of an event: it may have been refreshed since the press. */
  const findCurrent = (event: CalendarEvent): CalendarEvent | undefined => {
    const key = calendarEventKey(event)
    return calendar.events.find(row => calendarEventKey(row) === key)
  }

  const reschedule = async ({ event, mode, times }: Drop, editScope?: RecurringScope): Promise<void> => {
    // If the event is dragged again before the server answers, an earlier failure is not reported.
    const isLatest = notices.fenceLatest(`move ${calendarEventKey(event)}`)
    const move = { event: findCurrent(event) ?? event, ...times, ...(editScope && { editScope }) }
    const tellFailure = notices.prepareFailure()
    const moving = calendar.rescheduleEvent(move)
    // The store already has the new times. A chip released before they are drawn would jump back for a moment.
    await nextTick()
    releaseChip()
    const outcome = await moving
    if (outcome === 'ok') calendarTelemetry.eventRescheduled(mode, editScope ?? 'single', event.source)
    if (outcome === 'stale') calendarTelemetry.rescheduleRejected('stale_event', mode, event.source)
    if (outcome === 'failed' && isLatest()) tellFailure('calendar.dragMoveFailed')
  }

  const drop = (dropped: Drop, chip: HTMLElement): void => {
    const { event } = dropped
    if (!event.recurring || !findCurrent(event)) {
      void reschedule(dropped)
      return
    }
    scopePrompt.value = { drop: dropped, scopes: scopesOf(event), anchor: chip.getBoundingClientRect() }
  }

  return {
    draggingKey,
    landingLabel,
    scopePrompt,
    /** While this is true, the hours must not move under the chip. */
    isRunning: computed(() => isPressed.value || draggingKey.value !== null),

    onChipPointerDown(press: PointerEvent, placed: LaidOutSegment): void {
      const { currentTarget: chip } = press
      const column = chip instanceof HTMLElement && chip.parentElement
      const { ev: event, key } = placed
      if (!column || press.button !== 0 || !canDragEvent(event)) return

      const chipBox = chip.getBoundingClientRect()
      const columnBox = column.getBoundingClientRect()
      const mode = dragModeAt(press.clientY - chipBox.top, chipBox.height)
      const pressed = shownTimes(placed, mode, calendar.weekDays[placed.segment.dayIndex])

      /** The distance dragged, including how far the hours have scrolled meanwhile. */
      const travelTo = ({ clientX, clientY }: PointerPlace) => ({
        deltaX: clientX - press.clientX,
        deltaY: clientY - press.clientY + columnBox.top - column.getBoundingClientRect().top,
      })
      const landAt = ({ deltaX, deltaY }: ReturnType<typeof travelTo>) => {
        const { gridHourRange: range, visibleDayOffset: firstDayIndex, visibleDayCount } = calendar
        const hourHeightPx = columnBox.height / rangeHours(range)
        const { deltaDays, shiftPx, clamped } = computeDragDayShift({
          deltaX: mode === 'move' ? deltaX : 0,
          colWidth: columnBox.width,
          dirFactor: inlineDirFactor(),
          originDayIndex: placed.segment.dayIndex,
          firstDayIndex,
          lastDayIndex: firstDayIndex + visibleDayCount - 1,
        })
        const highest = mode === 'resize-end' ? -Infinity : (range.start - placed.startHour) * hourHeightPx
        const lowest = mode === 'resize-start' ? Infinity : (range.end - placed.endHour) * hourHeightPx
        const deltaInDay = clamp(deltaY, highest, lowest)
        const { startTime, endTime } = pressed
        const [way, timezone] = [{ deltaY: deltaInDay, deltaDays, hourHeightPx }, calendar.referenceTz]
        return {
          times: computeDragTimes({ startTime, endTime, mode, ...way, timezone }),
          isClamped: clamped || deltaInDay !== deltaY,
          shiftPx,
        }
      }

      let inLens = ''
      const showInLens = ({ times, shiftPx }: ReturnType<typeof landAt>): void => {
        const { startTime, endTime } = times ?? event
        if (inLens === `${startTime} ${endTime}`) return
        inLens = `${startTime} ${endTime}`
        const [start, end] = [startTime, endTime].map(time => calendarTimeMs(time, calendar.referenceTz))
        if (start && end) lens.setRange(column, new Date(start), new Date(end), shiftPx)
      }

      let latest: PointerPlace = press
      const paint = () => {
        frame = 0
        const travel = travelTo(latest)
        const preview = computeDragPreview({ ...travel, mode, originHeight: chipBox.height })
        chip.style.translate = `${preview.translateX}px ${preview.translateY}px`
        if (preview.height !== null) chip.style.blockSize = `${preview.height}px`
        const landing = landAt(travel)
        landingLabel.value = landing.times ? describe(landing.times) : ''
        showInLens(landing)
        return landing
      }

      const follow = (move: MouseEvent): void => {
        if (!draggedChip && !isDragGesture(press, move)) return
        draggedChip = chip
        draggingKey.value = key
        latest = move
        frame ||= requestAnimationFrame(paint)
      }

      const end = (release?: PointerEvent): void => {
        isPressed.value = false
        if (!draggedChip) return
        stopPainting()
        latest = release ?? latest
        const { times, isClamped } = paint()
        lens.clearRange()
        if (release && (times || isClamped)) ignoreTrailingClicks()
        // Without a release, something has interrupted the drag, and the event stays. Only if it has been deleted
        // meanwhile is that still reported.
        if (times && (release || !findCurrent(event))) drop({ event, mode, times }, chip)
        else releaseChip()
      }

      releaseChip()
      isPressed.value = true
      // A press that begins a drag does not move the focus by itself.
      chip.focus({ preventScroll: true })
      startCapturedPointerDrag(press, follow, end, mode === 'move' ? 'default' : 'ns-resize')
    },

    onScopeChoice(scope: RecurringScope): void {
      const prompt = scopePrompt.value
      scopePrompt.value = null
      if (prompt) void reschedule(prompt.drop, scope)
    },
    onScopeCancel: releaseChip,
  }
}
