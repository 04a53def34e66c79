// Character sets: what their labels mean, and whether bytes fit one.

import { isAscii } from 'node:buffer'
import japanese from 'encoding-japanese'
import iconv from 'iconv-lite'

export const SEVEN_BIT = /^iso-2022-jp/
export const ESCAPE = 0x1b

/**
 * Mailers write these when they do not know the charset. "us-ascii" is as common on 8-bit text as on ASCII.
 */
const NO_CHARSET_LABELS: ReadonlySet<string> = new Set([
  'us-ascii',
  'ascii',
  'ansi_x3.4-1968',
  'unknown',
  'unknown-8bit',
  'x-unknown',
  'x-user-defined',
  'default',
  'default_charset',
  'none',
])

/**
 * Mail is often labelled with an old, small charset but written in its later superset, or labelled with a
 * name that only the sender's system knows.
 */
const FAMILIES = [
  { superset: 'utf-8', labels: ['utf8', 'utf_8', 'unicode-1-1-utf-8'] },
  { superset: 'gb18030', labels: ['gb2312', 'gb_2312-80', 'gbk', 'x-gbk', 'cp936', 'euc-cn'] },
  { superset: 'big5-hkscs', labels: ['big5', 'cn-big5', 'x-x-big5', 'cp950'] },
  { superset: 'cp949', labels: ['euc-kr', 'euc_kr', 'ks_c_5601-1987', 'ksc5601', 'x-windows-949', 'uhc'] },
  { superset: 'cp932', labels: ['shift_jis', 'shift-jis', 'sjis', 'x-sjis', 'windows-31j', 'ms932'] },
  { superset: 'iso-2022-jp', labels: ['csiso2022jp', 'iso2022jp', 'jis', 'cp50220', 'cp50221'] },
  { superset: 'windows-1252', labels: ['iso-8859-1', 'iso_8859-1', 'iso8859-1', 'latin1'] },
  { superset: 'windows-1250', labels: ['x-cp1250'] },
  { superset: 'windows-1251', labels: ['x-cp1251'] },
  { superset: 'iso-8859-6', labels: ['iso-8859-6-i'] },
  { superset: 'iso-8859-8', labels: ['iso-8859-8-i'] },
  { superset: 'euc-jp', labels: ['x-euc-jp'] },
  { superset: 'macintosh', labels: ['x-mac-roman'] },
  { superset: 'maccenteuro', labels: ['x-mac-ce'] },
  { superset: 'maccyrillic', labels: ['x-mac-cyrillic'] },
] as const

const SUPERSET_CODECS: ReadonlyMap<string, string> = new Map(
  FAMILIES.flatMap(({ superset, labels }) => labels.map(label => [label, superset])),
)

/** The converter supports these too, but they are no charsets of mail, and UTF-7 can hide markup. */
const REFUSED_CODECS = /utf-?7|^(base64|hex|binary)$/

/**
 * An escape sequence that switches to no Japanese charset, such as terminal colours. The converter would
 * drop text after it.
 */
const FOREIGN_ESCAPE = /\x1b(?!\$[@B]|\$\(D|\([BIJ])/

const SINGLE_BYTE = new Map<string, boolean>()

/** Returns null for a label that names no charset that can be decoded. */
export const resolveCodec = (label: string | null | undefined): string | null => {
  const name = label
    ?.trim()
    .replace(/^["']|["']$/g, '')
    .toLowerCase()
  if (!name || NO_CHARSET_LABELS.has(name)) return null
  const codec = SUPERSET_CODECS.get(name) ?? name.replaceAll('_', '-')
  return isSupported(codec) ? codec : null
}

export const isSingleByte = (codec: string): boolean => {
  if (SEVEN_BIT.test(codec) || !iconv.encodingExists(codec)) return false
  return SINGLE_BYTE.getOrInsertComputed(codec, () => {
    const highBytes = Array.from({ length: 0x80 }, (_, offset) => Buffer.of(0x80 + offset))
    return highBytes.every(byte => iconv.getDecoder(codec).write(byte) !== '')
  })
}

/**
 * Returns null when the bytes do not fit. Any bytes fit a single-byte codec, so the order in which codecs
 * are tried matters.
 */
export const tryDecode = (bytes: Buffer, codec: string): string | null => {
  if (SEVEN_BIT.test(codec)) return tryDecodeJis(bytes)
  if (!iconv.encodingExists(codec)) return null
  const text = iconv.decode(bytes, codec)
  return isSingleByte(codec) || !text.includes('\ufffd') ? text : null
}

const tryDecodeJis = (bytes: Buffer): string | null =>
  isAscii(bytes) && !FOREIGN_ESCAPE.test(bytes.toString('latin1'))
    ? japanese.convert(bytes, { from: 'JIS', to: 'UNICODE', type: 'string' })
    : null

/** The name may come from a meta tag and goes into a header, so it must be a plain token. */
const isSupported = (codec: string): boolean =>
  /^[\w.:-]+$/.test(codec) &&
  !REFUSED_CODECS.test(codec) &&
  (SEVEN_BIT.test(codec) || iconv.encodingExists(codec))
