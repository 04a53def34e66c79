// Finds and writes links in a text that is being edited. Every change is one editing command, and so one step of undo.

import { singlePasteUrl } from '#renderer/core/html/link-detection.ts'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { elementAt } from '../element-at.ts'
import { endsIndentedLine } from '../indented-line.ts'
import { FONT_AND_EMPHASIS, writeFontAt } from '../inserted-font.ts'

/** What the link card edits. The range covers the link, if there is one. */
export type LinkEdit = Readonly<{ range: Range; anchor: HTMLAnchorElement | null }>

const LINK = 'a[href]'
const SAFE_START = /^(?:https?:\/\/[^/]|mailto:.|tel:.)/i
const MAIL_ADDRESS = /^[^\s@:/?#]+@[^\s@:/?#]+(?:\?.*)?$/

/** The address for a link that the user has typed. Null for everything that is not a web, mail or telephone address. */
export const normalizeLinkUrl = (typed: string): string | null => {
  // Browsers drop control characters wherever they stand, also in the middle of "javascript:".
  const address = typed
    .replace(/\p{Cc}/gu, '')
    .trim()
    .replace(/\s/g, '%20')
  if (SAFE_START.test(address)) return URL.canParse(address) ? address : null
  if (MAIL_ADDRESS.test(address)) return `mailto:${address}`
  return isBareHost(address) ? `https://${address}` : null
}

/** The link that the range lies in, or that makes up the whole range. */
export const findAnchorInRange = (range: Range | null | undefined): HTMLAnchorElement | null => {
  if (!range) return null
  const { commonAncestorContainer: common } = range
  const around = elementAt(common)?.closest(LINK)
  if (around instanceof HTMLAnchorElement) return around
  const links = common instanceof Element ? [...common.querySelectorAll(LINK)] : []
  const [only, ...others] = links.filter(link => range.intersectsNode(link))
  const isWholeSelection = others.length === 0 && only?.textContent.trim() === range.toString().trim()
  return only instanceof HTMLAnchorElement && isWholeSelection ? only : null
}

export const rangeOverAnchor = (anchor: HTMLAnchorElement): Range => {
  const range = anchor.ownerDocument.createRange()
  range.selectNode(anchor)
  return range
}

/** Widens the range to the whole link that it touches. */
export const rangeForLinkEdit = (range: Range): LinkEdit => {
  const anchor = findAnchorInRange(range)
  return { range: anchor ? rangeOverAnchor(anchor) : range, anchor }
}

export const prefillFromRange = (range: Range | null): string =>
  findAnchorInRange(range)?.getAttribute('href') ?? singlePasteUrl(range?.toString() ?? '') ?? ''

/** The text of the range on one line, as its field shows it. */
export const prefillTextFromRange = (range: Range | null): string =>
  (range?.toString() ?? '').replace(/\s+/g, ' ').trim()

/** The present selection, if it lies in the editor. */
export const captureRangeIn = (editor: HTMLElement): Range | null => {
  const selection = editor.ownerDocument.getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : null
  return range && editor.contains(range.commonAncestorContainer) ? range.cloneRange() : null
}

export const rangeAtEnd = (editor: HTMLElement): Range => {
  const range = editor.ownerDocument.createRange()
  range.selectNodeContents(editor)
  range.collapse(false)
  return range
}

/** Returns the focus to the editor, with the selection that it had before a field took them. */
export const restoreSelection = (editor: HTMLElement, range: Range | null): void => {
  // The part of the text that the user looks at stays in sight.
  editor.focus({ preventScroll: true })
  if (!range) return
  const selection = editor.ownerDocument.getSelection()
  selection?.removeAllRanges()
  selection?.addRange(range)
}

/** Writes a link. A `text` replaces what is selected; without one the selection itself becomes the link. */
export const applyLinkToRange = (
  editor: HTMLElement | null,
  range: Range | null,
  url: string,
  text: string | null,
): void => {
  if (!editor) return
  const label = text?.trim() ?? ''
  const target = range ?? rangeAtEnd(editor)
  // A link inside a link would fall apart in the recipient's mail program.
  const replaced = label || target.collapsed ? rangeForLinkEdit(target).range : target
  restoreSelection(editor, replaced)
  if (label || replaced.collapsed) {
    const link = `<a href="${escapeHtml(url)}">${escapeHtml(label || url)}</a>`
    const html = writeFontAt(replaced.startContainer, editor, link, FONT_AND_EMPHASIS)
    const inserted = endsIndentedLine(replaced) ? `<div>${html}</div>` : html
    editor.ownerDocument.execCommand('insertHTML', false, inserted)
  } else {
    editor.ownerDocument.execCommand('createLink', false, url)
    // Otherwise the next letter would replace the link.
    editor.ownerDocument.getSelection()?.collapseToEnd()
  }
}

/** Removes the link, but not its text. */
export const removeLinkOverRange = (editor: HTMLElement, range: Range): void => {
  restoreSelection(editor, range)
  editor.ownerDocument.execCommand('unlink')
}

const isBareHost = (address: string): boolean => {
  if (/^(?:\/|[a-z][a-z\d+.-]*:\/\/)/i.test(address)) return false
  const { hostname, username } = URL.parse(`https://${address}`) ?? {}
  return username === '' && /^localhost$|[^.]\.[^.]/.test(hostname ?? '')
}
