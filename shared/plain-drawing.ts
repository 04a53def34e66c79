// A drawing can show each of its parts any number of times. Where such parts show one another, a picture of 2 KB keeps the
// browser busy for hours, and with it the whole window.

import { dropTooDeepStyles } from './mail/deep-styles.ts'

const REPEATED_PARTS = /[<:](?:use|pattern|mask|marker|clipPath|image|feImage|foreignObject)/gi
/** Entities, escapes and pictures inside could hold more of them. */
const HIDING = /<!E|&#|\\|data:/i

/** For the text of a stranger's picture. A single part shows no other. */
export const isPlainDrawing = (drawing: string): boolean => {
  // In some encodings each letter has a blank.
  const text = drawing.replace(/[\0- ]+/g, '')
  const parts = text.match(REPEATED_PARTS) ?? []
  return parts.length <= 1 && !HIDING.test(text) && dropTooDeepStyles(drawing) === drawing
}
