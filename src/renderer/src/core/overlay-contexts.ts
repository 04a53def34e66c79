// Whether something lies over the screen, whose shortcuts have to wait then.

import { isAnchoredOverlayOpen } from './anchored-overlays.ts'
import type { ContextKey, ContextSnapshot } from './keymap/contexts.ts'

const OVERLAYS: readonly ContextKey[] = [
  'commandPalette.open',
  'shortcuts.open',
  'settings.open',
  'search.open',
  'mail.forwardToDezarud.open',
  'mail.reader.open',
  'agent.file.open',
]

export const isOverlayOpen = (contexts: ContextSnapshot): boolean =>
  isAnchoredOverlayOpen() || OVERLAYS.some(key => contexts.has(key))

/** Whether a menu or card lies above all that could open now. A field that takes Escape for itself is no such card. */
export const isMenuOpen = (): boolean =>
  isAnchoredOverlayOpen() &&
  document.querySelector('[aria-modal="true"], [data-keyboard-shortcut-scope="modal"]') !== null
