// Counts what the plain text of a body cannot show: links that lead nowhere, and pictures that will not arrive.

import {
  getAttribute,
  matchesSelector,
  parseInertBody,
  removeElement,
  selectAll,
} from '#renderer/core/html/dom-access.ts'
import { decodePercent, normaliseCid } from '#shared/mail/attachment-url.ts'
import type { SendCheckBodyFacts } from '#shared/send-check/draft.ts'
import type { ComposeAttachmentRef } from '#shared/types/compose.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { listAllSignatures } from '../signatures/signature-placement.ts'
import { markSendCheckHistory } from './mark-history.ts'

const QUOTED = '.quoted-content, .quoted-content *'
/**
 * Anchors of word processors, which leave one at each place that was edited last, or to which their table of contents
 * leads.
 */
const BOOKMARK = 'a[name]'
const MOST_HOSTS = 100

export const sendCheckBodyFacts = (
  html: string,
  attachments: readonly Pick<ComposeAttachmentRef, 'contentId'>[],
  original: Pick<EmailRow, 'attachments'> | null,
): SendCheckBodyFacts => {
  const body = parseInertBody(html)
  markSendCheckHistory(body)

  const ids = new Set([
    ...selectAll(body, '[id]').map(element => getAttribute(element, 'id')),
    ...selectAll(body, BOOKMARK).map(element => getAttribute(element, 'name')),
  ])
  const links = selectAll(body, 'a')
    .filter(link => !matchesSelector(link, `${BOOKMARK}:not([href]), ${QUOTED}`))
    .map(link => classifyLink(getAttribute(link, 'href')?.trim() ?? '', ids))
  const internalHosts = new Set(links.flatMap(link => (typeof link === 'object' ? link.internalHost : [])))

  const cids = new Set(
    [...attachments, ...(original?.attachments ?? [])].map(({ contentId }) => cidKeyOf(contentId)),
  )
  cids.delete('')
  const isMissing = (source: string) =>
    source === '' || (/^cid:/i.test(source) && !cids.has(cidKeyOf(source.slice('cid:'.length))))
  const missingImages = selectAll(body, 'img').filter(image =>
    isMissing(getAttribute(image, 'src')?.trim() ?? ''),
  )

  for (const part of [...selectAll(body, '.quoted-content'), ...listAllSignatures(body)]) removeElement(part)
  return {
    inlineImageCount: selectAll(body, 'img').length,
    invalidLinkCount: links.filter(link => link === 'invalid').length,
    missingInlineImageCount: missingImages.length,
    internalLinkHosts: [...internalHosts].slice(0, MOST_HOSTS),
  }
}

const classifyLink = (
  href: string,
  ids: ReadonlySet<string | null>,
): 'invalid' | 'fine' | Readonly<{ internalHost: string }> => {
  if (href.startsWith('#')) return ids.has(href.slice(1)) ? 'fine' : 'invalid'
  const url = URL.parse(href)
  if (!url || url.protocol === 'file:' || url.protocol === 'javascript:' || isOwnMachine(url.hostname))
    return 'invalid'
  return isPrivateHost(url.hostname) ? { internalHost: url.hostname } : 'fine'
}

/** Compares in any case, because only hosts of web addresses are always in lower case. */
const isOwnMachine = (host: string): boolean => /^(.*\.)?localhost$|^127\.|^\[::1\]$/i.test(host)

const isPrivateHost = (host: string): boolean =>
  /\.(local|internal|corp)$|^10\.|^192\.168\.|^172\.(1[6-9]|2\d|3[01])\./i.test(host)

/** Decodes escapes, which links to parts often have. */
const cidKeyOf = (cid: string | null | undefined): string => normaliseCid(decodePercent(cid ?? '') ?? cid)
