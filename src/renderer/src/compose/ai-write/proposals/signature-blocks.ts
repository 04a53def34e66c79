// Finds the user's signatures in the HTML source of a body. Those below or inside a quote are older words, and don't
// count.

import { VISIBLE_CHARACTER } from '../../body/text-segments.ts'
import { isPromoLineText, PROMO_LINE_ATTRIBUTE, SIGNATURE_ID } from '../../signatures/signature-marks.ts'
import { classifyTag } from './quote-split.ts'
import { parseAttrs, readElementEnds, tokenizeTags } from './tag-scan.ts'

type SignatureRange = Readonly<{ start: number; end: number; markers: readonly string[] }>

const ID_MARKER = `id:${SIGNATURE_ID}`

const VISIBLE_TAGS = new Set(
  'audio canvas embed hr iframe img input object select svg table textarea video'.split(' '),
)

/**
 * Cuts the source into plain pieces and signatures, by turns. A signature that shares its block with words stays in a
 * plain piece.
 */
export const splitSignatureBlocks = (
  html: string,
): readonly Readonly<{ html: string; isSignature: boolean }>[] => {
  const signatures = activeSignatureRanges(html)
  let passedCount = 0
  const elementEnd = readElementEnds(html)
  const pieces: { html: string; isSignature: boolean }[] = []
  let cut = 0
  let blockEnd = 0
  for (const tag of tokenizeTags(html)) {
    if (tag.closing || tag.start < blockEnd) continue
    blockEnd = elementEnd(tag)
    const firstInside = passedCount
    while ((signatures[passedCount]?.start ?? html.length) < blockEnd) passedCount++
    if (passedCount === firstInside) continue
    const block = html.slice(tag.start, blockEnd)
    if (!isEmptyWrapper(stripMarkedSignatures(block))) continue
    pieces.push({ html: html.slice(cut, tag.start), isSignature: false }, { html: block, isSignature: true })
    cut = blockEnd
  }
  return [...pieces, { html: html.slice(cut), isSignature: false }]
}

/** The marks of all signatures, also of those inside others. */
export const activeSignatureMarkers = (html: string): ReadonlySet<string> =>
  new Set(activeSignatureRanges(html, true).flatMap(({ markers }) => markers))

/** Removes the signatures. With `known`, only those without any other mark. */
export const stripMarkedSignatures = (html: string, known?: ReadonlySet<string>): string => {
  const kept: string[] = []
  let cut = 0
  for (const { start, end } of activeSignatureRanges(html)) {
    if (known && !activeSignatureMarkers(html.slice(start, end)).isSubsetOf(known)) continue
    kept.push(html.slice(cut, start))
    cut = end
  }
  return kept.join('') + html.slice(cut)
}

/** Gives a new text the mark of the signature that it replaces. Without it the composer would sign twice. */
export const keepSignatureMark = (html: string, replaced: string): string => {
  const isLost = activeSignatureMarkers(replaced).difference(activeSignatureMarkers(html)).has(ID_MARKER)
  return isLost && html.trim() ? `<div id="${SIGNATURE_ID}">${html}</div>` : html
}

const activeSignatureRanges = (html: string, includeNested = false): readonly SignatureRange[] => {
  const elementEnd = readElementEnds(html)
  const ranges: SignatureRange[] = []
  let skippedUntil = 0
  for (const tag of tokenizeTags(html)) {
    if (tag.closing || tag.start < skippedUntil) continue
    const attrs = parseAttrs(tag.attrs)
    const quote = classifyTag(tag.name, attrs)
    if (quote === 'foreign_container') skippedUntil = elementEnd(tag)
    else if (quote) break
    const end = elementEnd(tag)
    const markers = quote ? [] : readMarkers(attrs, html.slice(tag.end, end))
    if (markers.length === 0) continue
    ranges.push({ start: tag.start, end, markers })
    if (!includeNested) skippedUntil = end
  }
  return ranges
}

const readMarkers = (attrs: ReadonlyMap<string, string>, content: string): readonly string[] => [
  ...(attrs.get('id') === SIGNATURE_ID ? [ID_MARKER] : []),
  ...(attrs.get(PROMO_LINE_ATTRIBUTE) === '1' && isPromoLineText(readText(content))
    ? [`${PROMO_LINE_ATTRIBUTE}:1`]
    : []),
]

const readText = (html: string): string => html.replace(/<[^<>]*>/g, '').replaceAll('&nbsp;', ' ')

const isEmptyWrapper = (html: string): boolean => {
  let position = 0
  for (const { start, end, name } of tokenizeTags(html)) {
    if (VISIBLE_TAGS.has(name) || showsText(html.slice(position, start))) return false
    position = end
  }
  return !showsText(html.slice(position))
}

const showsText = (html: string): boolean => VISIBLE_CHARACTER.test(html.replaceAll('&nbsp;', ''))
