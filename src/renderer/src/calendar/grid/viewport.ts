// The part of the day that shows: how tall an hour is, and where the grid is scrolled to. Whatever changes either of
// them keeps an hour in its place.

import { clamp, refAutoReset, useResizeObserver } from '@vueuse/core'
import { computed, nextTick, onMounted, type Ref, ref, watch } from 'vue'
import { useCalendar } from '../store/use-calendar.ts'
import {
  anchoredScrollTop,
  centreHourFor,
  clampHoursVisible,
  effectiveHoursVisible,
  type HourRange,
  hourHeightFor,
  hourToPx,
  rangeHours,
} from './geometry.ts'
import { useEventLocator } from './locate-event.ts'
import { useWheelZoom } from './wheel-zoom.ts'

/** Longer than a smooth scroll takes. */
const REVEAL_MS = 1000

type Grid = Readonly<{
  scrollArea: Readonly<Ref<HTMLElement | null>>
  /** The calendar is on screen. A hidden grid has no height. */
  isActive: () => boolean
  /** Something lies over the grid. What is to come into view waits until it has gone. */
  isCovered?: () => boolean
  /** The hours must stay under the pointer. */
  isDragging?: () => boolean
}>

export const useGridViewport = ({
  scrollArea,
  isActive,
  isCovered = () => false,
  isDragging = () => false,
}: Grid) => {
  const calendar = useCalendar()
  /** 0 until it has been on screen. */
  const viewportHeight = ref(0)
  const hourHeightIn = (range: HourRange): number =>
    hourHeightFor(viewportHeight.value, effectiveHoursVisible(calendar.hoursVisible, range))
  const hourHeight = computed(() => hourHeightIn(calendar.gridHourRange))

  const revealedChip = refAutoReset<Element | null>(null, REVEAL_MS)
  const reveal = (chip: Element, behavior: ScrollBehavior): void => {
    revealedChip.value = chip
    chip.scrollIntoView({ block: 'center', inline: 'nearest', behavior })
  }

  let nextScrollTop: ((viewport: number) => number) | null = null
  /** After the next render. Of several in one turn the last one counts. */
  const scheduleScroll = async (scrollTop: (viewport: number) => number): Promise<void> => {
    const isScheduled = nextScrollTop !== null
    nextScrollTop = scrollTop
    if (isScheduled) return
    await nextTick()
    const area = scrollArea.value
    if (area && revealedChip.value?.isConnected) reveal(revealedChip.value, 'instant')
    else if (area) area.scrollTop = nextScrollTop(area.clientHeight)
    nextScrollTop = null
  }

  /** Of the hour under the anchor. Call it before the change. */
  const keepHour = (area: HTMLElement, anchorOffset?: number): void => {
    const before = {
      scrollTop: area.scrollTop,
      viewportHeight: viewportHeight.value,
      previousHourHeight: hourHeight.value,
      ...(anchorOffset !== undefined && { anchorOffset }),
    }
    void scheduleScroll(() =>
      anchoredScrollTop({
        ...before,
        nextHourHeight: hourHeight.value,
        nextViewportHeight: viewportHeight.value,
        nextContentHeight: rangeHours(calendar.gridHourRange) * hourHeight.value,
      }),
    )
  }

  const centreHour = (hour: number): void =>
    void scheduleScroll(viewport =>
      Math.max(0, hourToPx(hour, calendar.gridHourRange, hourHeight.value) - viewport / 2),
    )

  const measure = (): void => {
    const area = scrollArea.value
    const height = area?.clientHeight ?? 0
    if (!area || height === 0 || height === viewportHeight.value || isDragging()) return
    if (viewportHeight.value > 0) keepHour(area)
    viewportHeight.value = height
    if (isCentringPending) centreOnNow()
  }
  useResizeObserver(scrollArea, measure)
  watch(isDragging, measure)

  useWheelZoom(scrollArea, isDragging, (steps, pointerY) => {
    const { hoursVisible, gridHourRange } = calendar
    const wanted = clampHoursVisible(effectiveHoursVisible(hoursVisible, gridHourRange) + steps)
    // Folded hours can leave less to show than the user has chosen.
    const target = steps > 0 ? Math.max(wanted, hoursVisible) : wanted
    const area = scrollArea.value
    if (!area || target === hoursVisible) return
    keepHour(area, pointerY - area.getBoundingClientRect().top)
    calendar.setHoursVisible(target, 'gesture')
  })

  let hourToCentre: number | null = null
  watch(
    () => calendar.gridHourRange,
    (range, previous) => {
      const area = scrollArea.value
      const middle =
        area && previous.start + (area.scrollTop + area.clientHeight / 2) / hourHeightIn(previous)
      const hour = hourToCentre ?? middle ?? previous.start
      hourToCentre = null
      centreHour(clamp(hour, range.start, range.end))
    },
  )

  let isCentringPending = false
  const centreOnNow = (): void => {
    isCentringPending = true
    if (!isActive() || isCovered() || locator.isSearching() || !scrollArea.value?.clientHeight) return
    isCentringPending = false
    measure()
    centreHour(centreHourFor(calendar.nowHour, calendar.gridHourRange))
  }

  const locator = useEventLocator({
    scrollArea,
    isReady: () => isActive() && !isCovered() && viewportHeight.value > 0,
    measure,
    reveal(chip, behavior) {
      isCentringPending = false
      reveal(chip, behavior)
    },
    giveUp: centreOnNow,
  })

  onMounted(() => {
    if (isActive()) centreOnNow()
  })
  watch(
    isActive,
    active => {
      if (active) centreOnNow()
    },
    { flush: 'post' },
  )
  watch(
    isCovered,
    () => {
      if (isCentringPending) centreOnNow()
    },
    { flush: 'post' },
  )

  return {
    hourHeight,
    /** Shows all hours, with this one in the middle. */
    unfoldAt(hour: number): void {
      hourToCentre = hour
      calendar.setCollapseOffHours(false, 'focus')
    },
  }
}
