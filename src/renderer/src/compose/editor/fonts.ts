// Lists the fonts that the composer offers. Each is a whole stack, because a machine need not have any of them.

// Two fonts that come with the application. A page reads a font's file only when it first draws text in it.
import '@fontsource-variable/inter/wght.css'
import '@fontsource-variable/inter/wght-italic.css'
import '@fontsource/carlito/400.css'
import '@fontsource/carlito/400-italic.css'
import '@fontsource/carlito/700.css'
import '@fontsource/carlito/700-italic.css'
import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { htmlToPlain } from '#renderer/core/html/html-to-plain.ts'
import { parseStyleString } from '#renderer/core/html/inline-style.ts'
import { CJK_FONT_STACKS, type CjkPreference } from '#renderer/core/i18n/cjk-fonts.ts'
import { isRTL } from '#renderer/core/i18n/i18n.ts'
import { DEFAULT_FONT_STACK } from '#renderer/core/writing-font.ts'

export type FontOption = Readonly<{
  value: string
  label: string
  /** The value for `font-family`. Names are in single quotes, so that it can stand in a `style` attribute. */
  stack: string
  isDefault?: true
  /** Other families with the same character widths. */
  metricTwins?: readonly string[]
  /** The option looks right with any of these families. Without the list it needs the first family of the stack. */
  requires?: readonly string[]
  group?: CjkPreference
}>

/**
 * How this machine draws an option: in its own font, in one of the same widths, or in a substitute. Without a `face`,
 * the system chooses the substitute.
 */
export type FontPreview =
  | Readonly<{ kind: 'native' }>
  | Readonly<{ kind: 'twin'; face: string }>
  | Readonly<{ kind: 'substitute'; face: string | null }>

type CjkFontKind = 'sans' | 'serif'

export const stackFamilies = (stack: string): string[] =>
  stack
    .split(',')
    .map(entry => entry.trim().replace(/^['"]|['"]$/g, ''))
    .filter(Boolean)

const latinOption = (name: string, stack: string): FontOption => ({ value: name, label: name, stack })

type FontOptions = readonly [FontOption, ...FontOption[]]

const LATIN_FONT_FAMILIES: FontOptions = [
  { ...latinOption('Aptos', DEFAULT_FONT_STACK), isDefault: true },
  {
    ...latinOption('Calibri', "Calibri, Carlito, -apple-system, BlinkMacSystemFont, 'Segoe UI', sans-serif"),
    metricTwins: ['Carlito'],
  },
  latinOption('Inter', "'Inter Variable', Inter, system-ui, sans-serif"),
  latinOption('Arial', 'Arial, sans-serif'),
  { ...latinOption('Helvetica', "'Helvetica Neue', Helvetica, Arial, sans-serif"), metricTwins: ['Arial'] },
  latinOption('Courier New', "'Courier New', monospace"),
]

export const CJK_GROUP_ORDER: readonly CjkPreference[] = ['zh-Hans', 'zh-Hant', 'ja', 'ko']

export const CJK_GROUP_LOCALE: Readonly<Record<CjkPreference, string>> = {
  'zh-Hans': 'zh-CN',
  'zh-Hant': 'zh-TW',
  ja: 'ja-JP',
  ko: 'ko-KR',
}

const CJK_LABELS: Readonly<Record<CjkPreference, Readonly<Record<CjkFontKind, string>>>> = {
  'zh-Hans': { sans: '黑体', serif: '宋体' },
  'zh-Hant': { sans: '黑體', serif: '宋體' },
  ja: { sans: 'ゴシック', serif: '明朝' },
  ko: { sans: '고딕', serif: '명조' },
}

const CJK_SERIF_FONT_STACKS: Readonly<Record<CjkPreference, string>> = {
  'zh-Hans': "'Songti SC', STSong, SimSun, 'Noto Serif CJK SC', 'Noto Serif SC'",
  'zh-Hant': "'Songti TC', PMingLiU, 'Noto Serif CJK TC', 'Noto Serif TC'",
  ja: "'Hiragino Mincho ProN', 'Yu Mincho', 'MS PMincho', 'Noto Serif CJK JP', 'Noto Serif JP'",
  ko: "AppleMyungjo, Batang, 'Noto Serif CJK KR', 'Noto Serif KR'",
}

const LATIN_SANS_PREFIX = "Aptos, Calibri, 'Segoe UI', 'Helvetica Neue', Arial"
const LATIN_SERIF_PREFIX = "'Times New Roman', Times"

/**
 * What the stacks of Chinese, Japanese and Korean fonts consist of. The Latin families come first and draw the Latin
 * text.
 */
const CJK_KINDS = {
  sans: { latin: LATIN_SANS_PREFIX, stacks: CJK_FONT_STACKS, generic: 'sans-serif' },
  serif: { latin: LATIN_SERIF_PREFIX, stacks: CJK_SERIF_FONT_STACKS, generic: 'serif' },
} as const

const SYSTEM_FAMILIES: ReadonlySet<string> = new Set([
  '-apple-system',
  'BlinkMacSystemFont',
  'system-ui',
  'ui-sans-serif',
  'ui-serif',
  'ui-monospace',
  'sans-serif',
  'serif',
  'monospace',
  'cursive',
  'fantasy',
])

const cjkOption = (group: CjkPreference, kind: CjkFontKind): FontOption => {
  const { latin, stacks, generic } = CJK_KINDS[kind]
  const cjkStack = stacks[group].replaceAll('"', "'")
  return {
    value: `${group}-${kind}`,
    label: CJK_LABELS[group][kind],
    stack: [latin, cjkStack, generic].join(', '),
    requires: stackFamilies(cjkStack),
    group,
  }
}

/** All options. The first one is the default. */
export const FONT_FAMILIES: FontOptions = [
  ...LATIN_FONT_FAMILIES,
  ...CJK_GROUP_ORDER.flatMap(group => [cjkOption(group, 'sans'), cjkOption(group, 'serif')]),
]

/** Finds out how this machine draws an option. */
export const fontPreview = (option: FontOption, isPresent: (family: string) => boolean): FontPreview => {
  const families = stackFamilies(option.stack)
  if ((option.requires ?? families.slice(0, 1)).some(family => isPresent(family))) return { kind: 'native' }
  const fallbacks = option.requires ? [] : families.slice(1)
  const face = fallbacks.find(family => !SYSTEM_FAMILIES.has(family) && isPresent(family)) ?? null
  return face && option.metricTwins?.includes(face) ? { kind: 'twin', face } : { kind: 'substitute', face }
}

/**
 * Wraps a body in an element with the default font. Without it the recipient would see the default font of their own
 * mail program. A wrapped body stays as it is.
 */
export const wrapBodyFontFamily = (body: string): string => {
  const trimmed = body.trim()
  return trimmed === '' || isWrapped(trimmed)
    ? body
    : `<div style="font-family:${DEFAULT_FONT_STACK}"${isRightToLeft(body) ? ' dir="rtl"' : ''}>${body}</div>`
}

export const RIGHT_TO_LEFT = /[\p{Script=Arabic}\p{Script=Hebrew}]/u

/**
 * Whether the wrapper must say that the text runs from the right. Otherwise the recipient's mail program would begin
 * the lines at the left and put their full stops on the wrong side.
 */
const isRightToLeft = (body: string): boolean => {
  if (!RIGHT_TO_LEFT.test(body)) return false
  const lines = htmlToPlain(body).split('\n')
  const [first = '', second = ''] = lines.filter(line => /\p{L}/u.test(line))
  if (RIGHT_TO_LEFT.test(/\p{L}/u.exec(first)?.[0] ?? '')) return true
  // In a UI that runs from the right the editor does too, and a sentence there often begins with a Latin name. But "Hi
  // דנה," can also stand above an English text.
  return isRTL() && isMostlyRightToLeft(first) && (!first.endsWith(',') || isMostlyRightToLeft(second))
}

const isMostlyRightToLeft = (line: string): boolean => {
  const letters = line.match(/\p{L}/gu) ?? []
  return letters.filter(letter => RIGHT_TO_LEFT.test(letter)).length > letters.length / 2
}

/**
 * Takes the wrapper off a saved body. Inside a single block, the user's text, signature and quote could not be told
 * apart.
 */
export const unwrapBodyFontFamily = (body: string): string => {
  const trimmed = body.trim()
  if (!isWrapped(trimmed)) return body
  const wrapper = parseCanonicalInert(trimmed).firstElementChild
  if (wrapper?.getAttribute('dir') === 'rtl') wrapper.removeAttribute('dir')
  const hasOnlyFont =
    wrapper?.attributes.length === 1 && parseStyleString(wrapper.getAttribute('style') ?? '').size === 1
  return hasOnlyFont ? wrapper.innerHTML : body
}

const isWrapped = (body: string): boolean => {
  // Most answers begin with a plain `<div>`. They are not parsed, because each save of a long quote would wait for
  // that.
  if (!/^<div\s/i.test(body)) return false
  const { childNodes, firstElementChild } = parseCanonicalInert(body)
  // Reads the font as it is written, because the browser renames the system families.
  const stack = parseStyleString(firstElementChild?.getAttribute('style') ?? '').get('font-family') ?? ''
  return childNodes.length === 1 && stackFamilies(stack).join() === stackFamilies(DEFAULT_FONT_STACK).join()
}
