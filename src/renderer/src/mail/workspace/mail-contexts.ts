// Publishes the state of the mail screen to the shortcuts, and defines the conditions that its commands share.

import { COMPOSER_PANELS } from '#renderer/core/dismiss-command.ts'
import { type ContextSnapshot, useKeymapContext } from '#renderer/core/keymap/contexts.ts'
import { isOverlayOpen, isScreenCovered } from '#renderer/core/overlay-contexts.ts'
import type { Workspace } from './workspace.ts'

/** Publishes the state of the list. The composer and the undo of a send publish their own. */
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

/** Checks the mode too: the screen stays mounted, with its commands, while another mode is shown. */
export const inMailListOnly = (contexts: ContextSnapshot): boolean =>
  contexts.has('mode.mail') && noOverlayOpen(contexts)

export const inMailListWithSelection = (contexts: ContextSnapshot): boolean =>
  inMailListOnly(contexts) && contexts.has('mail.hasSelection')

export const inMailListWithOpenEmail = (contexts: ContextSnapshot): boolean =>
  inMailListOnly(contexts) && contexts.has('mail.hasOpenEmail')

export const inMailListWithSelectionOrBulk = (contexts: ContextSnapshot): boolean =>
  inMailListOnly(contexts) && contexts.has('mail.hasAnyMailSelection')

/**
 * True when neither a panel of the composer nor a dialog covers the message that is being written. The writing
 * assistant does not count: it stands within the text, and opens by itself in a reply.
 */
export const isComposerOnTop = (contexts: ContextSnapshot): boolean =>
  isComposerUncovered(contexts) && !isOverlayOpen(contexts)

/** Like `isComposerOnTop`, but ignores menus and what opens while the user writes, such as suggested recipients. */
export const isComposerUncovered = (contexts: ContextSnapshot): boolean =>
  contexts.has('mode.mail') &&
  contexts.has('compose.open') &&
  !isScreenCovered(contexts) &&
  !COMPOSER_PANELS.some(key => key !== 'aiWrite.open' && contexts.has(key))

/** Whether the focus is in a text field, which has its own use for some keys with Ctrl. */
export const focusIsTextField = (): boolean => {
  const focused = document.activeElement
  return (
    focused instanceof HTMLElement &&
    (focused.matches('input, textarea, select') || focused.isContentEditable)
  )
}
