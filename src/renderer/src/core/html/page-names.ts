// A font face and key frames hold for the whole page, wherever their sheet stands. Under a name that the page uses
// itself, those of a mail would redraw the application.

import { DEFAULT_FONT_STACK } from '../writing-font.ts'
import { getDocumentPart } from './dom-access.ts'

const FONT_TOKENS = ['--font-ui', '--font-mono']

export const isFontOfPage = (family: string): boolean => {
  const tokens = getComputedStyle(getDocumentPart(document, 'documentElement'))
  const stacks = [DEFAULT_FONT_STACK, ...FONT_TOKENS.map(token => tokens.getPropertyValue(token))]
  return stacks.join().split(',').map(toFamilyName).includes(toFamilyName(family))
}

export const isAnimationOfPage = (name: string): boolean => {
  const head = getDocumentPart(document, 'head')
  return [...document.styleSheets]
    .filter(({ ownerNode }) => head.contains(ownerNode))
    .some(({ cssRules }) =>
      [...cssRules].some(rule => rule instanceof CSSKeyframesRule && rule.name === name),
    )
}

const toFamilyName = (family: string): string => family.replace(/["']/g, '').trim().toLowerCase()
