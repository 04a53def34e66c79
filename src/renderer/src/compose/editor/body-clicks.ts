import { useEventListener } from '@vueuse/core'
import { getLinkAddress } from '#renderer/core/html/dom-access.ts'
import { openBodyLink } from '#renderer/core/open-link.ts'
import { parseMailtoTo } from '#shared/mail/attachment-url.ts'
import type { ComposerContext } from '../composer-context.ts'
import type { createImageSelection } from '../pictures/image-selection.ts'
import type { createBodyInput } from './body-input.ts'
import type { createBodyLinks } from './links/body-links.ts'
import { captureRangeIn, rangeOverAnchor } from './links/links.ts'

const FOLLOWED_LINK = /^(?:https?:\/\/|mailto:)/i

/** A click selects a picture and edits a link; with Ctrl or Command it opens the link. */
export const createBodyClicks = (
  composer: ComposerContext<typeof createBodyInput | typeof createBodyLinks | typeof createImageSelection>,
) => {
  const { state, editor, emit, actions } = composer

  const followLink = (address: string): void => {
    const recipient = parseMailtoTo(address)
    if (recipient) emit('compose-to', recipient, { accountId: state.fromAccountId ?? undefined })
    else void openBodyLink(address)
  }

  const readSelection = (): Range | null => editor.value && captureRangeIn(editor.value)
  /** The selection before the press: a selected text stays selected until after the click. */
  let selectedBefore: Range | null = null
  useEventListener(editor, 'mousedown', () => {
    selectedBefore = readSelection()
  })
  const hasJustSelected = (): boolean => {
    const selected = readSelection()
    return selected !== null && !selected.collapsed && !isSameRange(selected, selectedBefore)
  }

  return {
    onEditorClick(event: MouseEvent): void {
      const { target } = event
      if (!(target instanceof Element)) return
      const link = target.closest<HTMLAnchorElement>('a[href]')
      const ownLink = link && editor.value?.contains(link) ? link : null
      // The browser must not follow the link, which would lead the window away.
      if (ownLink) event.preventDefault()

      const isModified = event.ctrlKey || event.metaKey
      const address = ownLink ? getLinkAddress(ownLink) : ''
      if (isModified && FOLLOWED_LINK.test(address)) {
        event.stopPropagation()
        followLink(address)
        return
      }
      if (actions.selectClickedImage(target)) return
      if (toggleQuotedContent(target)) actions.onBodyInput()
      // A user who selects a part of the link's text means that text, and not the link.
      if (ownLink && !isModified && !hasJustSelected()) actions.openLinkPopover(rangeOverAnchor(ownLink))
    },
  }
}

const isSameRange = (one: Range, other: Range | null): boolean =>
  other !== null &&
  one.compareBoundaryPoints(Range.START_TO_START, other) === 0 &&
  one.compareBoundaryPoints(Range.END_TO_END, other) === 0

/** Folds or unfolds a quote at its header, as some mail programs write it. It is sent as it is shown. */
const toggleQuotedContent = (target: Element): boolean => {
  const header = target.closest('[contenteditable] .quoted-content-header')
  const content = header?.nextElementSibling
  if (!(content instanceof HTMLElement && content.classList.contains('quoted-content'))) return false
  const isShown = content.style.display === 'none'
  content.style.display = isShown ? 'block' : 'none'
  const indicator = header?.querySelector('.toggle-indicator')
  if (indicator) indicator.textContent = isShown ? 'Hide' : '...'
  return true
}
