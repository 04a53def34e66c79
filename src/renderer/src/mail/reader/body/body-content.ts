// Turns the stored bodies of a message into the HTML of the reading frame. These steps are not the only protection:
// the frame runs no script and carries the content policy below.

import { rewritePtToPx, scrubHtml } from '#renderer/core/html/scrub-html.ts'
import { ATTACHMENT_SCHEME } from '#shared/bridge/own-schemes.ts'
import { findAttribute, type HtmlTag, replaceTags } from '#shared/mail/html-tags.ts'
import { escapeHtml, isPlainTextContent } from '#shared/mail/plain-html.ts'
import { type BodyImageOptions, stripCidImages, stripRemoteImages } from './body-images.ts'

export type EmailBodyOptions = BodyImageOptions &
  Readonly<{ htmlBody?: string | null; textBody?: string | null; loadRemoteImages: boolean }>

export type EmailBodyContent = Readonly<{
  bodyContent: string
  /** True when at least one remote picture was blocked. */
  blocked: boolean
}>

export const buildEmailBodyContent = (options: EmailBodyOptions): EmailBodyContent => {
  const { htmlBody, textBody, imagePlaceholder, loadRemoteImages } = options
  if (!htmlBody || isPlainTextContent(htmlBody)) {
    return { bodyContent: wrapPlainText(htmlBody || textBody || ''), blocked: false }
  }
  const resolved = stripCidImages(unwrapDeadLinks(scrubHtml(htmlBody)), options)
  const { html, blocked } = loadRemoteImages
    ? { html: resolved, blocked: false }
    : stripRemoteImages(resolved, imagePlaceholder)
  return { bodyContent: rewritePtToPx(html), blocked }
}

export const buildEmailBodyCsp = (loadRemoteImages: boolean): string => {
  const base = "default-src 'none'; style-src 'unsafe-inline';"
  const ownImages = `data: cid: blob: ${ATTACHMENT_SCHEME}:`
  return loadRemoteImages
    ? `${base} img-src ${ownImages} https: http:; font-src data: https: http:; media-src data: https: http:;`
    : `${base} img-src ${ownImages}; font-src data: cid: ${ATTACHMENT_SCHEME}:; media-src 'none';`
}

const wrapPlainText = (text: string): string =>
  text && `<pre style="white-space:pre-wrap;font-family:inherit;margin:0;">${escapeHtml(text)}</pre>`

/** Removes the tags of links that lead nowhere, as they should not look like links. Their content stays. */
const unwrapDeadLinks = (html: string): string => {
  const openLinksAreDead: boolean[] = []
  return replaceTags(html, tag => {
    if (tag.name !== 'a' || !tag.ending) return undefined
    if (tag.isClosing) return openLinksAreDead.pop() ? '' : undefined
    const isDead = isDeadLink(tag)
    openLinksAreDead.push(isDead)
    return isDead ? '' : undefined
  })
}

const isDeadLink = (tag: HtmlTag): boolean => {
  const href = findAttribute(tag, 'href') ?? findAttribute(tag, 'xlink:href')
  if (href) return /^(?:#?$|blocked:)/i.test(href.value.trim())
  return !findAttribute(tag, 'name') && !findAttribute(tag, 'id')
}
