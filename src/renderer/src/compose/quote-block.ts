// The answered or forwarded message as it stands below the user's text: a header and the body, in our own container.

import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { selectAll } from '#renderer/core/html/dom-access.ts'
import { normalizeEditorHtml } from '#renderer/core/html/editor-html.ts'
import { materializeLooseNewlines } from '#renderer/core/html/html-newlines.ts'
import { sanitizeQuotedContent } from '#renderer/core/html/quoted-html.ts'
import { REFERENCE_MESSAGE_CLASS } from '#renderer/core/html/scoped-styles.ts'
import { findTextDirection } from '#renderer/core/html/text-direction.ts'
import { getDateTimeFormat, i18n, isRTL, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { extractReferencedCids } from '#shared/mail/attachment-url.ts'
import { stripDirectionMarks } from '#shared/mail/direction-marks.ts'
import { escapeHtml, isPlainTextContent, plainBodyToHtml } from '#shared/mail/plain-html.ts'
import { OWN_QUOTE_ID } from '#shared/mail/quote-markers.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { EMPTY_LINE } from './body/empty-lines.ts'
import { findQuoteBoundary, isNestedInQuoteRoot, isQuotedNode } from './body/quote-boundary.ts'
import { selectQuotableFiles } from './file-identity.ts'

export type QuotedMessage = Partial<
  Pick<
    EmailRow,
    'from' | 'date' | 'to' | 'cc' | 'subject' | 'attachments' | 'htmlBody' | 'textBody' | 'snippet'
  >
>

export type QuoteMode = 'reply' | 'replyAll' | 'forward'

/**
 * Keeps the quote from lying over the answer above it. With `contain` nobody could scroll to the end of a wide table.
 */
const CONTAINER_STYLE = 'display:flow-root;overflow-y:clip;transform:translate(0)'
/** These greys read on light and on dark paper: the recipient's mail program knows none of our tokens. */
const SEPARATOR_STYLE = 'border-top:1px solid #b5b5b5;margin-top:12px;padding-top:8px'
const HEADER_STYLE = 'font-size:14px;line-height:1.45;overflow-wrap:anywhere'
const BODY_STYLE = 'overflow-wrap:break-word'
const CHIP_STYLE =
  'display:inline-block;margin:2px 4px 0 0;padding:0 6px;border:1px solid #b5b5b5;border-radius:4px'

const DATE_STYLE = { dateStyle: 'long', timeStyle: 'short' } as const
/** The offset of every time zone is a multiple of this. */
const QUARTER_HOUR_MS = 15 * 60_000

const ROOM_TO_WRITE = EMPTY_LINE.repeat(2)

const BREAK = String.raw`<br(?:[\s/][^<>]*)?>`
const LEADING_BREAKS = new RegExp(
  String.raw`\s*(?:${BREAK}|<(p|div)(?:\s[^<>]*)?>\s*(?:${BREAK}\s*)?</\1\s*>)\s*`,
  'giy',
)

export const buildReplyHtml = (message: QuotedMessage): string =>
  ROOM_TO_WRITE + buildQuoteContent(message, { mode: 'reply' })

export const buildForwardHtml = (message: QuotedMessage): string =>
  ROOM_TO_WRITE + buildQuoteContent(message, { mode: 'forward' })

/** The quote for a text that is written already. */
export const buildQuoteBlock = (message: QuotedMessage, mode: QuoteMode): string =>
  EMPTY_LINE + buildQuoteContent(message, { mode })

/** A quote without a header. `innerHtml` is taken as it is: the caller escapes it. */
export const buildSimpleQuoteBlock = (innerHtml: string): string =>
  ROOM_TO_WRITE + buildContainer('', innerHtml)

export const buildQuoteContent = (
  message: QuotedMessage,
  { mode }: Readonly<{ mode: QuoteMode }>,
): string => {
  const original = originalBodyHtml(message)
  const body = mode === 'forward' ? stripLeadingBreaks(original) : original
  // Normalised as a whole: only inside the container are the message's style sheets confined to the quote.
  return normalizeEditorHtml(buildContainer(`${buildHeaderRows(message)}<br>`, body))
}

/** Whether the body has a quote in our own container. One inside another mail program's quote does not count. */
export const containsReferenceQuote = (body: string): boolean => {
  const root = parseCanonicalInert(body)
  const boundary = findQuoteBoundary(root)
  return selectAll(root, `#${OWN_QUOTE_ID}`).some(container =>
    boundary?.kind === 'foreign_separator'
      ? !isQuotedNode(container, boundary, root)
      : !isNestedInQuoteRoot(container, root),
  )
}

/** The body of a message as HTML, not yet fit for a page: see `sanitizeQuotedContent`. */
export const originalBodyHtml = ({ htmlBody, textBody, snippet }: QuotedMessage): string =>
  htmlBody && !isPlainTextContent(htmlBody)
    ? materializeLooseNewlines(sanitizeQuotedContent(htmlBody), htmlBody, textBody ?? '')
    : plainBodyToHtml(htmlBody || textBody || snippet || '')

export const stripLeadingBreaks = (html: string): string => html.replace(LEADING_BREAKS, '')

export const attachmentChipsHtml = ({ attachments, htmlBody }: QuotedMessage): string => {
  if (!attachments?.length) return ''
  return selectQuotableFiles(attachments, extractReferencedCids(htmlBody))
    .filter(({ filename }) => filename)
    .map(({ filename }) => `<span style="${CHIP_STYLE}">${escapeLine(filename)}</span>`)
    .join('')
}

const buildContainer = (header: string, body: string): string =>
  [
    `<div id="${OWN_QUOTE_ID}" style="${CONTAINER_STYLE}">`,
    buildPart('direction:ltr', ''),
    // The header follows the direction of the UI, whose words its labels are, whatever language the answer above is in.
    `<div style="${SEPARATOR_STYLE}" dir="${isRTL() ? 'rtl' : 'ltr'}">${buildPart(HEADER_STYLE, header)}</div>`,
    // The text decides on its direction, as in the reader, and not the answer above it.
    `<div class="${REFERENCE_MESSAGE_CLASS}" style="${BODY_STYLE}" dir="${findTextDirection(body)}">${body}</div>`,
    '</div>',
  ].join('')

const buildPart = (style: string, html: string): string =>
  `<div class="${REFERENCE_MESSAGE_CLASS}" style="${style}">${html}</div>`

const buildHeaderRows = (message: QuotedMessage): string => {
  const { t } = i18n.global
  const { from, date, to, cc, subject } = message
  return [
    buildRow(t('mail.quote.from'), buildValue(stripDirectionMarks(from ?? '') || t('mail.quote.unknown'))),
    buildRow(t('mail.quote.sent'), buildValue(formatQuoteDate(date) ?? t('mail.quote.unknownDate'))),
    buildRow(t('mail.quote.to'), buildValue(joinRecipients(to) || t('mail.quote.unknown'))),
    buildRow(t('mail.quote.cc'), buildValue(joinRecipients(cc))),
    buildRow(t('mail.quote.subject'), buildValue(subject?.trim() || t('mail.quote.noSubject'))),
    // The reader finds this row again by its label: `attachment-labels.ts` lists every translation of it.
    buildRow(t('mail.quote.attachments'), attachmentChipsHtml(message)),
  ].join('')
}

const buildRow = (label: string, valueHtml: string): string =>
  valueHtml && `<div><b>${escapeHtml(label)}:</b> ${valueHtml}</div>`

/** Beside an Arabic or Hebrew label the brackets of an address would otherwise change their places. */
const buildValue = (text: string): string => text && `<span dir="auto">${escapeLine(text)}</span>`

const joinRecipients = (entries: readonly string[] | null | undefined): string =>
  stripDirectionMarks((entries ?? []).filter(Boolean).join('; '))

const formatQuoteDate = (iso: string | undefined): string | null => {
  const time = new Date(iso ?? '')
  if (Number.isNaN(time.getTime())) return null
  return getDateTimeFormat(uiLocale(), DATE_STYLE).format(time)
}

/** Every text by which the header of a quote can name this time, from 12 hours behind UTC to 14 ahead of it. */
export const listQuoteDates = (iso: string): readonly string[] => {
  const timeMs = Date.parse(iso)
  if (Number.isNaN(timeMs)) return []
  const format = getDateTimeFormat(uiLocale(), { ...DATE_STYLE, timeZone: 'UTC' })
  return Array.from({ length: (12 + 14) * 4 + 1 }, (_, quarter) =>
    format.format(timeMs + (quarter - 12 * 4) * QUARTER_HOUR_MS),
  )
}

/** A line break in a name would become a `br` when the message is sent, and could pose as a row of the header. */
const escapeLine = (text: string): string => escapeHtml(text.replace(/[\r\n]+/g, ' '))
