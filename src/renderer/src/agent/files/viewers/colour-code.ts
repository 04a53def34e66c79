import highlighter from 'highlight.js/lib/common'
import { EXTENSION_LANGUAGE_MAP, getFileExtension } from '#renderer/core/formats/file-types.ts'

/** Enough text to recognise the language. With a long text, trying all languages takes seconds. */
const LONGEST_SAMPLE = 4000

/** Colours the blocks of a source file. Returns their HTML, with colours that continue from one block to the next. */
export const colourCode = (blocks: readonly string[], filename: string): readonly string[] => {
  const code = blocks.join('')
  const language = languageOf(filename) ?? highlighter.highlightAuto(code.slice(0, LONGEST_SAMPLE)).language
  const { value } = highlighter.highlight(code, { language: language ?? 'plaintext', ignoreIllegals: true })
  return cutMarkup(
    value,
    blocks.map(({ length }) => length),
  )
}

const languageOf = (filename: string): string | undefined => {
  const extension = getFileExtension(filename)
  const name = EXTENSION_LANGUAGE_MAP.get(extension) ?? extension
  return highlighter.getLanguage(name) && name
}

/** Cuts HTML into pieces whose text has the given lengths. Elements that are open at a cut continue in the next piece. */
const cutMarkup = (markup: string, lengths: readonly number[]): readonly string[] => {
  const pieces: string[] = []
  const openTags: string[] = []
  let piece = ''
  let room = lengths[0] ?? 0
  const endPiece = (): void => {
    pieces.push(piece + '</span>'.repeat(openTags.length))
    piece = openTags.join('')
    room = lengths[pieces.length] ?? 0
  }
  for (const [part] of markup.matchAll(/<[^>]*>|&[^;]*;|[^<&]/g)) {
    const isEndTag = part.startsWith('</')
    if (room === 0 && !isEndTag) endPiece()
    if (isEndTag) openTags.pop()
    else if (part.startsWith('<')) openTags.push(part)
    else room--
    piece += part
  }
  endPiece()
  return pieces
}
