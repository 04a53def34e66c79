// What the mail screen tells the keys about itself, and the conditions that its commands share.

import { isAnchoredOverlayOpen } from '#renderer/core/anchored-overlays.ts'
import { COMPOSER_PANELS } from '#renderer/core/dismiss-command.ts'
import { type ContextKey, type ContextSnapshot, useKeymapContext } from '#renderer/core/keymap/contexts.ts'
import type { Workspace } from './workspace.ts'

/** The composer tells of itself, and so does a message that can still be taken back. */
export const publishMailContexts = (workspace: Workspace): void => {
  const { store } = workspace
  useKeymapContext('mode.mail', () => workspace.isShown)
  useKeymapContext('mail.hasSelection', () => store.selection !== null)
  useKeymapContext('mail.hasBulkSelection', () => workspace.isBulkMode)
  useKeymapContext('mail.hasAnyMailSelection', () => workspace.hasSelection)
  useKeymapContext('mail.hasOpenEmail', () => Boolean(store.selectedEmailId))
}

const OVERLAYS: readonly ContextKey[] = [
  'commandPalette.open',
  'shortcuts.open',
  'settings.open',
  'search.open',
  'mail.forwardToDezarud.open',
  'mail.reader.open',
  'agent.file.open',
]

const isAnyOpen = (keys: readonly ContextKey[], contexts: ContextSnapshot): boolean =>
  isAnchoredOverlayOpen() || keys.some(key => contexts.has(key))

const noOverlayOpen = (contexts: ContextSnapshot): boolean =>
  !contexts.has('compose.open') && !isAnyOpen(OVERLAYS, contexts)

/** The screen stays mounted, with its commands, while another mode shows. */
export const inMailListOnly = (contexts: ContextSnapshot): boolean =>
  contexts.has('mode.mail') && noOverlayOpen(contexts)

export const inMailListWithSelection = (contexts: ContextSnapshot): boolean =>
  inMailListOnly(contexts) && contexts.has('mail.hasSelection')

export const inMailListWithOpenEmail = (contexts: ContextSnapshot): boolean =>
  inMailListOnly(contexts) && contexts.has('mail.hasOpenEmail')

export const inMailListWithSelectionOrBulk = (contexts: ContextSnapshot): boolean =>
  inMailListOnly(contexts) && contexts.has('mail.hasAnyMailSelection')

/** Nothing lies over the message that is being written, neither a panel of the composer nor another dialog. */
export const isComposerOnTop = (contexts: ContextSnapshot): boolean =>
  contexts.has('mode.mail') &&
  contexts.has('compose.open') &&
  !isAnyOpen([...OVERLAYS, ...COMPOSER_PANELS], contexts)

/** Such a field has a use of its own for some keys that work with Ctrl. */
export const focusIsTextField = (): boolean => {
  const focused = document.activeElement
  return (
    focused instanceof HTMLElement &&
    (focused.matches('input, textarea, select') || focused.isContentEditable)
  )
}
