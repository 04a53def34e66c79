// Chooses the character set of bytes that declare none: from hints of the message and the account, a
// detector, and a last resort.

import { isAscii, isUtf8 } from 'node:buffer'
import { analyse } from 'chardet'
import { ESCAPE, isSingleByte, resolveCodec, SEVEN_BIT, tryDecode } from './codecs.ts'

export type CodecHints = Readonly<{
  /** Multi-byte codecs that the message's own text parts declare. */
  message: readonly string[]
  /** Codecs that are usual at the account's provider. */
  preset: readonly string[]
}>

const ISO2022_CODECS = ['iso-2022-jp']

/** Contains no double-byte codec, which would read the two special letters in "Grüße" as one character. */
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

/** Never throws: at worst the text contains replacement characters. */
export const decodeBytes = (bytes: Buffer, declaredLabel: string | undefined, hints: CodecHints): string => {
  const declared = resolveCodec(declaredLabel)
  if (isAscii(bytes)) return decodeSevenBit(bytes, declared, hints)
  const utf8 = isUtf8(bytes) ? bytes.toString() : null
  if (utf8 !== null && utf8Outranks(declared)) return utf8
  const asDeclared = declared && declared !== 'utf-8' ? tryDecode(bytes, declared) : null
  return asDeclared ?? utf8 ?? findFit(bytes, fallbackCodecs(bytes, hints))?.text ?? bytes.toString()
}

/** Returns the codec of a body that declares none, or null when the parser reads it correctly as it is. */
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

/**
 * UTF-8 is tried before any guess. UTF-16 and UTF-32 would fit most bytes, and headers and meta tags are
 * never written in them.
 */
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

/**
 * Text in a single-byte codec is hardly ever valid UTF-8 by chance, but a few double-byte characters can be.
 */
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

/** A generator, so that the detector only runs when no hint of the message fits. */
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

/**
 * Programs that count bytes may cut the last letter in two. Another codec would then change all the other
 * letters as well.
 */
const isDamagedUtf8 = (sample: Buffer): boolean => {
  const letters = sample.toString().match(/\P{ASCII}/gu) ?? []
  return letters.length > 3 * letters.filter(letter => letter === '\ufffd').length
}

/**
 * The detector may prefer a codec that has no letters at these bytes, such as Hebrew for Russian in KOI8-R.
 */
const detectCodec = (sample: Buffer): Readonly<{ codec: string; confidence: number }> | null => {
  for (const { name, confidence } of analyse(sample)) {
    const codec = resolveCodec(name)
    if (!codec || !isAsciiCompatible(codec)) continue
    if (!isSingleByte(codec) || !tryDecode(sample, codec)?.includes('\ufffd')) return { codec, confidence }
  }
  return null
}

/**
 * The detector takes a Korean name in an English sentence for Latin text, with high confidence. While all
 * 8-bit bytes come in pairs, the account's hints are tried first.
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
