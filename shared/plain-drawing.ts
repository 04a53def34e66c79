// Recognises SVG pictures that cannot keep the browser busy. An SVG can show each of its parts any number of
// times. Where such parts show one another, a picture of 2 KB blocks the browser for hours, and with it the
// whole window.

import { dropTooDeepStyles } from './mail/deep-styles.ts'

const REPEATED_PARTS = /[<:](?:use|pattern|mask|marker|clipPath|image|feImage|foreignObject)/gi
/** Entities, escapes and embedded pictures, which could hide more such parts. */
const HIDING = /<!E|&#|\\|data:/i

/** Checks the text of a stranger's picture. One part is harmless, since it shows no other. */
export const isPlainDrawing = (drawing: string): boolean => {
  // Some encodings put a zero byte beside each letter.
  const text = drawing.replace(/[\0- ]+/g, '')
  const parts = text.match(REPEATED_PARTS) ?? []
  return parts.length <= 1 && !HIDING.test(text) && dropTooDeepStyles(drawing) === drawing
}
