// Decodes text files. They don't name their character set, and old programs, and spreadsheets to this day, use the one
// of their system's language.

const CODE_PAGES: Readonly<Record<string, string>> = {
  ar: 'windows-1256',
  he: 'windows-1255',
  ja: 'shift_jis',
  ko: 'euc-kr',
  pl: 'windows-1250',
  ru: 'windows-1251',
  th: 'windows-874',
  zh: 'gb18030',
  'zh-HK': 'big5',
  'zh-TW': 'big5',
}

/**
 * Decodes a file as Unicode, else in a character set of the reader's `languages`: most files come from people who share
 * them.
 */
export const decodeTextFile = (bytes: Uint8Array, languages: readonly string[]): string => {
  const [first, second] = bytes
  if (first === 0xff && second === 0xfe) return new TextDecoder('utf-16le').decode(bytes)
  if (first === 0xfe && second === 0xff) return new TextDecoder('utf-16be').decode(bytes)
  const asUtf8 = new TextDecoder().decode(bytes)
  if (isMostlyReadable(asUtf8)) return asUtf8
  const codePages = languages.flatMap(tag => CODE_PAGES[tag] ?? CODE_PAGES[tag.split('-', 1).join('')] ?? [])
  for (const codePage of [...codePages, 'windows-1252']) {
    const text = decodeWhole(bytes, codePage)
    if (text !== null) return text
  }
  return asUtf8
}

/** Tolerates a few broken characters: a text that was cut in the middle of one is still UTF-8. */
const isMostlyReadable = (text: string): boolean => {
  const broken = text.match(/\ufffd/g)?.length ?? 0
  return broken === 0 || broken < (text.match(/[^\0-\x7f\ufffd]/g)?.length ?? 0)
}

const decodeWhole = (bytes: Uint8Array, codePage: string): string | null => {
  try {
    return new TextDecoder(codePage, { fatal: true }).decode(bytes)
  } catch {
    return null
  }
}
