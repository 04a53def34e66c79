// Turns descriptions into plain lines, for lists, cards and the search. Some providers send HTML and some plain text;
// only the opened event shows the formatted text.

import { decodeCharacters } from '#shared/text/html-characters.ts'

/** These code points never have a meaning in Unicode, so real text does not contain them. */
const BREAK = '\uFDD0'
const BLOCK = '\uFDD1'

const MARKS = new RegExp(`[${BREAK}${BLOCK}]`, 'g')
// The patterns allow no "<" inside a tag. Otherwise, on a long text with many unclosed tags, each match would search to
// the end.
const LINE_BREAK_TAG = /<br(?=[\s/>])[^<>]*>/gi
const BLOCK_TAG =
  /<\/?(?:address|article|blockquote|center|dd|div|dl|dt|footer|form|h[1-6]|header|hr|li|main|ol|p|pre|section|table|tbody|td|tfoot|th|thead|tr|ul)(?=[\s/>])[^<>]*>/gi
/**
 * Finds the beginnings of tags. "<anna@nordkai.example>", "<https://…>" and "< 5" are none, and common in plain
 * descriptions.
 */
const TAG_START = /<(?:[!?]|\/?[a-z][\w-]*(?::[a-z][\w-]*)?[\s/>])/gi
/** Elements whose text is not part of the description. Outlook begins each one with a style sheet. */
const HIDDEN_START = /<(?:style|script|title)[\s>]/iy
const HIDDEN_END = /<\/(?:style|script|title)>/gi
/**
 * Matches break characters with all blanks after them. No-break spaces are kept, because some editors write empty lines
 * with them.
 */
const BREAK_RUN = new RegExp(`([${BREAK}${BLOCK}\\n](?:[${BREAK}${BLOCK}]|[^\\S\\u00A0])*)`)

/** Turns HTML or text into plain lines. Undefined when nothing is left. */
export const stripHtmlDescription = (source: string | undefined): string | undefined => {
  if (source === undefined) return undefined
  const marked = source.replace(MARKS, '').replace(LINE_BREAK_TAG, BREAK).replace(BLOCK_TAG, BLOCK)
  return resolveLineBreaks(decodeCharacters(stripTags(marked))) || undefined
}

/** Removes the tags. From a tag that is never closed, everything is text. */
const stripTags = (text: string): string => {
  const kept: string[] = []
  let position = 0
  let mayHide = true
  for (const { index } of text.matchAll(TAG_START)) {
    if (index < position) continue
    const close = text.indexOf('>', index)
    if (close < 0) break
    kept.push(text.slice(position, index))
    position = close + 1
    HIDDEN_START.lastIndex = index
    if (!mayHide || !HIDDEN_START.test(text)) continue
    HIDDEN_END.lastIndex = position
    mayHide = HIDDEN_END.test(text)
    if (mayHide) position = HIDDEN_END.lastIndex
  }
  return kept.join('') + text.slice(position)
}

/** Splits the text into lines. Tags decide where lines end; line ends of the source count only if there are no tags. */
const resolveLineBreaks = (text: string): string => {
  const lines: string[] = []
  const addBlankLine = () => {
    if (lines.at(-1)) lines.push('')
  }
  const pieces = text.replace(/\r\n?/g, '\n').split(BREAK_RUN)
  for (let index = 0; index < pieces.length; index += 2) {
    const line = (pieces[index] ?? '').replace(/\s+/g, ' ').trim()
    if (line) lines.push(line)
    else addBlankLine()
    if (countBreaks(pieces[index + 1] ?? '') >= 2) addBlankLine()
  }
  while (lines.at(-1) === '') lines.pop()
  return lines.join('\n')
}

const countBreaks = (run: string): number => {
  const count = (mark: string) => run.split(mark).length - 1
  const hasBlock = run.includes(BLOCK)
  return hasBlock || run.includes(BREAK) ? count(BREAK) + Number(hasBlock) : count('\n')
}

type DescriptionSource = Readonly<{
  html: string | undefined
  contentType: string | undefined
  /** The plain description. Only Outlook has it. */
  outlookText?: string | undefined
}>

/** Returns the formatted description, unless it only shows the tags of the plain one as text. */
export const parseDescriptionHtml = ({
  html,
  contentType,
  outlookText,
}: DescriptionSource): string | undefined => {
  if (html === undefined || contentType === 'text') return undefined
  if (contentType !== 'html' || outlookText === undefined || !isHtmlFragment(outlookText)) return html
  const shown = stripHtmlDescription(html) ?? ''
  const showsMarkup =
    isHtmlFragment(shown) && stripHtmlDescription(shown) === stripHtmlDescription(outlookText)
  return showsMarkup ? undefined : html
}

const isHtmlFragment = (text: string): boolean => {
  const trimmed = text.trim()
  const element = /^<(font|div|p|span|table|ul|ol)(?=[\s/>])[^>]*>/i.exec(trimmed)?.[1]
  return element !== undefined && trimmed.toLowerCase().endsWith(`</${element.toLowerCase()}>`)
}
