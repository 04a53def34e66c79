// Reads an answer from its start to whatever has arrived so far, so that it does not matter how the server cuts it.

import { AI_WRITE_LINE_CONTENT_SELECTOR } from '../marks.ts'
import type { AiWriteMetadata } from '../panel-state.ts'
import {
  type AiWriteEnvelope,
  decodeReferences,
  ENVELOPE_MARKERS,
  envelopeToMetadata,
  extractClarifyQuestion,
} from './stream-decoding.ts'

export type AiWriteAnswer = Readonly<{
  /** The question that the assistant asks instead of writing. */
  question: string | null
  metadata: AiWriteMetadata | null
  /** The text as the server wrote it, which is not safe to show. */
  html: string
}>

const ENVELOPE_ELEMENTS = [
  ['to', /<to>(.*?)<\/to>/is],
  ['cc', /<cc>(.*?)<\/cc>/is],
  ['bcc', /<bcc>(.*?)<\/bcc>/is],
  ['subject', /<subject>(.*?)<\/subject>/is],
] as const

/** An element that does not belong into the message. Its words would show until the end tag arrives. */
const UNFINISHED_ELEMENT = /<(to|cc|bcc|subject|REPLY_TYPE|DRAFT_SUGGESTIONS)>(?!.*<\/\1>).*/is

const LINE_TAGS = `</?(?:${AI_WRITE_LINE_CONTENT_SELECTOR.replaceAll(',', '|')})\\b`
const LINE_TAG = new RegExp(LINE_TAGS, 'iy')
/**
 * The kind of the answer, which the server can write before the text: on a line of its own, or in small letters before a
 * capital. "Direct Debit" and "direct flights" belong to the text.
 */
const REPLY_KIND = new RegExp(
  `^\\s*(?:(?:direct|delegate)\\s+(?![\\s<\\p{Ll}])|(?i:(?:direct|delegate)\\s*(?:[\\r\\n]|$|(?=${LINE_TAGS}))))`,
  'u',
)

export const readAnswer = (text: string, isWhole: boolean): AiWriteAnswer => {
  const clarify = extractClarifyQuestion(text)
  if (clarify) return { question: clarify.question, metadata: null, html: '' }
  const { envelope, rest } = extractMetadata(isWhole ? text : text.replace(UNFINISHED_ELEMENT, ''))
  const marked = new Set([...text.matchAll(ENVELOPE_MARKERS)].map(([, name]) => name?.toUpperCase()))
  return {
    question: null,
    metadata: envelopeToMetadata({
      ...envelope,
      recipientsUpdated: marked.has('RECIPIENTS'),
      subjectUpdated: marked.has('SUBJECT'),
    }),
    html: turnBreaksIntoBlanks(sanitizeContent(rest)),
  }
}

const extractMetadata = (text: string): Readonly<{ envelope: AiWriteEnvelope; rest: string }> => {
  const envelope: Partial<Record<'to' | 'cc' | 'bcc' | 'subject', string>> = {}
  let rest = text
  for (const [name, element] of ENVELOPE_ELEMENTS) {
    rest = rest.replace(element, (_, written: string) => {
      envelope[name] = decodeReferences(written).trim()
      return ''
    })
  }
  return { envelope, rest }
}

/**
 * Removes line breaks of the source. One stands for a blank, but beside a paragraph or another block for nothing, and
 * in code for itself.
 */
const turnBreaksIntoBlanks = (html: string): string =>
  html.replace(/<pre\b.*?(?:<\/pre>|$)|[\r\n][ \t\r\n]*/gis, (run, start: number) => {
    if (run.startsWith('<')) return run
    const isAtEdge = start === 0 || start + run.length === html.length
    const isBesideBlank = /\s/.test(html.charAt(start - 1))
    const tagBefore = html[start - 1] === '>' ? html.lastIndexOf('<', start) : -1
    const isApart =
      isAtEdge || isBesideBlank || isLineTag(html, tagBefore) || isLineTag(html, start + run.length)
    return isApart ? '' : ' '
  })

const isLineTag = (html: string, index: number): boolean => {
  LINE_TAG.lastIndex = index
  return index >= 0 && LINE_TAG.test(html)
}

/** Removes remarks that the server writes for itself. */
const sanitizeContent = (html: string): string =>
  html
    .replace(/<REPLY_TYPE>(?:direct|delegate)<\/REPLY_TYPE>/g, '')
    .replace(/<DRAFT_SUGGESTIONS>.*?<\/DRAFT_SUGGESTIONS>/gs, '')
    .replace(ENVELOPE_MARKERS, '')
    .replace(REPLY_KIND, '')
