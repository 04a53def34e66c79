import { isInsideAiWriteAnchor } from '../ai-write/marks.ts'
import { ANY_QUOTE_CONTAINER } from '../body/quote-boundary.ts'
import { PROMO_LINE_ATTRIBUTE, SIGNATURE_ID } from '../signatures/signature-marks.ts'
import { elementAt } from './element-at.ts'
import { RIGHT_TO_LEFT } from './fonts.ts'

const BELOW_TEXT = [`#${SIGNATURE_ID}`, `[${PROMO_LINE_ATTRIBUTE}]`, ANY_QUOTE_CONTAINER].join()
const DECIDING_LENGTH = 100
const TWO_WORDS = /\p{L}\S*\s+\S*\p{L}/u

/**
 * Whether the user's text begins in a language that runs from the left. One such word is not enough: a Hebrew or Arabic
 * sentence can begin with a name.
 */
export const startsLeftToRight = (editor: HTMLElement): boolean => {
  const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT)
  let start = ''
  while (start.length < DECIDING_LENGTH && texts.nextNode()) {
    const { currentNode: text } = texts
    if (elementAt(text)?.closest(BELOW_TEXT)) break
    if (!isInsideAiWriteAnchor(text)) start += `${text.nodeValue} `
  }
  // Cut, because the last text can be long, and without spaces in it the search would hold up each key press.
  const beginning = start.slice(0, DECIDING_LENGTH)
  return TWO_WORDS.test(beginning) && !RIGHT_TO_LEFT.test(beginning)
}
