// Closes the menus, pickers and the translated draft over a composer by key: the one that opened last, and never the
// composer.

import { onScopeDispose, watch } from 'vue'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { registerCommand } from '#renderer/core/keymap/commands.ts'
import { type ContextKey, useKeymapContext } from '#renderer/core/keymap/contexts.ts'

type ComposeOverlay = Readonly<{ close: () => void }>

const createOverlayKind = (id: CommandId, context: ContextKey) => {
  const openOverlays = new Set<ComposeOverlay>()
  let isCommandRegistered = false

  /** Registered once for the life of the window, because overlays of several composers share the command. */
  const ensureCommandRegistered = (): void => {
    if (isCommandRegistered) return
    isCommandRegistered = true
    registerCommand({
      id,
      category: 'compose',
      titleKey: 'shortcuts.closeModal',
      when: () => openOverlays.size > 0,
      run: () => [...openOverlays].at(-1)?.close(),
    })
  }

  return (isOpen: () => boolean, close: () => void): void => {
    ensureCommandRegistered()
    const overlay: ComposeOverlay = { close }
    const follow = (opens: boolean) => (opens ? openOverlays.add(overlay) : openOverlays.delete(overlay))
    watch(isOpen, follow, { immediate: true, flush: 'sync' })
    onScopeDispose(() => follow(false))
    useKeymapContext(context, isOpen)
  }
}

/** Call it in the component that shows the menu or picker. */
export const useAttachSourceOverlay = createOverlayKind(
  CommandId.AppDismissAttachSource,
  'compose.attachSource.open',
)

export const useTranslatePreviewOverlay = createOverlayKind(
  CommandId.AppDismissTranslatePreview,
  'compose.translatePreview.open',
)
