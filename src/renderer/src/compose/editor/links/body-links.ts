// Opens the card that writes links into the body: by a click on a link, a key, the button of the bar and the
// right-click menu.

import { shallowRef, watch } from 'vue'
import { isInsideAiWriteAnchor, reachesIntoAiWrite } from '../../ai-write/marks.ts'
import type { ComposerContext } from '../../composer-context.ts'
import type { createFormatCommands } from '../../format/format-commands.ts'
import type { createBodySelection } from '../body-selection.ts'
import { useAddressLinks } from './address-links.ts'
import { registerComposeLinkMenuHost } from './link-menu.ts'
import { captureRangeIn, rangeAtEnd, rangeOverAnchor, removeLinkOverRange } from './links.ts'

type Needed = typeof createBodySelection | typeof createFormatCommands

export const createBodyLinks = ({ state, editor, aiWrite, actions }: ComposerContext<Needed>) => {
  useAddressLinks(editor)

  /** The text that the card is about. Null while the card is closed. */
  const linkRange = shallowRef<Range | null>(null)
  /**
   * Links can also be edited beside a panel that only waits: it opens by itself above an answer, and the user writes
   * below it.
   */
  const canEditLinks = (): boolean => !state.isSending && !aiWrite.isWorking()

  /** Opens the card for the given range, or else for the caret. */
  const openLinkPopover = (wanted?: Range | null): void => {
    const body = editor.value
    if (!body || !canEditLinks()) return
    const selected = captureRangeIn(body)
    const isInPanel = isInsideAiWriteAnchor(selected?.startContainer)
    const range = wanted ?? (isInPanel ? null : selected) ?? actions.lastBodyRange() ?? rangeAtEnd(body)
    if (aiWrite.isOpen() && reachesIntoAiWrite(range, body)) aiWrite.closeIfEmpty()
    linkRange.value = range
  }
  const closeLinkPopover = (): void => {
    linkRange.value = null
    actions.refreshActiveState()
  }

  watch(editor, (body, _, onCleanup) => {
    if (!body) return
    const unregister = registerComposeLinkMenuHost(body, {
      openAdd: openLinkPopover,
      openEdit: link => openLinkPopover(rangeOverAnchor(link)),
      removeLink(link) {
        removeLinkOverRange(body, rangeOverAnchor(link))
        actions.refreshActiveState()
      },
      canOpen: canEditLinks,
    })
    onCleanup(unregister)
  })

  return {
    linkRange,
    /** The button of the formatting bar, which sets this. A press on it does not count as one outside the card. */
    linkButton: shallowRef<HTMLElement | null>(null),
    openLinkPopover,
    closeLinkPopover,
    toggleLinkPopover: (): void => (linkRange.value ? closeLinkPopover() : openLinkPopover()),
  }
}
