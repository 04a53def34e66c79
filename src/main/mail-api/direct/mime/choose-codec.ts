// Which character set bytes are in when nothing says so: what the message and the account hint at, what a detector
// makes of them, and a last resort.

import { isAscii, isUtf8 } from 'node:buffer'
import { analyse } from 'chardet'
import { ESCAPE, isSingleByte, resolveCodec, SEVEN_BIT, tryDecode } from './codecs.ts'

export type CodecHints = Readonly<{
  /** The multi-byte codecs that the message's own text parts declare. */
  message: readonly string[]
  /** Those that are usual at the account's provider. */
  preset: readonly string[]
}>

const ISO2022_CODECS = ['iso-2022-jp']

/** No double-byte codec: one would take the two letters in the middle of "Grüße" for a character of its own. */
const LAST_RESORT_CODECS = ['windows-1252']

const STRONG_DETECTION = 50
const WEAK_DETECTION = 20
const DETECT_SAMPLE_BYTES = 4096
const HTML_SCAN_BYTES = 4096

const META_CHARSET = /<meta\b[^<>]*?charset\s*=\s*(?:["']\s*)?([\w.:-]+)/gi
const XML_ENCODING = /<\?xml\b[^<>]*?encoding\s*=\s*["']([\w.:-]+)["']/gi

/** `declaredLabels` are the charsets of the message's text parts. */
export const codecHints = (
  declaredLabels: readonly string[],
  presetLabels: readonly string[],
): CodecHints => ({
  message: messageCodecHints(declaredLabels),
  preset: resolveAll(presetLabels),
})

/** Never fails: at worst the text holds replacement characters. */
export const decodeBytes = (bytes: Buffer, declaredLabel: string | undefined, hints: CodecHints): string => {
  const declared = resolveCodec(declaredLabel)
  if (isAscii(bytes)) return decodeSevenBit(bytes, declared, hints)
  const utf8 = isUtf8(bytes) ? bytes.toString() : null
  if (utf8 !== null && utf8Outranks(declared)) return utf8
  const asDeclared = declared && declared !== 'utf-8' ? tryDecode(bytes, declared) : null
  return asDeclared ?? utf8 ?? findFit(bytes, fallbackCodecs(bytes, hints))?.text ?? bytes.toString()
}

/** The codec of a body that declares none. Null when the parser reads it rightly as it is. */
export const chooseCodec = (body: Buffer, mediaType: string, hints: CodecHints): string | null => {
  if (body.length === 0) return null
  if (isAscii(body)) {
    const candidates = [...sevenBitHints(hints), ...(body.includes(ESCAPE) ? ISO2022_CODECS : [])]
    return findFit(body, candidates)?.codec ?? null
  }
  if (isUtf8(body)) return null
  const declared = mediaType === 'text/html' ? htmlDeclaredCodecs(body) : []
  return (findFit(body, declared) ?? findFit(body, fallbackCodecs(body, hints)))?.codec ?? 'utf-8'
}

const resolveAll = (labels: readonly (string | undefined)[]): string[] =>
  labels.flatMap(label => resolveCodec(label) ?? [])

const messageCodecHints = (labels: readonly string[]): string[] =>
  [...new Set(resolveAll(labels))].filter(codec => isAsciiCompatible(codec) && !isSingleByte(codec))

/** UTF-8 is tried before any guess. UTF-16 and UTF-32 would fit most bytes, and no header or meta tag is written so. */
const isAsciiCompatible = (codec: string): boolean => !/^(utf|ucs|unicode)/.test(codec)

const sevenBitHints = ({ message, preset }: CodecHints): string[] =>
  [...message, ...preset].filter(codec => SEVEN_BIT.test(codec))

const decodeSevenBit = (bytes: Buffer, declared: string | null, hints: CodecHints): string => {
  const candidates = [
    ...(declared && SEVEN_BIT.test(declared) ? [declared] : []),
    ...(bytes.includes(ESCAPE) ? [...sevenBitHints(hints), ...ISO2022_CODECS] : []),
  ]
  return findFit(bytes, candidates)?.text ?? bytes.toString('latin1')
}

/** Text in a single-byte codec is hardly ever valid UTF-8 by chance; a few double-byte characters can be. */
const utf8Outranks = (declared: string | null): boolean => !declared || isSingleByte(declared)

const findFit = (
  bytes: Buffer,
  candidates: Iterable<string>,
): Readonly<{ codec: string; text: string }> | null => {
  const tried = new Set(['utf-8'])
  for (const codec of candidates) {
    if (tried.has(codec)) continue
    tried.add(codec)
    const text = tryDecode(bytes, codec)
    if (text !== null) return { codec, text }
  }
  return null
}

/** A generator, so that the detector runs only when no hint of the message has fitted. */
const fallbackCodecs = function* (bytes: Buffer, hints: CodecHints): Generator<string> {
  yield* hints.message
  const start = bytes.findIndex(byte => byte > 0x7f)
  const sample = bytes.subarray(start, start + DETECT_SAMPLE_BYTES)
  if (isDamagedUtf8(sample)) return
  const detected = detectCodec(sample)
  if (detected && detected.confidence >= STRONG_DETECTION && detectionStands(sample, detected.codec))
    yield detected.codec
  yield* hints.preset
  if (detected && detected.confidence >= WEAK_DETECTION) yield detected.codec
  yield* LAST_RESORT_CODECS
}

/** Programs that count bytes cut the last letter in two, and all the others would change with it. */
const isDamagedUtf8 = (sample: Buffer): boolean => {
  const letters = sample.toString().match(/\P{ASCII}/gu) ?? []
  return letters.length > 3 * letters.filter(letter => letter === '\ufffd').length
}

/** The detector can prefer a codec that has no letters at these bytes: Hebrew for Russian in KOI8-R. */
const detectCodec = (sample: Buffer): Readonly<{ codec: string; confidence: number }> | null => {
  for (const { name, confidence } of analyse(sample)) {
    const codec = resolveCodec(name)
    if (!codec || !isAsciiCompatible(codec)) continue
    if (!isSingleByte(codec) || !tryDecode(sample, codec)?.includes('\ufffd')) return { codec, confidence }
  }
  return null
}

/**
 * The detector takes a Korean name in an English sentence for Latin text, and is sure of it. While the 8-bit bytes
 * all come in pairs, the account's hints are asked first.
 */
const detectionStands = (sample: Buffer, codec: string): boolean => {
  if (!isSingleByte(codec)) return true
  const runs = sample.toString('latin1').match(/[\x80-\xff]+/g) ?? []
  return runs.some(run => run.length % 2 === 1)
}

const htmlDeclaredCodecs = (body: Buffer): string[] => {
  const head = body.toString('latin1', 0, HTML_SCAN_BYTES)
  const declarations = [...head.matchAll(META_CHARSET), ...head.matchAll(XML_ENCODING)]
  return resolveAll(declarations.map(([, label]) => label)).filter(isAsciiCompatible)
}
