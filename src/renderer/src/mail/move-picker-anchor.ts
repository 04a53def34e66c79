// Ties the move picker to the control that opened it. The host binds `popover` to an `AnchoredPopover`.

import { useEventListener } from '@vueuse/core'
import { computed, shallowRef } from 'vue'
import type { PopoverAlignment } from '#renderer/composables/popup-placement.ts'
import {
  computeMovePickerGeometry,
  MOVE_PICKER_BLOCK_PADDING,
  MOVE_PICKER_TRIGGER_OFFSET,
} from './move-picker-place.ts'

/**
 * `box` and `viewportHeight` are a snapshot of the moment of measuring. They do not follow the
 * element, which is why `remeasure` exists.
 */
type Opening = Readonly<{ element: Element; align: PopoverAlignment; box: DOMRect; viewportHeight: number }>

export const useMovePickerAnchor = (defaultAlign: PopoverAlignment = 'start') => {
  const opening = shallowRef<Opening | null>(null)

  const open = (element: Element | null | undefined, align = defaultAlign): void => {
    // A missing or detached element leaves the state as it was. Thus `remeasure` does nothing
    // while the picker is closed.
    if (!element?.isConnected) return
    opening.value = { element, align, box: element.getBoundingClientRect(), viewportHeight: innerHeight }
  }
  const remeasure = (): void => open(opening.value?.element, opening.value?.align)

  // Null while closed, so that the listeners are attached only as long as the picker is open.
  const windowWhileOpen = computed(() => opening.value && window)
  // Scroll events of inner containers do not bubble, so only the capture phase brings them to the
  // window.
  useEventListener(windowWhileOpen, ['resize', 'scroll'], remeasure, { capture: true, passive: true })

  const geometry = computed(
    () => opening.value && computeMovePickerGeometry(opening.value.box, opening.value.viewportHeight),
  )

  return {
    geometry,
    maxHeight: computed(() => geometry.value?.maxHeight ?? 0),
    /** The properties of the `AnchoredPopover`. Null while the picker is closed. */
    popover: computed(() => {
      if (!opening.value) return null
      const { element, align, box } = opening.value
      const placement = geometry.value?.placement
      // A box without height whose bottom lies at 8 - 4 = 4. With the gap of 4 added, the popover
      // starts at 8, the padding from the window's top.
      const windowTop = new DOMRect(box.x, MOVE_PICKER_BLOCK_PADDING - MOVE_PICKER_TRIGGER_OFFSET, box.width)
      return {
        anchor: placement === 'overlap' ? windowTop : element,
        side: placement === 'above' ? 'top' : 'bottom',
        align,
        gapPx: MOVE_PICKER_TRIGGER_OFFSET,
      } as const
    }),
    open,
    remeasure,
    close(): void {
      opening.value = null
    },
  }
}
