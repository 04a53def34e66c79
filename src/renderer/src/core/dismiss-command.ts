// Escape in the signed-in frame: it closes what lies on top. Whoever owns a layer says how that is done.

import { isAnchoredOverlayOpen } from './anchored-overlays.ts'
import { CommandId } from './keymap/command-ids.ts'
import { useCommands } from './keymap/commands.ts'
import { type ContextKey, type ContextSnapshot, snapshotContext } from './keymap/contexts.ts'

/** From top to bottom, each with the context that tells that it is open. */
const LAYERS = [
  ['commandPalette', 'commandPalette.open'],
  ['shortcuts', 'shortcuts.open'],
  ['settings', 'settings.open'],
  ['search', 'search.open'],
] as const satisfies readonly (readonly [string, ContextKey])[]

/** They lie over the composer and have commands of their own. */
export const COMPOSER_PANELS = [
  'compose.attachSource.open',
  'compose.translatePreview.open',
  'aiWrite.open',
] as const satisfies readonly ContextKey[]

/** The last is what the user has selected in the mail list, below everything else. */
type DismissSlot = (typeof LAYERS)[number][0] | 'composer' | 'selection'

const slots = new Map<DismissSlot, () => void>()

/** Answers how to empty the slot again, unless somebody else has filled it since. */
export const fillDismissSlot = (slot: DismissSlot, dismiss: () => void): (() => void) => {
  slots.set(slot, dismiss)
  return () => {
    if (slots.get(slot) === dismiss) slots.delete(slot)
  }
}

/** Offers the command while the frame is mounted. A composer that is out of sight stays open. */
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
