// Whether a composer still shows just what it was opened with. Such a message never becomes a draft.

import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { getAttribute, removeElement, selectAll } from '#renderer/core/html/dom-access.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { bareAddressOf, sameEmail } from '#shared/mail/addresses.ts'
import { extractReferencedCids, normaliseCid } from '#shared/mail/attachment-url.ts'
import { OWN_CONTAINER_SELECTOR, OWN_SEPARATOR_SELECTOR } from '#shared/mail/quote-markers.ts'
import { buildForwardSubject, buildReplySubject } from '#shared/mail/reply-subject.ts'
import { listOf } from '#shared/outside-values.ts'
import type { ComposeAttachmentRef, ComposerMode } from '#shared/types/compose.ts'
import type { EmailAttachment, EmailRow } from '#shared/types/email.ts'
import { createSizeLimit } from './attachments/size-limit.ts'
import { forwardedNameOf, selectQuotableFiles } from './file-identity.ts'
import { buildQuoteContent, listQuoteDates } from './quote-block.ts'
import { buildReplyRecipients, type RecipientSet } from './reply-recipients.ts'
import {
  findSignature,
  listSignatureHalves,
  stripPromoSignature,
  stripSignature,
} from './signatures/signature-placement.ts'

type Message = RecipientSet & Readonly<{ subject: string }>

type ComposedMessage = Message &
  Readonly<{
    mode: ComposerMode
    /** The message that is answered or forwarded, or the stored draft. */
    originMail: EmailRow | null
    /** The user's own addresses with which the recipients of a reply were found. */
    selfAddrs: readonly string[]
    /** The body as HTML. */
    body: string
    /** Absent while nothing has touched the list of files. */
    attachments?: readonly ComposeAttachmentRef[] | undefined
    /** What the host has put into a new message. */
    prefillTo?: readonly string[] | undefined
    prefillCc?: readonly string[] | undefined
    prefillSubject?: string | undefined
    /** The address of the answered group. The composer adds it to Cc by itself when the sender is an alias. */
    groupEmail?: string | undefined
    /** The HTML of all the user's signatures. Absent while they are not known. */
    signatures?: readonly string[] | undefined
  }>

type FileKey = Partial<Pick<ComposeAttachmentRef, 'storageUrl' | 'id' | 'originAttachmentId' | 'filename'>>

export const composerIsUnedited = (message: ComposedMessage): boolean => {
  const { mode, originMail, body, attachments, groupEmail } = message
  const initial = computeInitialPrefill(message)
  const withoutGroup = (people: readonly string[]) =>
    groupEmail ? people.filter(entry => !sameEmail(entry, groupEmail)) : people
  const hasInitialFiles = () => {
    if (!attachments) return true
    const files = selectUserAttachments(attachments, body)
    const inherited =
      mode === 'forward' && originMail ? readInheritedAttachments(originMail, bodyCidRefs(body)) : []
    // A file for which the message has no room was never taken along.
    const described = new Set(files.map(describeFile))
    const expected = inherited.filter(
      file =>
        described.has(describeFile(file)) || createSizeLimit(attachments, originMail?.accountId).admit(file),
    )
    return hasSameEntries(files.map(describeFile), expected.map(describeFile))
  }
  return (
    (['to', 'cc', 'bcc'] as const).every(field =>
      addrArraysEqual(withoutGroup(message[field]), withoutGroup(initial[field])),
    ) &&
    message.subject.trim() === initial.subject.trim() &&
    hasInitialFiles() &&
    !bodyHasUserContent(body) &&
    !isSignatureEdited(message) &&
    !isQuoteEdited(message)
  )
}

/**
 * Leaves out the pictures of quote and signature, which come by themselves. One that lay in their HTML is uploaded when
 * the composer opens.
 */
export const selectUserAttachments = (
  attachments: readonly ComposeAttachmentRef[],
  body: string,
): readonly ComposeAttachmentRef[] => {
  const givenCids = quotedCidRefs(body).union(signatureCidRefs(body))
  return attachments.filter(
    ({ isInline, originAttachmentId, contentId }) =>
      !(isInline && (originAttachmentId || givenCids.has(normaliseCid(contentId)))),
  )
}

/** Whether both lists name the same people. The order and the names do not matter. */
export const addrArraysEqual = (one: readonly string[], other: readonly string[]): boolean => {
  const describe = (entry: string) => bareAddressOf(entry) || entry.trim().toLowerCase()
  return hasSameEntries(one.map(describe), other.map(describe))
}

const hasSameEntries = (one: readonly string[], other: readonly string[]): boolean =>
  JSON.stringify([...one].sort()) === JSON.stringify([...other].sort())

const describeFile = ({ storageUrl, id, originAttachmentId, filename }: FileKey): string =>
  [storageUrl, id || originAttachmentId, filename].join('|')

const NOBODY: RecipientSet = { to: [], cc: [], bcc: [] }

const computeInitialPrefill = (message: ComposedMessage): Message => {
  const { mode, originMail, selfAddrs, prefillTo = [], prefillCc = [], prefillSubject = '' } = message
  if (mode === 'new') return { to: prefillTo, cc: prefillCc, bcc: [], subject: prefillSubject }
  if (mode === 'forward') return { ...NOBODY, subject: buildForwardSubject(originMail?.subject) }
  if (mode === 'reply' || mode === 'replyAll') {
    const people = originMail ? buildReplyRecipients({ origin: originMail, selfAddrs, mode }) : NOBODY
    return { ...people, subject: buildReplySubject(originMail?.subject) }
  }
  const { to, cc, bcc, subject } = originMail ?? {}
  return { to: listOf(to), cc: listOf(cc), bcc: listOf(bcc), subject: subject ?? '' }
}

/**
 * The files that the composer of a forward takes along, each once. A file with the name of a picture in the text is
 * among them.
 */
const readInheritedAttachments = (
  origin: EmailRow,
  citedCids: ReadonlySet<string>,
): readonly Pick<EmailAttachment, 'id' | 'filename' | 'size'>[] =>
  selectQuotableFiles(listOf(origin.attachments), citedCids).map(file => ({
    id: file.id,
    filename: forwardedNameOf(file),
    size: file.size,
  }))

/** The Content-IDs of all pictures in the body. A picture of the editor keeps its own in an attribute. */
const bodyCidRefs = (body: string): ReadonlySet<string> => {
  const marked = selectAll(parseCanonicalInert(body), '[data-cid]').map(element =>
    normaliseCid(getAttribute(element, 'data-cid')),
  )
  return new Set([...extractReferencedCids(body), ...marked.filter(Boolean)])
}

const quotedCidRefs = (body: string): ReadonlySet<string> =>
  extractReferencedCids(
    selectAll(parseCanonicalInert(body), OWN_CONTAINER_SELECTOR)
      .map(container => container.innerHTML)
      .join(''),
  )

/** The Content-IDs of pictures that only the signature shows. */
const signatureCidRefs = (body: string): ReadonlySet<string> =>
  extractReferencedCids(body).difference(extractReferencedCids(stripSignature(body)))

/**
 * Whether the user has written anything. Signature, promotional line and quote are not the user's text; what stands
 * below the quote is.
 */
export const bodyHasUserContent = (body: string): boolean => {
  if (!body) return false
  const root = parseCanonicalInert(stripPromoSignature(stripSignature(body)))
  selectAll(root, OWN_CONTAINER_SELECTOR).forEach(removeElement)
  const [separator] = selectAll(root, OWN_SEPARATOR_SELECTOR)
  while (separator?.nextSibling) separator.nextSibling.remove()
  // A picture from the web is in no list of files.
  return root.textContent.trim() !== '' || root.querySelector('img') !== null
}

/**
 * Whether the user has changed the quote, as some do who answer between its lines. A quote that was taken out holds
 * nothing to keep.
 */
export const isQuoteEdited = ({
  mode,
  originMail,
  body,
}: Pick<ComposedMessage, 'mode' | 'originMail' | 'body'>): boolean => {
  if (!body || !originMail || mode === 'new' || mode === 'draft') return false
  const quote = findQuote(body)
  const given = findQuote(buildQuoteContent({ ...originMail, attachments: [] }, { mode }))
  // A screenshot can be the whole answer.
  if (countPictures(quote) > countPictures(given)) return true
  const text = textOf(quote)
  const quoted = textOf(given?.lastElementChild)
  if (text === '' || !text.endsWith(quoted)) return text !== ''
  const header = text.slice(0, text.length - quoted.length)
  const givenHeader = textOf(given).slice(0, -quoted.length || undefined)
  if (!isHeaderEdited(header, givenHeader)) return false
  const { date } = originMail
  return isHeaderEdited(removeTime(header, date), removeTime(givenHeader, date))
}

/** Leaves out the time: the computer may have travelled since the header was written. */
const removeTime = (header: string, iso: string): string => {
  const label = compact(`${i18n.global.t('mail.quote.sent')}:`)
  const row = listQuoteDates(iso)
    .map(date => label + compact(date))
    .find(text => header.includes(text))
  return row ? header.replace(row, label) : header
}

/**
 * Whether the user has changed the header. It may differ by itself: in another language, or with other files in its
 * last row.
 */
const isHeaderEdited = (header: string, given: string): boolean => {
  const { t } = i18n.global
  if (!header.includes(compact(`${t('mail.quote.from')}:`))) return false
  const rest = header.slice(given.length)
  const isFilesRow = rest.startsWith(compact(`${t('mail.quote.attachments')}:`))
  return !header.startsWith(given) || (rest !== '' && !isFilesRow)
}

/** Whether the user has written into the signature. Who clicks at it and begins there has written a message too. */
export const isSignatureEdited = ({
  body,
  signatures,
}: Pick<ComposedMessage, 'body' | 'signatures'>): boolean => {
  const signature = signatures && findSignature(parseCanonicalInert(body))
  const shown = signature && listSignatureHalves(signature).map(textOf).join('')
  return Boolean(shown && !signatures.some(html => textOf(parseCanonicalInert(html)) === shown))
}

const findQuote = (html: string): Element | undefined =>
  selectAll(parseCanonicalInert(html), OWN_CONTAINER_SELECTOR)[0]

const countPictures = (quote: Element | undefined): number => (quote ? selectAll(quote, 'img').length : 0)

/** The text without blanks and unseen characters, of which the editor rewrites some. */
const textOf = (element: Element | null | undefined): string => {
  if (!element) return ''
  selectAll(element, 'style').forEach(removeElement)
  return compact(element.textContent)
}

const compact = (text: string): string => text.replace(/[\s\p{Cf}]+/gu, '')
