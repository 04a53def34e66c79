// What the mail screen tells the keys about itself, and the conditions that its commands share.

import { COMPOSER_PANELS } from '#renderer/core/dismiss-command.ts'
import { type ContextSnapshot, useKeymapContext } from '#renderer/core/keymap/contexts.ts'
import { isOverlayOpen, isScreenCovered } from '#renderer/core/overlay-contexts.ts'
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

const noOverlayOpen = (contexts: ContextSnapshot): boolean =>
  !contexts.has('compose.open') && !isOverlayOpen(contexts)

/** The screen stays mounted, with its commands, while another mode shows. */
export const inMailListOnly = (contexts: ContextSnapshot): boolean =>
  contexts.has('mode.mail') && noOverlayOpen(contexts)

export const inMailListWithSelection = (contexts: ContextSnapshot): boolean =>
  inMailListOnly(contexts) && contexts.has('mail.hasSelection')

export const inMailListWithOpenEmail = (contexts: ContextSnapshot): boolean =>
  inMailListOnly(contexts) && contexts.has('mail.hasOpenEmail')

export const inMailListWithSelectionOrBulk = (contexts: ContextSnapshot): boolean =>
  inMailListOnly(contexts) && contexts.has('mail.hasAnyMailSelection')

/**
 * Nothing lies over the message that is being written, neither a panel of the composer nor another dialog. The assistant
 * stands in its text: on an answer it opens by itself, and the user writes below it.
 */
export const isComposerOnTop = (contexts: ContextSnapshot): boolean =>
  isComposerUncovered(contexts) && !isOverlayOpen(contexts)

/** The same, but for menus, and for what opens while the user writes, such as the people who are suggested. */
export const isComposerUncovered = (contexts: ContextSnapshot): boolean =>
  contexts.has('mode.mail') &&
  contexts.has('compose.open') &&
  !isScreenCovered(contexts) &&
  !COMPOSER_PANELS.some(key => key !== 'aiWrite.open' && contexts.has(key))

/** Such a field has a use of its own for some keys that work with Ctrl. */
export const focusIsTextField = (): boolean => {
  const focused = document.activeElement
  return (
    focused instanceof HTMLElement &&
    (focused.matches('input, textarea, select') || focused.isContentEditable)
  )
}
