// The visible part of the day: how tall an hour is, and where the grid is scrolled to. When either changes, an hour
// keeps its place on screen.

import { clamp, refAutoReset, useEventListener, useResizeObserver } from '@vueuse/core'
import { computed, onMounted, type Ref, ref, shallowRef, watch } from 'vue'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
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
  /** Something lies over the grid, so scrolling to an event waits until it is gone. */
  isCovered?: () => boolean
  /** The user is dragging something, so the hours must stay under the pointer. */
  isDragging?: () => boolean
  /** The height of the hours, or their range, has changed. Anything positioned beside them is now out of place. */
  onRescale?: () => void
  openDetails?: (event: CalendarEvent, chip: Element) => void
}>

export const useGridViewport = ({
  scrollArea,
  isActive,
  isCovered = () => false,
  isDragging = () => false,
  onRescale = () => {},
  openDetails = () => {},
}: Grid) => {
  const calendar = useCalendar()
  /** 0 until the grid has been on screen. */
  const viewportHeight = ref(0)
  const hourHeightIn = (range: HourRange): number =>
    hourHeightFor(viewportHeight.value, effectiveHoursVisible(calendar.hoursVisible, range))
  const hourHeight = computed(() => hourHeightIn(calendar.gridHourRange))

  /** The chip that is being scrolled into view. Any other change of the position would interrupt the smooth scroll. */
  const revealedChip = refAutoReset<Element | null>(null, REVEAL_MS)

  /**
   * Where the user has scrolled to. When the area grows, the browser changes its position before it can be measured.
   */
  let lastScrollTop = 0
  useEventListener(
    scrollArea,
    'scroll',
    () => {
      const area = scrollArea.value
      if (area?.clientHeight === viewportHeight.value) lastScrollTop = area.scrollTop
    },
    { passive: true },
  )

  /**
   * Calculates the next scroll position. It is applied after the next render; the last of several in one turn wins.
   */
  const nextScrollTop = shallowRef<((viewport: number) => number) | null>(null)
  watch(
    nextScrollTop,
    compute => {
      const area = scrollArea.value
      nextScrollTop.value = null
      if (!compute || !area) return
      if (revealedChip.value?.isConnected) centreChip(revealedChip.value, 'instant')
      else area.scrollTop = compute(area.clientHeight)
      lastScrollTop = area.scrollTop
    },
    { flush: 'post' },
  )

  /** Keeps the hour at this distance from the top of the area in place. Must be called before the change. */
  const keepHour = (scrollTop: number, anchorOffset = viewportHeight.value / 2): void => {
    const before = {
      scrollTop,
      anchorOffset,
      viewportHeight: viewportHeight.value,
      previousHourHeight: hourHeight.value,
    }
    nextScrollTop.value = () =>
      anchoredScrollTop({
        ...before,
        nextHourHeight: hourHeight.value,
        nextViewportHeight: viewportHeight.value,
        nextContentHeight: rangeHours(calendar.gridHourRange) * hourHeight.value,
      })
  }

  const centreHour = (hour: number): void => {
    nextScrollTop.value = viewport =>
      Math.max(0, hourToPx(hour, calendar.gridHourRange, hourHeight.value) - viewport / 2)
  }

  const measure = (): void => {
    const area = scrollArea.value
    const height = area?.clientHeight ?? 0
    if (!area || height === 0 || isDragging()) return
    if (height !== viewportHeight.value) {
      if (viewportHeight.value > 0) keepHour(lastScrollTop)
      viewportHeight.value = height
    }
    if (isCentringPending) centreOnNow()
  }
  useResizeObserver(scrollArea, measure)
  watch(isDragging, measure)

  useWheelZoom(scrollArea, isDragging, (steps, pointerY) => {
    const { hoursVisible, gridHourRange } = calendar
    const wanted = clampHoursVisible(effectiveHoursVisible(hoursVisible, gridHourRange) + steps)
    // Folded hours can leave fewer hours than the user has chosen to see.
    const target = steps > 0 ? Math.max(wanted, hoursVisible) : wanted
    const area = scrollArea.value
    if (!area || target === hoursVisible) return
    onRescale()
    keepHour(area.scrollTop, pointerY - area.getBoundingClientRect().top)
    calendar.setHoursVisible(target, 'gesture')
  })

  let hourToCentre: number | null = null
  watch(
    () => calendar.gridHourRange,
    (range, previous) => {
      onRescale()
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
      revealedChip.value = chip
      centreChip(chip, behavior)
    },
    openDetails,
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
    /** Scrolls to these hours, but no further than necessary. */
    showHours(start: number, end: number): void {
      const px = (hour: number): number => hourToPx(hour, calendar.gridHourRange, hourHeight.value)
      nextScrollTop.value = viewport => clamp(lastScrollTop, px(end) - viewport, px(start))
    },
    /** Shows all hours, centred on this one. */
    unfoldAt(hour: number): void {
      hourToCentre = hour
      calendar.setCollapseOffHours(false, 'focus')
    },
  }
}

const centreChip = (chip: Element, behavior: ScrollBehavior): void =>
  chip.scrollIntoView({ block: 'center', inline: 'nearest', behavior })
