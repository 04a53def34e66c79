// Zooms the day grid with Ctrl or Cmd and the mouse wheel. A listener that may cancel the wheel slows down scrolling,
// so it exists only during a zoom.

import { refAutoReset, useEventListener } from '@vueuse/core'
import { computed, type Ref } from 'vue'
import { accumulateZoomSteps, EMPTY_ZOOM_ACCUMULATOR } from './geometry.ts'

const ZOOM_GESTURE_IDLE_MS = 300

/** `zoom` receives 1 for one hour more or -1 for one less, and the pointer's position in the window. */
export const useWheelZoom = (
  area: Readonly<Ref<HTMLElement | null>>,
  isBlocked: () => boolean,
  zoom: (steps: number, pointerY: number) => void,
): void => {
  const isZooming = refAutoReset(false, ZOOM_GESTURE_IDLE_MS)
  let bank = EMPTY_ZOOM_ACCUMULATOR

  const handleWheel = (event: WheelEvent, cancel = () => {}): void => {
    if (!event.ctrlKey && !event.metaKey) return
    isZooming.value = true
    if (isBlocked()) return
    cancel()
    const { steps, next } = accumulateZoomSteps(bank, event.deltaY, event.timeStamp)
    bank = next
    if (steps !== 0) zoom(steps, event.clientY)
  }

  useEventListener(
    area,
    'wheel',
    event => {
      if (!isZooming.value) handleWheel(event)
    },
    { passive: true },
  )
  useEventListener(
    computed(() => (isZooming.value ? area.value : null)),
    'wheel',
    event => handleWheel(event, () => event.preventDefault()),
    { passive: false },
  )
}
