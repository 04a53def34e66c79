// What Escape does in the signed-in window: it closes the layer on top. The owner of each layer registers how.

import { isAnchoredOverlayOpen } from './anchored-overlays.ts'
import { CommandId } from './keymap/command-ids.ts'
import { useCommands } from './keymap/commands.ts'
import { type ContextKey, type ContextSnapshot, snapshotContext } from './keymap/contexts.ts'

/** The layers from top to bottom, each with the context that is set while it is open. */
const LAYERS = [
  ['commandPalette', 'commandPalette.open'],
  ['shortcuts', 'shortcuts.open'],
  ['settings', 'settings.open'],
  ['search', 'search.open'],
] as const satisfies readonly (readonly [string, ContextKey])[]

/** Panels that lie over the composer. Each has its own command for Escape. */
export const COMPOSER_PANELS = [
  'compose.attachSource.open',
  'compose.translatePreview.open',
  'aiWrite.open',
] as const satisfies readonly ContextKey[]

/** What Escape can dismiss. "selection" is that of the mail list, below everything else. */
type DismissSlot = (typeof LAYERS)[number][0] | 'composer' | 'selection'

const slots = new Map<DismissSlot, () => void>()

/**
 * Registers how a slot is dismissed. The returned function takes that back, unless somebody else has registered since.
 */
export const registerDismiss = (slot: DismissSlot, dismiss: () => void): (() => void) => {
  slots.set(slot, dismiss)
  return () => {
    if (slots.get(slot) === dismiss) slots.delete(slot)
  }
}

/** Offers the Escape command while the calling component is mounted. A composer that is out of sight stays open. */
export const useDismissCommand = (isMailShown: () => boolean): void =>
  useCommands(() => [
    {
      id: CommandId.AppDismissDialog,
      category: 'global',
      titleKey: 'common.dismiss',
      hidden: true,
      when: contexts => {
        if (isAnchoredOverlayOpen()) return false
        if (openLayer(contexts)) return true
        const isOnTop = contexts.has('compose.open')
          ? !COMPOSER_PANELS.some(key => contexts.has(key))
          : slots.has('selection')
        return isOnTop && isMailShown() && !isForeignDialogOpen()
      },
      run() {
        const contexts = snapshotContext()
        const onScreen = contexts.has('compose.open') ? 'composer' : 'selection'
        slots.get(openLayer(contexts) ?? onScreen)?.()
      },
    },
  ])

const openLayer = (contexts: ContextSnapshot): DismissSlot | undefined =>
  LAYERS.find(([, context]) => contexts.has(context))?.[0]

const isForeignDialogOpen = (): boolean => document.querySelector('[aria-modal="true"]') !== null
