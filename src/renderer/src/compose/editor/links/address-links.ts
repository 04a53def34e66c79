// Keeps links that show their own address in step with their text: a user who corrects the address there means the link
// too.

import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { singlePasteUrl } from '#renderer/core/html/link-detection.ts'
import { elementAt } from '../element-at.ts'
import { captureRangeIn } from './links.ts'

/** Text that continues an address. Languages without blanks begin their next word right behind a link. */
export const CONTINUES_ADDRESS = /^[!-~\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}]+$/u
const CHANGES_TEXT = /^(?:insert(?:Composition|Replacement)?Text|delete)/

export const showsOwnAddress = (link: Element): boolean => {
  const shown = URL.parse(singlePasteUrl(link.textContent) ?? '')
  return shown !== null && shown.href === URL.parse(link.getAttribute('href') ?? '')?.href
}

export const useAddressLinks = (editor: Readonly<Ref<HTMLElement | null>>): void => {
  /** Links that are followed, also while they show only half an address. */
  const links = new Set<Element>()
  let edited: Element | null = null

  useEventListener(editor, 'beforeinput', (event: InputEvent) => {
    edited = CHANGES_TEXT.test(event.inputType) ? findLinkAround(event.getTargetRanges()[0]) : null
    if (edited && showsOwnAddress(edited)) links.add(edited)
  })
  // Notes a paste before the editor inserts the text itself, which the browser does not announce.
  const notePaste = ({ clipboardData }: ClipboardEvent): void => {
    const range = editor.value && captureRangeIn(editor.value)
    const link = findLinkAround(range)
    const pasted = clipboardData?.getData('text/plain').trim() ?? ''
    // What replaces a part of the address belongs to it in any language.
    edited = !range?.collapsed || CONTINUES_ADDRESS.test(pasted) ? link : null
    if (!link) return
    // Words that are pasted behind a link become a part of it, and it no longer shows an address.
    if (!edited) links.delete(link)
    else if (showsOwnAddress(link)) links.add(link)
  }
  useEventListener(editor, 'paste', notePaste, { capture: true })
  const followEdit = (event: Event): void => {
    const isHistory = event instanceof InputEvent && event.inputType.startsWith('history')
    for (const link of links) if (isHistory || link === edited) followText(link)
    edited = null
  }
  // Runs before the editor reads its text.
  useEventListener(editor, 'input', followEdit, { capture: true })
}

/** The link that an edit changes. None when the edit cuts it in two, or joins it with the text beside it. */
const findLinkAround = (range: AbstractRange | null | undefined): Element | null => {
  const link = range && elementAt(range.startContainer)?.closest('a[href]')
  return link?.contains(range?.endContainer ?? null) ? link : null
}

const followText = (link: Element): void => {
  const url = singlePasteUrl(link.textContent)
  if (url && !showsOwnAddress(link)) link.setAttribute('href', url)
}
