// Links that show their own address. Whoever corrects that in the text means the link too.

import { useEventListener } from '@vueuse/core'
import type { Ref } from 'vue'
import { singlePasteUrl } from '#renderer/core/html/link-detection.ts'
import { elementAt } from '../element-at.ts'
import { captureRangeIn } from './links.ts'

/** Languages without blanks begin their next word right behind a link. */
export const CONTINUES_ADDRESS = /^[!-~\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}]+$/u
const CHANGES_TEXT = /^(?:insert(?:Composition|Replacement)?Text|delete)/

export const showsOwnAddress = (link: Element): boolean => {
  const shown = URL.parse(singlePasteUrl(link.textContent) ?? '')
  return shown !== null && shown.href === URL.parse(link.getAttribute('href') ?? '')?.href
}

export const useAddressLinks = (editor: Readonly<Ref<HTMLElement | null>>): void => {
  /** Also while they show half an address. */
  const links = new Set<Element>()
  let edited: Element | null = null

  useEventListener(editor, 'beforeinput', (event: InputEvent) => {
    edited = CHANGES_TEXT.test(event.inputType) ? findLinkAround(event.getTargetRanges()[0]) : null
    if (edited && showsOwnAddress(edited)) links.add(edited)
  })
  // The editor inserts that itself, which the browser does not announce.
  const notePaste = ({ clipboardData }: ClipboardEvent): void => {
    const range = editor.value && captureRangeIn(editor.value)
    const link = findLinkAround(range)
    const pasted = clipboardData?.getData('text/plain').trim() ?? ''
    // What takes the place of a part of the address belongs to it in any language.
    edited = !range?.collapsed || CONTINUES_ADDRESS.test(pasted) ? link : null
    if (!link) return
    // Words that are pasted behind a link get into it.
    if (!edited) links.delete(link)
    else if (showsOwnAddress(link)) links.add(link)
  }
  useEventListener(editor, 'paste', notePaste, { capture: true })
  const followEdit = (event: Event): void => {
    const isHistory = event instanceof InputEvent && event.inputType.startsWith('history')
    for (const link of links) if (isHistory || link === edited) followText(link)
    edited = null
  }
  // Before the editor reads its text.
  useEventListener(editor, 'input', followEdit, { capture: true })
}

/** Not when it is cut in two, or joined with what comes before or behind it. */
const findLinkAround = (range: AbstractRange | null | undefined): Element | null => {
  const link = range && elementAt(range.startContainer)?.closest('a[href]')
  return link?.contains(range?.endContainer ?? null) ? link : null
}

const followText = (link: Element): void => {
  const url = singlePasteUrl(link.textContent)
  if (url && !showsOwnAddress(link)) link.setAttribute('href', url)
}
