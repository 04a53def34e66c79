// Replaces the pictures of a body by the message's own parts, by download buttons or by placeholders.

import { formatBytesCompact } from '#renderer/core/byte-size.ts'
import { buildAttachmentChipUrl, normaliseCid } from '#shared/mail/attachment-url.ts'
import { findAttribute, replaceTags } from '#shared/mail/html-tags.ts'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { decodeCharacters } from '#shared/text/html-characters.ts'
import type { InlineDownload } from '../../useEmailBodyInteractions.ts'

export type BodyImageOptions = Readonly<{
  /** The label of a placeholder for a picture without an `alt` text. */
  imagePlaceholder: string
  inlineImages: ReadonlyMap<string, string>
  inlineDownloads: ReadonlyMap<string, InlineDownload>
  locale: string
}>

/** An `img` tag: its source as written, which often has no quotes, and the attributes before and after it. */
type Image = Readonly<{ source: string; quote: string; before: string; after: string }>

const TRACKING_PIXEL_MAX_PX = 8
/** Matches the style of a picture that is hidden or as small as a tracking pixel. */
const UNSEEN_STYLE =
  /(?:^|;)\s*display\s*:\s*none|^(?=(?:.*;)?\s*width\s*:\s*[0-8](?:px|;))(?=(?:.*;)?\s*height\s*:\s*[0-8](?:px|;))/is
const LABEL_MIN_WIDTH_PX = 30
const LABEL_MIN_HEIGHT_PX = 16

export const stripCidImages = (html: string, options: BodyImageOptions): string =>
  replaceImages(html, /^cid:/i, ({ source, before, after }) => {
    const cid = normaliseCid(source.slice('cid:'.length))
    const url = options.inlineImages.get(cid)
    if (url)
      return `<img loading="lazy" decoding="async" data-vdv-zoomable="1"${before} src="${escapeHtml(url)}"${after}>`
    const download = options.inlineDownloads.get(cid)
    return download
      ? buildChip(download, options.locale)
      : buildPlaceholder(before + after, options.imagePlaceholder)
  })

/** Removes remote pictures in `img` tags. The content policy blocks all others. */
export const stripRemoteImages = (
  html: string,
  imagePlaceholder: string,
): Readonly<{ html: string; blocked: boolean }> => {
  const stripped = replaceImages(html, /^(?:https?:)?\/\//i, ({ source, quote, before, after }) =>
    isLikelyTrackingPixel(before + after)
      ? `<img data-blocked-src=${quote}${source}${quote}${before}${after}>`
      : buildPlaceholder(before + after, imagePlaceholder, ` data-blocked-src="${escapeHtml(source)}"`),
  )
  return { html: stripped, blocked: stripped !== html }
}

export const isLikelyTrackingPixel = (attributeText: string): boolean =>
  UNSEEN_STYLE.test(extractAttr(attributeText, 'style') ?? '') ||
  [/\swidth\s*=\s*["']?(\d+)/i, /\sheight\s*=\s*["']?(\d+)/i].every(
    size => Number(size.exec(attributeText)?.[1]) <= TRACKING_PIXEL_MAX_PX,
  )

/** Reads an attribute's value as written, including entities. */
export const extractAttr = (attributeText: string, name: string): string | null => {
  for (const value of ['"([^"]*)"', "'([^']*)'", '([^\\s>]+)']) {
    const found = new RegExp(`\\b${name}\\s*=\\s*${value}`, 'i').exec(attributeText)
    if (found) return found[1] ?? ''
  }
  return null
}

const replaceImages = (html: string, sourcePattern: RegExp, replace: (image: Image) => string): string => {
  // Saves a pass over mails without pictures.
  if (!/<img/i.test(html)) return html
  return replaceTags(html, tag => {
    const source = tag.name === 'img' && !tag.isClosing && tag.ending ? findAttribute(tag, 'src') : undefined
    // Some templates write each slash as a character reference.
    if (!source || !sourcePattern.test(decodeCharacters(source.value))) return undefined
    const before = tag.attributeText.slice(0, source.start).trimEnd()
    const after = tag.attributeText.slice(source.end).replace(/^(?=[^\s/])/, ' ')
    return replace({ source: source.value, quote: source.quote, before, after })
  })
}

const buildChip = ({ attachmentId, filename, size }: InlineDownload, locale: string): string => {
  const name = escapeHtml(filename)
  const sizeLabel = escapeHtml(formatBytesCompact(size, locale))
  return [
    `<a class="inline-att-chip" href="${escapeHtml(buildAttachmentChipUrl(attachmentId))}" title="${name}">`,
    '<span class="inline-att-icon" aria-hidden="true">\u{1F4CE}</span>',
    `<span class="inline-att-name">${name}</span>`,
    sizeLabel && ` <span class="inline-att-size">· ${sizeLabel}</span>`,
    '</a>',
  ].join('')
}

const buildPlaceholder = (attributeText: string, defaultLabel: string, sourceAttribute = ''): string => {
  const [width, height] = ['width', 'height'].map(
    name => extractAttr(attributeText, name)?.match(/^\d+$/)?.[0],
  )
  const style = [width && `width:${width}px`, height && `height:${height}px`].filter(Boolean).join(';')
  const isTooSmallForLabel = Number(width) < LABEL_MIN_WIDTH_PX || Number(height) < LABEL_MIN_HEIGHT_PX
  // The attribute's value is escaped already, except for angle brackets. Escaped again, "&amp;" would be shown.
  const alt = extractAttr(attributeText, 'alt')?.replace(/[<>]/g, bracket => escapeHtml(bracket))
  const label = isTooSmallForLabel ? '' : (alt ?? escapeHtml(defaultLabel))
  return `<span class="blocked-img"${sourceAttribute}${style && ` style="${style}"`}>${label}</span>`
}
