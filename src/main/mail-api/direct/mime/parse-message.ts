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
  /** Only when the whole source was parsed. */
  body?: ParsedBody
}>

/** In characters. */
const HTML_PARSE_LIMIT = 4 * 1024 * 1024
const CONVERSION_LIMIT_MS = 3000
/** In bytes. Holding such a message to the limit, on a thread of its own, would cost more than it could ever save. */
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
    text: (await textOf(mail, maxHtmlLength)) || (html ? null : textOfOtherKind(attachments, hints)),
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

/** Without the source, only the structure tells the charsets of the parts. */
const charsetsOf = (row: FetchedRow): string[] =>
  row.source || !row.bodyStructure
    ? declaredCharsets(collectParts(bytesOf(row)))
    : charsetsBelow(row.bodyStructure)

const charsetsBelow = ({ type, parameters, childNodes = [] }: MessageStructureObject): string[] => {
  if (type.startsWith('multipart/')) return childNodes.flatMap(charsetsBelow)
  return isTextMedia(type) && parameters?.charset ? [parameters.charset] : []
}

/** What the library itself imports. npm lays it beside the library; what is not there comes with it. */
const PARTS_OF_PARSER = ['linkify-it', 'he', 'htmlparser2', 'html-to-text', '@zone-eu/mailsplit']

/** Loaded with the first body: a listing of headers does without. */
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

/** To the converter these are no breaks. Two cells of a table would become one word, which no search finds. */
const UNMARKED_BREAK = /<(?=(?:t[dhr]|d[dt]|caption|center|button)\b)/gi

const simplifyHtml = (part: ParsedPart): void => {
  if (part.contentType === 'text/html')
    part.textContent = part.textContent
      ?.replace(UNMARKED_BREAK, ' <')
      // It would write headings in capitals, and a rule as 80 dashes, which fill the preview.
      .replace(/<(\/?)h[1-6]\b/gi, '<$1p')
      .replace(/<hr\b/gi, '<br')
      // It drops one "mailto:". Without another one, a link would look like a word of the message, such as "[root@server]".
      .replace(/\bhref\s*=\s*["']?mailto:/gi, '$&mailto:')
  part.children?.forEach(simplifyHtml)
}

/**
 * The parser makes text of HTML in one go. That takes it minutes where one word stands in many thousand pieces. The message
 * then has its HTML alone.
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
    // Plain text becomes HTML where it stands beside HTML, which would hide it. The reader finds the links itself.
    skipTextLinks: true,
    checksumAlgo: false as const,
    maxHtmlLengthToParse: maxHtmlLength,
  }
  return simpleParser(source, options)
}

/**
 * The parser derives no text from an HTML part that stands alone inside a multipart. It is given that HTML again as a
 * message of its own, so that its limits on length and nesting hold here too.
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

/** Text that is neither plain nor HTML is an attachment to the parser, and the message would look empty. */
const textOfOtherKind = (attachments: readonly Attachment[], hints: CodecHints): string | null => {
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

/** Some programs say only in the header of the part that it invites, and nobody could answer the file without it. */
const withMethod = (ics: string, method = ''): string =>
  /^[a-z]+$/i.test(method) && !/^METHOD[;:]/im.test(ics)
    ? ics.replace(/^BEGIN:VCALENDAR\r?\n/i, `$&METHOD:${method.toUpperCase()}\r\n`)
    : ics

/** Some programs fold a line between the bytes of one letter. The whole text would then fit no character set but a wrong one. */
const joinSplitLetters = (content: Buffer): Buffer =>
  Buffer.from(content.toString('latin1').replace(/(?<=[\x80-\xff])\r?\n[ \t](?=[\x80-\xff])/g, ''), 'latin1')

const readText = (file: Attachment, hints: CodecHints): string =>
  decodeBytes(file.content, filledText(typeParametersOf(file).charset), hints)

const typeParametersOf = ({ headers }: Attachment) => recordOf(recordOf(headers.get('content-type')).params)
