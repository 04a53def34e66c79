// Confines the styles of a document to it. Parts of them are copied from the file as they are. They may neither restyle
// the application nor load anything: that would tell a stranger who reads the document, and when.

import { _scopeStyles } from '#renderer/core/html/scoped-styles.ts'

const DOCUMENT_CLASS = 'docx-body'

/** Confines the styles in a part of a document. Call it before the part enters the page. */
export const confineStyles = (part: Element): void => {
  for (const sheet of part.querySelectorAll('style'))
    sheet.textContent = removeAddresses(_scopeStyles(decodeEscapes(sheet.textContent), `.${DOCUMENT_CLASS}`))
  for (const styled of part.querySelectorAll('[style]')) {
    const style = styled.getAttribute('style') ?? ''
    const harmless = removeAddresses(decodeEscapes(style))
    if (harmless !== style) styled.setAttribute('style', harmless)
  }
}

/**
 * Writes escaped letters as letters, because they work alike, also in `\75rl(`, and so does the hyphen in
 * `image\2dset(`. The code of a character ends after six digits, or where no further digit follows.
 */
const decodeEscapes = (css: string): string =>
  css
    .replace(
      /\\0{0,4}(2d|[46][1-9a-f]|[57][\da])(?:(?<=\\[\da-f]{6})|(?![\da-f]))(?:\r\n|\s)?/gi,
      (_, code) => String.fromCharCode(Number.parseInt(code, 16)),
    )
    .replace(/\\([g-z-])/gi, '$1')

/** Removes addresses from CSS, except for data: that is what the file itself contains. */
const removeAddresses = (css: string): string =>
  css.replace(/url\((?!\s*["']?data:)\s*(["']?)/gi, 'url($1data:,').replace(/image-set\(/gi, 'none(')
