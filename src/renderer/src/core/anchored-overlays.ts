// The open menus, popovers, pickers and other overlays beside controls. Escape closes the one that opened last, and no
// other listener in the window receives that key press.

import { onScopeDispose, watch } from 'vue'
import { belongsToInputMethod } from './keymap/input-method.ts'

type AnchoredOverlay = Readonly<{ close: () => void }>

const openOverlays: AnchoredOverlay[] = []

export const isAnchoredOverlayOpen = (): boolean => openOverlays.length > 0

/** Lists the caller's overlay as open while `isOpen` is true. Escape calls `close`. */
export const useAnchoredOverlay = (isOpen: () => boolean, close: () => void): void => {
  const overlay: AnchoredOverlay = { close }
  watch(isOpen, opens => (opens ? add(overlay) : remove(overlay)), { immediate: true, flush: 'sync' })
  onScopeDispose(() => remove(overlay))
}

/** Lets Escape also end something that is no overlay, such as a drag. Returns how to take it off the list. */
export const endWithEscape = (close: () => void): (() => void) => {
  const overlay: AnchoredOverlay = { close }
  add(overlay)
  return () => remove(overlay)
}

const add = (overlay: AnchoredOverlay): void => {
  if (openOverlays.length === 0) window.addEventListener('keydown', closeLast, { capture: true })
  openOverlays.push(overlay)
}

const remove = (overlay: AnchoredOverlay): void => {
  const index = openOverlays.indexOf(overlay)
  if (index === -1) return
  openOverlays.splice(index, 1)
  if (openOverlays.length === 0) window.removeEventListener('keydown', closeLast, { capture: true })
}

const closeLast = (event: KeyboardEvent): void => {
  if (event.key !== 'Escape' || event.defaultPrevented || belongsToInputMethod(event)) return
  event.preventDefault()
  event.stopImmediatePropagation()
  openOverlays.at(-1)?.close()
}
