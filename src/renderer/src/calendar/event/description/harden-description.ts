// Makes the HTML description of an event safe to show. It comes from strangers but stands in the window's own page,
// whose policy allows pictures and fonts from anywhere. So nothing in it may load before the user agrees, or style
// anything around it.

import DOMPurify, { type Config } from 'dompurify'
import { getInlineStyle, parseInertBody, selectAll } from '#renderer/core/html/dom-access.ts'
import { limitDrawings } from '#renderer/core/html/drawings.ts'
import {
  _extractAndScopeForeignStyles,
  FOREIGN_STYLE_SCOPE_CLASS,
  REFERENCE_MESSAGE_CLASS,
} from '#renderer/core/html/scoped-styles.ts'

export type HardenedDescription = Readonly<{
  /** Empty when nothing in it would be visible. */
  html: string
  /** Something was removed because it would have loaded from outside. */
  blockedRemote: boolean
}>

/** `css` is null when it is unclear what the text would load. */
type HardenedCss = Readonly<{ css: string | null; blockedRemote: boolean }>

const RULES: Config = {
  USE_PROFILES: { html: true },
  // Otherwise a style sheet at the start is lost with the head.
  FORCE_BODY: true,
  RETURN_DOM: true,
  ALLOW_DATA_ATTR: false,
  FORBID_TAGS: [
    ...['form', 'input', 'button', 'select', 'textarea', 'label', 'dialog'],
    ...['link', 'audio', 'video', 'track', 'map', 'area'],
  ],
  FORBID_ATTR: ['background', 'poster', 'srcset', 'popover', 'popovertarget', 'popovertargetaction'],
}

const VISIBLE = 'img, hr'

// The loops are unrolled: a group repeated for each character fails at eight million of them, which a large picture
// can have. No two parts match the same characters, or a stranger's long row of blanks or brackets would hold up the
// window.
const URL_VALUE = /url\s*\((\s*"[^"\\]*(?:\\.[^"\\]*)*"\s*|\s*'[^'\\]*(?:\\.[^'\\]*)*'\s*|[^'"()]*)\)/gis
/**
 * The end of a string may be missing, because a name can hold a long row of escaped quotes. The first backslash of
 * that row is then not matched.
 */
const COMMENTS_AND_STRINGS = /\/\*.*?\*\/|"[^"\\\n]*(?:\\.[^"\\\n]*)*"?|'[^'\\\n]*(?:\\.[^'\\\n]*)*'?/gs

export const _hardenRichDescription = (html: string, allowsRemote = false): HardenedDescription => {
  if (!html) return { html: '', blockedRemote: false }
  const body = parseInertBody(_extractAndScopeForeignStyles(sanitize(html)))
  for (const sheet of selectAll(body, 'style'))
    if (!sheet.closest(`.${FOREIGN_STYLE_SCOPE_CLASS}`)) sheet.remove()
  for (const source of selectAll(body, 'source')) source.remove()
  markLinkButtons(body)
  const blocked = [
    hardenImages(body, allowsRemote),
    hardenSheets(body, allowsRemote),
    hardenAttributes(body, allowsRemote),
  ]
  limitDrawings(body)
  markSpacers(body)
  const isVisible = textOf(body) !== '' || selectAll(body, VISIBLE).length > 0
  return { html: isVisible ? body.innerHTML : '', blockedRemote: blocked.includes(true) }
}

const sanitize = (html: string): string => {
  const body: unknown = DOMPurify.sanitize(html, RULES)
  if (!(body instanceof Element)) return ''
  // Inside an element with one of these classes, a style sheet would already count as confined.
  for (const element of selectAll(body, '[class]'))
    element.classList.remove(FOREIGN_STYLE_SCOPE_CLASS, REFERENCE_MESSAGE_CLASS)
  return body.innerHTML
}

/** Marks a link that is alone in its cell: the mail program that wrote it showed it as a button. */
const markLinkButtons = (body: Element): void => {
  for (const cell of selectAll(body, 'td[align="center" i]')) {
    const [link, ...others] = selectAll(cell, 'a')
    const isAlone = link && others.length === 0 && textOf(link) !== '' && textOf(link) === textOf(cell)
    if (isAlone && !cell.querySelector('img, svg, video')) link.setAttribute('data-cta', '')
  }
}

const hardenImages = (body: Element, allowsRemote: boolean): boolean => {
  let blocked = false
  for (const image of selectAll(body, 'img')) {
    if (isLoadable(image.getAttribute('src')?.trim() ?? '', allowsRemote)) continue
    image.remove()
    blocked = true
  }
  return blocked
}

const hardenSheets = (body: Element, allowsRemote: boolean): boolean => {
  let blocked = false
  for (const sheet of selectAll(body, 'style')) {
    const { css, blockedRemote } = hardenCss(sheet.textContent, allowsRemote)
    if (css === null) sheet.remove()
    else sheet.textContent = css
    blocked ||= blockedRemote
  }
  return blocked
}

const hardenAttributes = (body: Element, allowsRemote: boolean): boolean => {
  let blocked = false
  for (const element of selectAll(body, '[style]')) {
    // The browser's own reading of the style has no comments, and all escapes are resolved.
    const { css, blockedRemote } = hardenCss(getInlineStyle(element).cssText, allowsRemote)
    if (css) element.setAttribute('style', css)
    else element.removeAttribute('style')
    blocked ||= blockedRemote
  }
  return blocked
}

const isLoadable = (address: string, allowsRemote: boolean): boolean =>
  /^data:image\//i.test(address) || (allowsRemote && /^https:\/\//i.test(address))

/** Removes everything from a style that would load from outside. */
const hardenCss = (text: string, allowsRemote: boolean): HardenedCss => {
  const values: string[] = []
  let blockedRemote = false
  // Checked values are set aside, so that the second check below sees only forms that this one has missed.
  const rest = text.replaceAll('\0', '').replace(URL_VALUE, (value, argument: string) => {
    const address = argument.trim().replace(/^["']|["']$/g, '')
    const isKept = isLoadable(address.trim(), allowsRemote)
    if (!isKept) blockedRemote = true
    return `\0${values.push(isKept ? value : 'none') - 1}\0`
  })
  // An escape can spell `url`.
  const isUnclear = /url\s*\(|image-set/i.test(rest) || rest.replace(COMMENTS_AND_STRINGS, '').includes('\\')
  if (isUnclear) return { css: null, blockedRemote: true }
  return { css: rest.replace(/\0(\d+)\0/g, (_mark, index) => values[Number(index)] ?? ''), blockedRemote }
}

const markSpacers = (body: Element): void => {
  for (const cell of selectAll(body, 'td'))
    if (textOf(cell) === '' && !cell.querySelector('img, svg, video, hr, input, button'))
      cell.setAttribute('data-spacer', '')
}

/** The readable text of an element, without its style sheets. */
const textOf = (element: Element): string => {
  const copy = element.cloneNode(true) as Element
  for (const sheet of selectAll(copy, 'style')) sheet.remove()
  return copy.textContent.replace(/\s+/g, ' ').trim()
}
