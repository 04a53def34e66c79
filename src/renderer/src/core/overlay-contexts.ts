// Whether something lies over the screen. The screen's shortcuts have to wait then.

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
  isAnchoredOverlayOpen() || isScreenCovered(contexts)

/** Whether more than a menu or a list beside a field covers the screen. */
export const isScreenCovered = (contexts: ContextSnapshot): boolean => OVERLAYS.some(key => contexts.has(key))
