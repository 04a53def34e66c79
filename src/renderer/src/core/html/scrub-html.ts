// Passes over HTML as text, without a document. They are a first line of defence and no sanitiser: what they return
// still needs a sandboxed frame or a page whose policy runs no inline script.

import {
  findAttribute,
  findAttributes,
  type HtmlAttribute,
  type HtmlTag,
  replaceSpans,
  replaceTags,
} from '#shared/mail/html-tags.ts'

const EVENT_HANDLER = /^on[a-z]+$/
const ADDRESS_ATTRIBUTES: readonly string[] = ['href', 'src', 'action', 'formaction']
const SCRIPT_PREFIX = /^\s*(?:javascript:|vbscript:|data:text\/html(?:[:;,]|$))/i
const POINTS_OR_ADDRESS = /url\([^)]*|(?<![\w.#-])(-?(?:\d+(?:\.\d+)?|\.\d+))pt\b/gi

/** Deletes scripts, frames and event handlers, and lets an address that would run something begin with "blocked:". */
export const scrubHtml = (html: string): string => {
  const withoutScripts = replaceSpans(html, /<script/gi, /<\/script\s*>/gi, () => '')
  const withoutFrames = replaceSpans(withoutScripts, /<iframe/gi, /<\/iframe\s*>/gi, () => '')
  return replaceTags(withoutFrames, scrubTag)
}

/** Converts points to pixels in style attributes and style sheets. The text "12pt" stays. */
export const rewritePtToPx = (html: string): string => {
  if (!/\dpt/i.test(html)) return html
  const withSheets = replaceSpans(html, /<style[\s>]/gi, /<\/style/gi, convertPoints)
  return replaceTags(withSheets, tag => {
    const style = findAttribute(tag, 'style')
    if (!style) return undefined
    const before = tag.attributeText.slice(0, style.valueStart)
    const after = tag.attributeText.slice(style.valueStart + style.value.length)
    return tag.opening + before + convertPoints(style.value) + after + tag.ending
  })
}

const convertPoints = (css: string): string =>
  css.replace(POINTS_OR_ADDRESS, (whole, points?: string) =>
    points ? `${Number(((Number(points) * 4) / 3).toFixed(3))}px` : whole,
  )

const scrubTag = (tag: HtmlTag): string | undefined => {
  const text = tag.attributeText
  let scrubbed = ''
  let position = 0
  for (const attribute of findAttributes(tag)) {
    if (EVENT_HANDLER.test(attribute.name)) {
      const before = text.slice(position, attribute.start)
      // Without a gap the neighbours could join into a new handler.
      const isGapNeeded = /\S/.test(text.charAt(attribute.end))
      scrubbed += before.replace(/[\s/]$/, '') + (isGapNeeded ? ' ' : '')
      position = attribute.end
      continue
    }
    const prefix = findScriptPrefix(attribute)
    if (!prefix) continue
    scrubbed += `${text.slice(position, attribute.valueStart)}blocked:`
    position = attribute.valueStart + prefix.length
  }
  return position === 0 ? undefined : tag.opening + scrubbed + text.slice(position) + tag.ending
}

const findScriptPrefix = ({ name, value, quote }: HtmlAttribute): string | undefined =>
  quote && ADDRESS_ATTRIBUTES.includes(name) ? SCRIPT_PREFIX.exec(value)?.[0] : undefined
