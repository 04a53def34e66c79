// The card that writes links into the body. A click on a link, a key, the button of the bar and the right-click menu
// open it.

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

  /** Where the card puts its link. Null while it is closed. */
  const linkRange = shallowRef<Range | null>(null)
  /** Also beside an assistant that only waits: on an answer it opens by itself, and the user writes below it. */
  const canEditLinks = (): boolean => !state.isSending && !aiWrite.isWorking()

  /** At the caret, unless a range is given. */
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
    /** The formatting bar fills it. A press on it does not count as one outside the card. */
    linkButton: shallowRef<HTMLElement | null>(null),
    openLinkPopover,
    closeLinkPopover,
    toggleLinkPopover: (): void => (linkRange.value ? closeLinkPopover() : openLinkPopover()),
  }
}
