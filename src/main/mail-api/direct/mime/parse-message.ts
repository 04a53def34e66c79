// Parses a fetched message into its header fields, text, HTML, attachments and invitation.

import type { MessageStructureObject } from 'imapflow'
import type { Attachment, ParsedMail } from 'mailparser'
import { runWithin } from '#main/foundation/run-within.ts'
import { filledText, recordOf } from '#shared/read-fields.ts'
import { importInSteps } from '../import-in-steps.ts'
import { type CodecHints, codecHints, decodeBytes } from './choose-codec.ts'
import type { FetchedRow } from './decoded-email.ts'
import { type HeaderFields, readEnvelopeFields, readHeaderFields } from './header-fields.ts'
import { collectParts, declaredCharsets, isTextMedia } from './part-walk.ts'
import { prepareMessageSource } from './repair-charset.ts'

type ParsedBody = Readonly<{
  text: string | null
  html: string | null
  attachments: readonly Attachment[]
  calendarData: string | undefined
}>

export type ParsedMessage = Readonly<{
  fields: HeaderFields
  /** Only set when the whole source was parsed. */
  body?: ParsedBody
}>

/** In characters. */
const HTML_PARSE_LIMIT = 4 * 1024 * 1024
const CONVERSION_LIMIT_MS = 3000
/**
 * In bytes. For such a short message, the thread that enforces the time limit would cost more than it could
 * ever save.
 */
const SHORT_MESSAGE = 50_000
const MAX_CALENDAR_BYTES = 262_144

export const parseMessage = async (
  row: FetchedRow,
  presetLabels: readonly string[],
  maxHtmlLength = HTML_PARSE_LIMIT,
): Promise<ParsedMessage> => {
  const fields = readHeaderFields(bytesOf(row), () => codecHints(charsetsOf(row), presetLabels))
  if (!row.source) return { fields }
  const mail = await runParser(prepareMessageSource(row.source, presetLabels), maxHtmlLength)
  const hints = codecHints([], presetLabels)
  const { html, attachments } = mail
  const body = {
    text: (await textOf(mail, maxHtmlLength)) || (html ? null : textOfOtherType(attachments, hints)),
    html: html || null,
    attachments,
    calendarData: calendarDataOf(attachments, hints),
  }
  return { fields, body }
}

export const parseEnvelope = (row: FetchedRow): ParsedMessage => ({
  fields: readEnvelopeFields(row.envelope ?? {}, bytesOf(row)),
})

const bytesOf = (row: FetchedRow): Buffer => row.source ?? row.headers ?? Buffer.alloc(0)

/** Without the source, only the structure contains the charsets of the parts. */
const charsetsOf = (row: FetchedRow): string[] =>
  row.source || !row.bodyStructure
    ? declaredCharsets(collectParts(bytesOf(row)))
    : charsetsBelow(row.bodyStructure)

const charsetsBelow = ({ type, parameters, childNodes = [] }: MessageStructureObject): string[] => {
  if (type.startsWith('multipart/')) return childNodes.flatMap(charsetsBelow)
  return isTextMedia(type) && parameters?.charset ? [parameters.charset] : []
}

/**
 * What the library itself imports. npm installs these beside the library; any that are missing there are
 * loaded together with it.
 */
const PARTS_OF_PARSER = ['linkify-it', 'he', 'htmlparser2', 'html-to-text', '@zone-eu/mailsplit']

/** Loaded with the first body, since listings of headers do not need it. */
let parser: Promise<typeof import('mailparser')> | undefined
const loadParser = () => (parser ??= importParser())

const importParser = async () => {
  await importInSteps(PARTS_OF_PARSER.map(name => () => import(name).catch(() => undefined)))
  const library = await import('mailparser')
  limitTextConversion(library.MailParser.prototype as unknown as TextConverter)
  return library
}

type ParsedPart = {
  readonly contentType?: string
  textContent?: string
  readonly children?: readonly ParsedPart[]
}

type TextConverter = {
  getTextContent(): Readonly<{ html?: string }>
  readonly tree: ParsedPart
  readonly options: { readonly isShort?: boolean; skipHtmlToText?: boolean }
}

/**
 * The converter adds no break at these tags. Two table cells would become one word, which no search finds.
 */
const UNMARKED_BREAK = /<(?=(?:t[dhr]|d[dt]|caption|center|button)\b)/gi

const simplifyHtml = (part: ParsedPart): void => {
  if (part.contentType === 'text/html')
    part.textContent = part.textContent
      ?.replace(UNMARKED_BREAK, ' <')
      // The converter would write headings in capitals, and a rule as 80 dashes, which fill the preview.
      .replace(/<(\/?)h[1-6]\b/gi, '<$1p')
      .replace(/<hr\b/gi, '<br')
      // The converter removes one "mailto:". Without a second one, a link would look like a word of the
      // message, such as "[root@server]".
      .replace(/\bhref\s*=\s*["']?mailto:/gi, '$&mailto:')
  part.children?.forEach(simplifyHtml)
}

/**
 * The parser converts HTML to text in one go, which takes minutes when one word is split into many thousand
 * pieces. Such a message keeps only its HTML.
 */
const limitTextConversion = (parser: TextConverter): void => {
  const { getTextContent } = parser
  parser.getTextContent = function () {
    this.options.skipHtmlToText = true
    const unconverted = getTextContent.call(this)
    const { html } = unconverted
    if (!html) return unconverted
    this.options.skipHtmlToText = false
    const convert = () => {
      simplifyHtml(this.tree)
      return { ...getTextContent.call(this), html }
    }
    if (this.options.isShort) return convert()
    try {
      return runWithin(CONVERSION_LIMIT_MS, convert)
    } catch (textConversionError) {
      return { ...unconverted, textConversionError }
    }
  }
}

const runParser = async (source: Buffer, maxHtmlLength: number): Promise<ParsedMail> => {
  const { simpleParser } = await loadParser()
  const options = {
    isShort: source.length <= SHORT_MESSAGE,
    keepCidLinks: true,
    // Without this, plain text beside HTML would be turned into HTML and hide the other part. The reader
    // finds the links itself.
    skipTextLinks: true,
    checksumAlgo: false as const,
    maxHtmlLengthToParse: maxHtmlLength,
  }
  return simpleParser(source, options)
}

/**
 * The parser derives no text from an HTML part that stands alone in a multipart. So it gets that HTML again
 * as a message of its own, which also applies its limits on length and nesting.
 */
const textOf = async (mail: ParsedMail, maxHtmlLength: number): Promise<string | undefined> => {
  if (mail.text?.trim() || !mail.html || mail.textConversionError) return mail.text
  return textOfHtml(mail.html, maxHtmlLength)
}

export const textOfHtml = async (
  html: string,
  maxHtmlLength = HTML_PARSE_LIMIT,
): Promise<string | undefined> => {
  const message = Buffer.from(`Content-Type: text/html; charset=utf-8\r\n\r\n${html}`)
  return (await runParser(message, maxHtmlLength)).text
}

/**
 * The parser treats text that is neither plain nor HTML as an attachment, and the message would look empty.
 */
const textOfOtherType = (attachments: readonly Attachment[], hints: CodecHints): string | null => {
  const text = attachments.find(
    ({ contentType, contentDisposition, filename }) =>
      /^text(?!\/calendar)/i.test(contentType) && contentDisposition !== 'attachment' && !filename,
  )
  return text ? readText(text, hints) : null
}

const calendarDataOf = (attachments: readonly Attachment[], hints: CodecHints): string | undefined => {
  const calendar = attachments.find(
    ({ contentType, filename }) =>
      contentType.toLowerCase() === 'text/calendar' || filename?.toLowerCase().endsWith('.ics'),
  )
  if (!calendar || calendar.content.length > MAX_CALENDAR_BYTES) return undefined
  const text = readText({ ...calendar, content: joinSplitLetters(calendar.content) }, hints)
  return withMethod(text, filledText(typeParametersOf(calendar).method))
}

/**
 * Some programs only say in the header of the part that it is an invitation. Without the method in the file,
 * nobody could answer it.
 */
const withMethod = (ics: string, method = ''): string =>
  /^[a-z]+$/i.test(method) && !/^METHOD[;:]/im.test(ics)
    ? ics.replace(/^BEGIN:VCALENDAR\r?\n/i, `$&METHOD:${method.toUpperCase()}\r\n`)
    : ics

/**
 * Some programs fold a line between the bytes of one letter. The whole text would then only fit a wrong
 * charset.
 */
const joinSplitLetters = (content: Buffer): Buffer =>
  Buffer.from(content.toString('latin1').replace(/(?<=[\x80-\xff])\r?\n[ \t](?=[\x80-\xff])/g, ''), 'latin1')

const readText = (file: Attachment, hints: CodecHints): string =>
  decodeBytes(file.content, filledText(typeParametersOf(file).charset), hints)

const typeParametersOf = ({ headers }: Attachment) => recordOf(recordOf(headers.get('content-type')).params)
