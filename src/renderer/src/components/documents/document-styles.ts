// A document brings styles of its own, and parts of them are copied from the file as they are. They may neither restyle
// the application nor load anything: that would tell a stranger who reads the document, and when.

import { _scopeStyles } from '#renderer/core/html/scoped-styles.ts'

const DOCUMENT_CLASS = 'docx-body'

/** For a part of a document that is not in the page yet. */
export const confineStyles = (part: Element): void => {
  for (const sheet of part.querySelectorAll('style'))
    sheet.textContent = withoutAddresses(_scopeStyles(spellOut(sheet.textContent), `.${DOCUMENT_CLASS}`))
  for (const styled of part.querySelectorAll('[style]')) {
    const style = styled.getAttribute('style') ?? ''
    const harmless = withoutAddresses(spellOut(style))
    if (harmless !== style) styled.setAttribute('style', harmless)
  }
}

/**
 * An escaped letter works like the letter, also in `\75rl(`, and so does the hyphen in `image\2dset(`. The number of a
 * sign ends after six digits, or where no further digit follows.
 */
const spellOut = (css: string): string =>
  css
    .replace(
      /\\0{0,4}(2d|[46][1-9a-f]|[57][\da])(?:(?<=\\[\da-f]{6})|(?![\da-f]))(?:\r\n|\s)?/gi,
      (_, code) => String.fromCharCode(Number.parseInt(code, 16)),
    )
    .replace(/\\([g-z-])/gi, '$1')

/** What the file itself contains stands there as data. */
const withoutAddresses = (css: string): string =>
  css.replace(/url\((?!\s*["']?data:)\s*(["']?)/gi, 'url($1data:,').replace(/image-set\(/gi, 'none(')
