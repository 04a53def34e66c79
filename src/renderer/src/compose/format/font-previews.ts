// Finds out in which font this machine draws each option that the composer offers.

import { FONT_FAMILIES, type FontPreview, fontPreview, stackFamilies } from '../editor/fonts.ts'

/** Maps the `value` of each option to its preview. */
export type FontPreviews = ReadonlyMap<string, FontPreview>

const PROBE_TEXT = 'mmmmmmmmmmlliWWWW0123'
const FONT_PROBE_BASELINES = ['monospace', 'serif', 'sans-serif']

/** Tests all options, once the fonts that come with the application are loaded. */
export const loadFontPreviews = async (): Promise<FontPreviews> => {
  const families = new Set(FONT_FAMILIES.flatMap(({ stack }) => stackFamilies(stack)))
  await Promise.allSettled([...families].map(family => document.fonts.load(`16px "${family}"`)))
  await document.fonts.ready
  return detectFontPreviews()
}

/** Empty when the browser has no canvas to draw on. */
const detectFontPreviews = (): FontPreviews => {
  const context = document.createElement('canvas').getContext('2d')
  if (!context) return new Map()
  const measure = (stack: string): number => {
    context.font = `72px ${stack}`
    return context.measureText(PROBE_TEXT).width
  }
  const baselines = FONT_PROBE_BASELINES.map(family => ({ family, width: measure(family) }))
  // Whether this machine has the family. The text of a missing one is drawn in the baseline behind it.
  const isPresent = (name: string): boolean =>
    baselines.some(({ family, width }) => measure(`"${name}", ${family}`) !== width)
  return new Map(FONT_FAMILIES.map(option => [option.value, fontPreview(option, isPresent)]))
}
