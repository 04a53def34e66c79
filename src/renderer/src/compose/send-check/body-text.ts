// Turns a body into the plain lines that the review reads: what the sender has written, apart from what is quoted or
// signed.

import { getAttribute, parseInertBody, removeElement, selectAll } from '#renderer/core/html/dom-access.ts'
import type { SendCheckPreviewMessage } from '#shared/send-check/fields.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { extractComposeTranslateSegments } from '../body/text-segments.ts'
import { listAllSignatures } from '../signatures/signature-placement.ts'
import { markSendCheckHistory } from './mark-history.ts'

export type SendCheckBodyText = Readonly<{ body: string; quotedBody: string; signature: string }>

export const sendCheckBody = (html: string): SendCheckBodyText => {
  const body = parseInertBody(html)
  const signatures = listAllSignatures(body)
  const signature = signatures.map(element => Reflect.get(Node.prototype, 'textContent', element)).join('\n')
  signatures.forEach(removeElement)
  markSendCheckHistory(body)
  for (const link of selectAll(body, 'a[href]')) link.append(` <${getAttribute(link, 'href')}>`)
  const segments = extractComposeTranslateSegments({ bodyHtml: body.innerHTML, includeQuoted: true })
  const linesOf = (wanted: 'body' | 'quoted') =>
    segments
      .filter(({ kind }) => kind === wanted)
      .map(({ text }) => text)
      .join('\n')
  return { body: linesOf('body'), quotedBody: linesOf('quoted'), signature }
}

/**
 * Describes a message as far as it is cached. Of HTML it takes only what the sender has written; plain text comes with
 * its quotes.
 */
export const describeMessage = (email: EmailRow): SendCheckPreviewMessage => ({
  from: email.from ?? '',
  to: [...(email.to ?? [])],
  cc: [...(email.cc ?? [])],
  subject: email.subject,
  body: email.htmlBody ? sendCheckBody(email.htmlBody).body : email.textBody || email.snippet,
})
