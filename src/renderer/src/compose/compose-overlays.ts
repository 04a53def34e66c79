// The menus and pickers that open over a composer. A key closes the one that opened last, and never the composer.

import { onScopeDispose, watch } from 'vue'
import { CommandId } from '#renderer/core/keymap/command-ids.ts'
import { registerCommand } from '#renderer/core/keymap/commands.ts'
import { useKeymapContext } from '#renderer/core/keymap/contexts.ts'

type ComposeOverlay = Readonly<{ close: () => void }>

const openOverlays = new Set<ComposeOverlay>()
let isCommandRegistered = false

/** Called by whoever shows the overlay. */
export const useAttachSourceOverlay = (isOpen: () => boolean, close: () => void): void => {
  ensureCommandRegistered()
  const overlay: ComposeOverlay = { close }
  const follow = (opens: boolean) => (opens ? openOverlays.add(overlay) : openOverlays.delete(overlay))
  watch(isOpen, follow, { immediate: true, flush: 'sync' })
  onScopeDispose(() => follow(false))
  useKeymapContext('compose.attachSource.open', isOpen)
}

/** It stays for the life of the window: overlays of several composers share it. */
const ensureCommandRegistered = (): void => {
  if (isCommandRegistered) return
  isCommandRegistered = true
  registerCommand({
    id: CommandId.AppDismissAttachSource,
    category: 'compose',
    titleKey: 'shortcuts.closeModal',
    when: () => openOverlays.size > 0,
    run: () => [...openOverlays].at(-1)?.close(),
  })
}
