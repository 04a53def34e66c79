// Finds the text between the tags of raw HTML, and maps each decoded character to its place in it.

import { parseInertBody } from '#renderer/core/html/dom-access.ts'

export type TextRun = Readonly<{ start: number; raw: string }>

export type DecodedRun = TextRun &
  Readonly<{
    text: string
    /** For each position of `text`, and for its end, the position in `raw`. */
    rawOffsets: readonly number[]
  }>

/** Matches markup. Each alternative may end with the input, so that unclosed markup is read only once. */
const MARKUP =
  /<!--.*?(?:-->|$)|<(style|script|title|textarea)[\s>].*?(?:<\/\1\s*>|$)|<[a-z/!?](?:=\s*"[^"]*"?|=\s*'[^']*'?|[^>=]+|=)*>?/gis
const REFERENCE_OR_UNIT = /&(?:#x[\da-f]+|#\d+|[a-z][a-z\d]*);|./gis

/** Returns the texts between the tags, without those of links. */
export const textRunsOf = (html: string): TextRun[] => {
  const runs: TextRun[] = []
  let start = 0
  let anchorDepth = 0
  const addRunUpTo = (end: number): void => {
    if (anchorDepth === 0 && end > start) runs.push({ start, raw: html.slice(start, end) })
  }
  for (const { 0: markup, index } of html.matchAll(MARKUP)) {
    addRunUpTo(index)
    start = index + markup.length
    if (/^<a[\s>]/i.test(markup)) anchorDepth++
    else if (anchorDepth > 0 && /^<\/a[\s>]/i.test(markup)) anchorDepth--
  }
  addRunUpTo(html.length)
  return runs
}

export const decodeRun = (run: TextRun): DecodedRun => {
  let text = ''
  const rawOffsets: number[] = []
  for (const { 0: written, index } of run.raw.matchAll(REFERENCE_OR_UNIT)) {
    const decoded = written.length > 1 ? decodeReference(written) : null
    const piece = decoded ?? written
    text += piece
    for (let unit = 0; unit < piece.length; unit++) rawOffsets.push(decoded ? index : index + unit)
  }
  return { ...run, text, rawOffsets: [...rawOffsets, run.raw.length] }
}

let decoder: HTMLElement | undefined

/** Decodes a character reference with the browser. Null for an unknown one, which keeps its semicolon. */
const decodeReference = (reference: string): string | null => {
  decoder ??= parseInertBody('')
  decoder.innerHTML = reference
  const decoded = decoder.textContent
  return decoded === '\ufffd' || (decoded.length > 1 && decoded.endsWith(';')) ? null : decoded
}
