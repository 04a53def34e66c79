/**
 * Colours for what has no style tokens: native windows before their page has painted, and the choice of an
 * accent.
 */
export const ACCENT_COLORS = [
  {
    id: 'purple',
    brand: '#5b2a6e',
    railBg: '#410c42',
    canvas: '#572658',
    page: '#ffffff',
    tint: '#ece1f5',
    mid: '#c4a8ff',
    darkRailBg: '#130218',
    darkPage: '#1f1f1f',
  },
  {
    id: 'magenta',
    brand: '#662857',
    railBg: '#460c31',
    canvas: '#5d2647',
    page: '#ffffff',
    tint: '#f2e0ed',
    mid: '#dfa1e1',
    darkRailBg: '#15030f',
    darkPage: '#1f1f1f',
  },
  {
    id: 'coral',
    brand: '#6c2f0f',
    railBg: '#431a00',
    canvas: '#5d2e10',
    page: '#ffffff',
    tint: '#f1e3dd',
    mid: '#f2a48b',
    darkRailBg: '#100805',
    darkPage: '#1f1f1f',
  },
  {
    id: 'teal',
    brand: '#004e4b',
    railBg: '#002f2f',
    canvas: '#004647',
    page: '#ffffff',
    tint: '#dbeae8',
    mid: '#70cebd',
    darkRailBg: '#000d0c',
    darkPage: '#1f1f1f',
  },
  {
    id: 'blue',
    brand: '#16417f',
    railBg: '#0c2359',
    canvas: '#213a6f',
    page: '#ffffff',
    tint: '#dae7f9',
    mid: '#80c0ff',
    darkRailBg: '#00081f',
    darkPage: '#1f1f1f',
  },
  {
    id: 'indigo',
    brand: '#41357f',
    railBg: '#2f1654',
    canvas: '#432e6b',
    page: '#ffffff',
    tint: '#e2e4fa',
    mid: '#a2b6ff',
    darkRailBg: '#0a041f',
    darkPage: '#1f1f1f',
  },
  {
    id: 'slate',
    brand: '#334557',
    railBg: '#1c2838',
    canvas: '#313e4e',
    page: '#ffffff',
    tint: '#e2e7eb',
    mid: '#a4bed2',
    darkRailBg: '#060a10',
    darkPage: '#1f1f1f',
  },
  {
    id: 'graphite',
    brand: '#553d2d',
    railBg: '#352314',
    canvas: '#4b382a',
    page: '#ffffff',
    tint: '#ebe5e1',
    mid: '#d2b2a2',
    darkRailBg: '#0d0906',
    darkPage: '#1f1f1f',
  },
] as const

/**
 * The table is declared `as const`, so this is a union of its exact entries, not a general shape
 * with string fields.
 */
export type AccentColors = (typeof ACCENT_COLORS)[number]
/**
 * Follows from the table: a new entry there extends this union by itself.
 */
export type AccentId = AccentColors['id']

/**
 * The type lets only an id from the table stand here. The fallback of `accentColorsFor` is the
 * first entry, not this constant, so the two agree only while 'purple' comes first.
 */
export const DEFAULT_ACCENT: AccentId = 'purple'

/**
 * Compares strictly, so 'Teal', null or a number gives false. A true result narrows the value to
 * AccentId.
 */
export const isAccentId = (value: unknown): value is AccentId =>
  ACCENT_COLORS.some(accent => accent.id === value)

/**
 * Takes any value, so a stored setting needs no check beforehand. It returns the table's own
 * entry, not a copy.
 */
export const accentColorsFor = (id: unknown): AccentColors =>
  ACCENT_COLORS.find(accent => accent.id === id) ?? ACCENT_COLORS[0]
