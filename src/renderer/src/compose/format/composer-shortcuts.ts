// The keys of formatting, links and the assistant in this composer.

import type { createAiWriteOpening } from '../ai-write/host/open.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createBodyLinks } from '../editor/links/body-links.ts'
import type { createFormatCommands } from './format-commands.ts'
import { offerFormatShortcuts } from './format-shortcuts.ts'

type Needed = typeof createFormatCommands | typeof createAiWriteOpening | typeof createBodyLinks

export const offerComposerShortcuts = ({
  root,
  aiWrite,
  aiPanel,
  actions,
}: ComposerContext<Needed>): void => {
  /** These keys do nothing in a field such as the subject. */
  const isTypingElsewhere = (): boolean => document.activeElement?.matches('input, textarea') ?? false
  offerFormatShortcuts({
    // Its host shows the buttons below it in the same element.
    hasFocus: () => root.value?.parentElement?.contains(document.activeElement) ?? false,
    exec: command => isTypingElsewhere() || actions.exec(command),
    clearFormatting: () => isTypingElsewhere() || actions.clearFormatting(),
    toggleLinkPopover: () => actions.toggleLinkPopover(),
    openAiWrite: () => actions.openAiWrite('shortcut'),
    toggleVoiceInput() {
      actions.openAiWrite('shortcut')
      if (aiWrite.isOpen()) aiPanel.value?.toggleVoiceInput()
    },
    dismissAiWrite() {
      // It stays open while another screen hides it, and Escape is not meant for it then.
      const isOnScreen = aiWrite.isOpen() && root.value?.checkVisibility()
      return isOnScreen ? () => aiPanel.value?.handleEscapeKey() : null
    },
  })
}
