/**
 * Maps the entity names that `decodeCharacters` knows to their characters; the keys must be in
 * small letters, because names are looked up that way.
 */
const NAMED_CHARACTERS: ReadonlyMap<string, string> = new Map(
  Object.entries({
    nbsp: '\u00A0',
    amp: '&',
    lt: '<',
    gt: '>',
    quot: '"',
    apos: "'",
    lsquo: '‘',
    rsquo: '’',
    ldquo: '“',
    rdquo: '”',
    ndash: '–',
    mdash: '—',
    hellip: '…',
    bull: '•',
    middot: '·',
    copy: '©',
    reg: '®',
    trade: '™',
    euro: '€',
  }),
)

/** Decodes HTML entities such as "&amp;" and "&#8364;". An unknown name stays as it is. */
export const decodeCharacters = (text: string): string =>
  text.replace(/&(?:#(\d+)|#x([\da-f]+)|([a-z]+));/gi, (written, decimal, hexadecimal, name) => {
    if (name) return NAMED_CHARACTERS.get(name.toLowerCase()) ?? written
    const code = decimal ? Number(decimal) : Number.parseInt(hexadecimal, 16)
    // `String.fromCodePoint` throws above 0x10FFFF, so such a number stays as written, and so does
    // 0.
    return code > 0 && code <= 0x10_ff_ff ? String.fromCodePoint(code) : written
  })
