// The motifs for agents without a picture of their own, and the words that select them. A picture has eight rows of eight
// letters, and each letter stands for a colour of the palette.

export type PixelRows = readonly string[]

/** Includes letters that occur only in pictures from the server. */
export const PALETTE: Readonly<Record<string, string>> = {
  k: '#2b2731',
  w: '#f5f3f7',
  a: '#9a96a3',
  r: '#e0524d',
  o: '#ee8a3c',
  n: '#8a5a3b',
  y: '#f2c230',
  g: '#3fae6a',
  c: '#35b8c4',
  b: '#3f78d8',
  p: '#8b5cf6',
  m: '#d35ba5',
}

/** The digits "1", "2" and "3" in the rows stand for the given colours, or else for the default ones. */
const motif =
  (defaults: readonly string[], ...rows: PixelRows) =>
  (colours: readonly string[]): PixelRows =>
    rows.map(row => row.replace(/\d/g, place => colourAt(colours, place) || colourAt(defaults, place)))

const colourAt = (colours: readonly string[], place: string): string => colours[Number(place) - 1] ?? ''

const FRAME = 'kkkkkkkk'

export const MOTIFS = {
  letterF: motif(['y'], FRAME, 'kk1111kk', 'kk1kkkkk', 'kk111kkk', 'kk1kkkkk', 'kk1kkkkk', 'kk1kkkkk', FRAME),
  brick: motif(
    ['r', 'w'],
    FRAME,
    'k111211k',
    'k222222k',
    'k121111k',
    'k222222k',
    'k111121k',
    'k222222k',
    FRAME,
  ),
  smile: motif(['y'], FRAME, 'k111111k', 'k1k11k1k', 'k111111k', 'k1k11k1k', 'k11kk11k', 'k111111k', FRAME),
  pmSmile: motif(
    ['y', 'b'],
    FRAME,
    'k222222k',
    'k1k11k1k',
    'k111111k',
    'k1kkkk1k',
    'k111111k',
    'k222222k',
    FRAME,
  ),
  qaBug: motif(
    ['c', 'b', 'w'],
    FRAME,
    'k212121k',
    'k122221k',
    'k213312k',
    'k123321k',
    'k212212k',
    'k121212k',
    FRAME,
  ),
  scatter: motif(
    ['r', 'w'],
    FRAME,
    'k11kk11k',
    'k121221k',
    'k212212k',
    'k122221k',
    'k211112k',
    'k112211k',
    FRAME,
  ),
  prompt: motif(
    ['c', 'w'],
    FRAME,
    'k1kkkkkk',
    'kk1kkkkk',
    'kkk1kkkk',
    'kk1kkkkk',
    'k1kk222k',
    'kkkkkkkk',
    FRAME,
  ),
  bars: motif(
    ['c', 'b', 'w'],
    FRAME,
    'kkkkk11k',
    'kkkkk11k',
    'kkk2211k',
    'kkk2211k',
    'k332211k',
    'k332211k',
    FRAME,
  ),
  envelope: motif(
    ['w', 'c'],
    FRAME,
    'k111111k',
    'k211112k',
    'k221122k',
    'k222222k',
    'k222222k',
    'k222222k',
    FRAME,
  ),
  book: motif(
    ['r', 'w'],
    FRAME,
    'k111111k',
    'k1kkkk1k',
    'k111111k',
    'k111111k',
    'k122222k',
    'k111111k',
    FRAME,
  ),
} as const

export type MotifName = keyof typeof MOTIFS

/** The order must never change: an agent without other information gets one of these motifs by its id. */
export const MOTIF_NAMES: readonly MotifName[] = [
  'letterF',
  'brick',
  'smile',
  'pmSmile',
  'qaBug',
  'scatter',
  'prompt',
  'bars',
  'envelope',
  'book',
]
export const HASH_PALETTE: readonly string[] = ['c', 'b', 'w', 'r', 'y']

/** The other motifs would be unrecognisable in different colours. */
export const RECOLOURED_MOTIFS: ReadonlySet<MotifName> = new Set(['letterF', 'brick', 'smile', 'pmSmile'])

type MotifRule = Readonly<{ words: RegExp; motif: MotifName; colours: readonly string[] }>

/** The first match counts. */
export const MOTIF_RULES: readonly MotifRule[] = [
  { words: /\b(?:qa|quality|test(?:s|er|ing)?|bugs?)\b/, motif: 'qaBug', colours: ['c', 'b', 'w'] },
  { words: /\b(?:pm|product|project|planner|planning)\b/, motif: 'pmSmile', colours: ['y', 'b'] },
  { words: /\b(?:data|analy(?:st|sis|tics)|finance|reports?)\b/, motif: 'bars', colours: ['c', 'b', 'w'] },
  { words: /\b(?:engineer(?:ing)?|developer|code|coding)\b/, motif: 'prompt', colours: ['c', 'w'] },
  { words: /\b(?:e?mails?|inbox|sales|support)\b/, motif: 'envelope', colours: ['w', 'c'] },
  { words: /\b(?:research(?:er)?|writ(?:er|ing)|editor|legal)\b/, motif: 'book', colours: ['r', 'w'] },
  { words: /\b(?:design(?:er)?|art|creative|marketing)\b/, motif: 'scatter', colours: ['r', 'w'] },
  { words: /\b(?:build(?:er|s)?|infrastructure|operations|ops)\b/, motif: 'brick', colours: ['r', 'w'] },
  { words: /\b(?:assistant|helper|people|hr)\b/, motif: 'smile', colours: ['y'] },
]

export const COLOUR_RULES: readonly Readonly<{ words: RegExp; colour: string }>[] = [
  { words: /\b(?:red|urgent|security)\b/, colour: 'r' },
  { words: /\b(?:blue|cloud)\b/, colour: 'b' },
  { words: /\b(?:teal|cyan|green)\b/, colour: 'c' },
  { words: /\b(?:yellow|gold)\b/, colour: 'y' },
  { words: /\b(?:white|paper)\b/, colour: 'w' },
]

/** The service's own agents, which look the same for every user. */
export const CANONICAL_PRESETS: ReadonlyMap<string, PixelRows> = new Map([
  [
    'vedovud',
    [FRAME, 'k1kkkk1k', 'k1kkkk1k', 'kk1kk1kk', 'kk1kk1kk', 'kkk11kkk', 'kkk11kkk', FRAME].map(row =>
      row.replaceAll('1', 'w'),
    ),
  ],
])
