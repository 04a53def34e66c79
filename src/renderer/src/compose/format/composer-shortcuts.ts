// Connects the keys of formatting, links and the assistant to this composer.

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
  /** Whether the focus is in a field such as the subject, where these keys do nothing. */
  const isTypingElsewhere = (): boolean => document.activeElement?.matches('input, textarea') ?? false
  offerFormatShortcuts({
    // The host shows its buttons below the composer in the same element.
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
      // An open panel can be hidden by another screen, and Escape is not meant for it then.
      const isOnScreen = aiWrite.isOpen() && root.value?.checkVisibility()
      return isOnScreen ? () => aiPanel.value?.handleEscapeKey() : null
    },
  })
}
