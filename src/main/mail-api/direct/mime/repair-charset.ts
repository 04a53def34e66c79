// Makes a raw message declare how its bytes are encoded, so that a standard parser reads it correctly: 8-bit
// header lines become encoded words, and text parts without a usable charset get one. Messages of a digest
// are marked as its text, text after a base64 part is encoded as well, and a multipart whose parts cannot be
// separated becomes text.

import { type CodecHints, chooseCodec, codecHints, decodeBytes } from './choose-codec.ts'
import { isSingleByte, resolveCodec } from './codecs.ts'
import {
  collectParts,
  declaredCharsets,
  type HeaderField,
  isMultipart,
  isTextMedia,
  type LeafPart,
  latin1Of,
  type Span,
  splitLines,
} from './part-walk.ts'

type Edit = Readonly<{ span: Span; text: string }>

/** 60 characters of base64, which keeps an encoded word within its 75. */
const ENCODED_WORD_CHUNK = 45

/** Each line may need a run of the detector, and a crafted message can contain millions. */
const MAX_REPAIRED_HEADER_LINES = 500

export const UNDECLARED_BYTES = /[\x1b\x80-\xff]/

/** Returns the same buffer when nothing needs repair. */
export const prepareMessageSource = (raw: Buffer, presetLabels: readonly string[]): Buffer => {
  const parts = collectParts(raw)
  const hints = codecHints(declaredCharsets(parts), presetLabels)
  const headerEdits = Iterator.from(parts)
    .flatMap(fieldsBesideCharset)
    .flatMap(field => splitLines(raw, field.span))
    .filter(line => UNDECLARED_BYTES.test(latin1Of(raw, line)))
    .take(MAX_REPAIRED_HEADER_LINES)
    .map(line => ({ span: line, text: rewriteHeaderLine(latin1Of(raw, line), hints) }))
  const charsetEdits = parts.flatMap(part => declareCharset(raw, part, hints) ?? [])
  const digestEdits = parts.flatMap(part => showInDigest(part) ?? [])
  const footerEdits = parts.flatMap(part => encodeFooter(raw, part) ?? [])
  const edits = [...digestEdits, ...headerEdits, ...charsetEdits, ...footerEdits].filter(
    ({ span, text }) => text !== latin1Of(raw, span),
  )
  return edits.length > 0 ? applyEdits(raw, edits) : raw
}

/**
 * Some mailing lists and virus scanners append a plain footer to a text in base64. It would be decoded as
 * garbage.
 */
const encodeFooter = (raw: Buffer, { mediaType, transferEncoding, body }: LeafPart): Edit | null => {
  if (!isTextMedia(mediaType) || transferEncoding !== 'base64') return null
  const text = latin1Of(raw, body)
  const start = text.search(/(?<=[\w+/=]\r?\n)\r?\n/)
  const footer = text.slice(start)
  if (start === -1 || !/[^\w+/=\s]/.test(footer)) return null
  const encoded = Buffer.from(`\r\n${footer}`, 'latin1').toString('base64')
  return { span: { start: body.start + start, end: body.end }, text: `${encoded}\r\n` }
}

/** The parser treats each message inside another one as a file, and a digest consists of nothing else. */
const showInDigest = ({ mediaType, parentType, contentType, otherFields }: LeafPart): Edit | null => {
  const isOfDigest = mediaType === 'message/rfc822' && (!parentType || parentType === 'multipart/digest')
  if (!isOfDigest || !contentType || hasDisposition(otherFields)) return null
  const { start } = contentType.span
  return { span: { start, end: start }, text: 'Content-Disposition: inline\r\n' }
}

const hasDisposition = (fields: readonly HeaderField[]): boolean =>
  fields.some(({ name }) => name === 'content-disposition')

/** Includes the type of a file, since it may contain its name. */
const fieldsBesideCharset = ({ mediaType, contentType, otherFields }: LeafPart): readonly HeaderField[] =>
  contentType && !isTextMedia(mediaType) && !isMultipart(mediaType)
    ? [contentType, ...otherFields]
    : otherFields

const applyEdits = (raw: Buffer, edits: readonly Edit[]): Buffer => {
  const pieces: Buffer[] = []
  let copiedTo = 0
  for (const { span, text } of edits.toSorted((a, b) => a.span.start - b.span.start)) {
    pieces.push(raw.subarray(copiedTo, span.start), Buffer.from(text, 'latin1'))
    copiedTo = span.end
  }
  return Buffer.concat([...pieces, raw.subarray(copiedTo)])
}

const lineEndingOf = (text: string): string => /\r?\n$/.exec(text.slice(-2))?.[0] ?? ''

const rewriteHeaderLine = (line: string, hints: CodecHints): string => {
  const ending = lineEndingOf(line)
  const valueStart = /^[ \t]/.test(line) ? 0 : line.indexOf(':') + 1
  const value = Buffer.from(line.slice(valueStart, line.length - ending.length), 'latin1')
  return line.slice(0, valueStart) + encodeNonAscii(decodeBytes(value, undefined, hints)) + ending
}

/**
 * Blanks between two non-ASCII runs go into the first one, since decoders drop white space between encoded
 * words.
 */
const encodeNonAscii = (text: string): string =>
  text.replace(/\P{ASCII}+(?:[ \t]+(?=\P{ASCII}))?/gu, encodeWord)

const encodeWord = (text: string): string => {
  const encoder = new TextEncoder()
  const chunk = Buffer.alloc(ENCODED_WORD_CHUNK)
  let words = ''
  for (let at = 0; at < text.length; ) {
    // Fills the chunk with whole characters only.
    const { read, written } = encoder.encodeInto(text.slice(at, at + ENCODED_WORD_CHUNK + 1), chunk)
    words += `=?UTF-8?B?${chunk.toString('base64', 0, written)}?=`
    at += read
  }
  return words
}

const declareCharset = (raw: Buffer, part: LeafPart, hints: CodecHints): Edit | null => {
  if (isMultipart(part.mediaType)) return declareText(raw, part, hints)
  if (!isTextMedia(part.mediaType)) return null
  const declared = resolveCodec(part.declaredCharset)
  if (declared) return declareSuperset(raw, part, declared)
  // The parser derives the type of a file without one from its name.
  if (!part.contentType && hasDisposition(part.otherFields)) return null
  const codec = chooseCodec(decodeTransferEncoding(raw, part), part.mediaType, hints)
  if (!part.contentType) return codec ? declareType(part, codec) : null
  const { span } = part.contentType
  const field = latin1Of(raw, span).replace(LACKS_SEMICOLON, '$&;')
  return { span, text: codec ? withCharset(field, codec) : field }
}

/** The parser would find nothing in such a multipart. */
const declareText = (raw: Buffer, part: LeafPart, hints: CodecHints): Edit | null => {
  if (!part.contentType) return null
  const codec =
    resolveCodec(part.declaredCharset) ??
    chooseCodec(decodeTransferEncoding(raw, part), 'text/plain', hints) ??
    'utf-8'
  return { span: part.contentType.span, text: `Content-Type: text/plain; charset=${codec}\r\n` }
}

/** The parser takes "gb2312" literally, and does not know names such as "csISO2022JP". */
const declareSuperset = (
  raw: Buffer,
  { contentType, declaredCharset }: LeafPart,
  codec: string,
): Edit | null =>
  !contentType || codec === 'utf-8' || codec === declaredCharset?.toLowerCase() || isSingleByte(codec)
    ? null
    : { span: contentType.span, text: withCharset(latin1Of(raw, contentType.span), codec) }

/** Scripts, scanners and old mail programs declare no type at all. */
const declareType = ({ headerEnd }: LeafPart, codec: string): Edit => ({
  span: { start: headerEnd, end: headerEnd },
  text: `Content-Type: text/plain; charset=${codec}\r\n`,
})

/**
 * The forms of many web sites write the header without a semicolon, and the parser would read the parameter
 * as part of the type.
 */
const LACKS_SEMICOLON = /^content-type:[ \t]*[\w.+-]+\/[\w.+-]+(?=\s+charset=)/i

const withCharset = (field: string, codec: string): string => {
  const upToMediaType = /^content-type:[ \t]*[^;\s]+/i.exec(field)?.[0]
  const at = upToMediaType?.length ?? field.length - lineEndingOf(field).length
  return `${field.slice(0, at)}; charset=${codec}${field.slice(at)}`
}

const decodeTransferEncoding = (raw: Buffer, { body, transferEncoding }: LeafPart): Buffer => {
  if (transferEncoding === 'base64') return Buffer.from(latin1Of(raw, body), 'base64')
  if (transferEncoding === 'quoted-printable') return decodeQuotedPrintable(latin1Of(raw, body))
  return raw.subarray(body.start, body.end)
}

const decodeQuotedPrintable = (text: string): Buffer =>
  Buffer.from(
    text.replace(/=(?:\r?\n|([0-9a-f]{2}))/gi, (_, hex?: string) =>
      hex ? String.fromCharCode(Number.parseInt(hex, 16)) : '',
    ),
    'latin1',
  )
