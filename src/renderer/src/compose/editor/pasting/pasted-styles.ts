// Writes the style sheet of pasted documents and spreadsheets into their elements. The browser's editing commands drop
// it, and so do many mail programs: a table would lose its lines and colours.

import { getInlineStyle, matchesSelector, removeElement, selectAll } from '#renderer/core/html/dom-access.ts'
import { FOREIGN_STYLE_SCOPE_CLASS } from '#renderer/core/html/scoped-styles.ts'

export const inlineStyleSheets = (content: HTMLElement): void => {
  const sheets = selectAll(content, 'style')
  const declarations = new Map<Element, string>()
  for (const { selectorText, style } of sheets.flatMap(readRules).toSorted(byPrecedence))
    for (const element of selectAll(content, selectorText))
      declarations.set(element, `${declarations.get(element) ?? ''}${style.cssText}`)
  for (const [element, text] of declarations) {
    const style = getInlineStyle(element)
    style.cssText = text + style.cssText
  }
  for (const sheet of sheets) {
    const scope = sheet.parentElement
    removeElement(sheet)
    if (scope && scope !== content && matchesSelector(scope, `.${FOREIGN_STYLE_SCOPE_CLASS}`))
      scope.replaceWith(...scope.childNodes)
  }
}

const readRules = ({ textContent }: Element): readonly CSSStyleRule[] => {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(textContent)
  return [...sheet.cssRules].filter(rule => rule instanceof CSSStyleRule)
}

/**
 * Sorts rules by how exactly they select. Such sheets name only elements and classes, and each selector begins with the
 * class of its scope.
 */
const byPrecedence = (one: CSSStyleRule, other: CSSStyleRule): number =>
  countClasses(one) - countClasses(other)

const countClasses = ({ selectorText }: CSSStyleRule): number =>
  selectorText.split(',', 1).join().split('.').length
