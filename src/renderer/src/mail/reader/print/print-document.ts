// Builds the document that is printed: that of the reading frame, with a header and styles for paper.

import { parseColor } from '#renderer/core/html/email-colors.ts'
import { stripDirectionMarks } from '#shared/mail/direction-marks.ts'
import { escapeHtml } from '#shared/mail/plain-html.ts'
import { FRAME_LAYER, ONLY_HEIGHT } from '../body/frame-document.ts'

export type PageSize = 'A4' | 'Letter'

/**
 * A row without contacts is left out of the header.
 */
export type PrintHeaderRow = Readonly<{
  /** The label in the user's language. */
  label: string
  contacts: readonly Contact[]
  /**
   * The first such row that has contacts becomes the sender's line above the table, without its
   * label. Rows marked this way never appear in the table.
   */
  isFrom: boolean
}>

export type PrintOptions = Readonly<{
  subject: string
  /**
   * Normally a whole page as HTML. Text that lacks a head end or a body tag is accepted too and
   * becomes the body of a new page. It is inserted as it is, without escaping.
   */
  renderedBodyDoc: string
  /**
   * False leaves out the whole header, the subject and date included.
   */
  includeHeader: boolean
  headerRows: readonly PrintHeaderRow[]
  /** Empty when the message has no date. */
  dateText: string
  /**
   * Used only when `dateText` is not empty.
   */
  dateLabel: string
  /** The background of a dark message. */
  surfaceColor: string
  pageSize: PageSize
}>

type Contact = Readonly<{ name: string; address: string }>

const PAGE_MARGIN_MM = 15
/**
 * Takes the place of a surface colour that `parseColor` cannot read.
 */
const DEFAULT_DARK_SURFACE = { r: 31, g: 31, b: 31 }

/**
 * Neither pattern has the global flag: `replace` then changes only the first match, and `test`
 * keeps no position between calls.
 */
const HEAD_END = /<\/head\s*>/i
/**
 * Quoted values are consumed as a whole, so a `>` inside one does not end the tag: `<body
 * title="a>b">` matches to its real end. The space required before attributes keeps longer tag
 * names from matching.
 */
const BODY_START = /<body(?:\s(?:"[^"]*"|[^">])*)?>/i

/**
 * Adds the print styles and the header to the captured page. The styles go to the end of the head,
 * so that they win over earlier rules of equal layer, importance and specificity. The header goes
 * first in the body.
 */
export const buildPrintDocument = (options: PrintOptions): string => {
  const { renderedBodyDoc: captured, surfaceColor, pageSize } = options
  const style = `<style data-vdv-print-scaffold>${buildPrintScaffoldCss(surfaceColor, pageSize)}</style>`
  const header = buildHeaderFragment(options)
  // Both places are needed. With one missing, a replacement would silently do nothing and the
  // print would lack its styles or its header.
  if (!HEAD_END.test(captured) || !BODY_START.test(captured))
    return `<!doctype html><html><head><meta charset="utf-8">${style}</head><body>${header}${captured}</body></html>`
  // A page serialised from its root element has no doctype, and without one the browser would lay
  // it out in quirks mode.
  const whole = /^\s*<!doctype/i.test(captured) ? captured : `<!doctype html>${captured}`
  // Replaced by functions, because a subject may contain "$&".
  return whole.replace(HEAD_END, tag => style + tag).replace(BODY_START, tag => tag + header)
}

/**
 * Builds the header from top to bottom: subject, sender, then a table of the other rows. Returns
 * an empty string when there is nothing to show.
 */
const buildHeaderFragment = (options: PrintOptions): string => {
  const { subject, includeHeader, headerRows, dateText, dateLabel } = options
  if (!includeHeader) return ''
  // Filtered before the sender is looked up, so an empty sender row cannot hide a later one that
  // has contacts.
  const filledRows = headerRows.filter(({ contacts }) => contacts.length > 0)
  const sender = filledRows.find(({ isFrom }) => isFrom)
  const lines = filledRows
    .filter(({ isFrom }) => !isFrom)
    .map(({ label, contacts }) => renderMetaLine(label, renderContacts(contacts)))
  // Added last, so the date stands below the recipients. It also gives a table to a message that
  // has no recipients.
  if (dateText) lines.push(renderMetaLine(dateLabel, escapeHtml(dateText)))
  // Parts that do not apply are an empty string, undefined or false here, and the filter drops all
  // three.
  const parts = [
    subject && `<h1 class="vdv-print-subject">${escapeHtml(subject)}</h1>`,
    sender && `<div class="vdv-print-sender">${renderContacts(sender.contacts)}</div>`,
    lines.length > 0 && `<table class="vdv-print-meta">${lines.join('')}</table>`,
  ].filter(Boolean)
  // Otherwise a lone divider line would be printed above the message.
  if (parts.length === 0) return ''
  // With its own direction the header does not affect that of the message.
  return `<div class="vdv-print-header-block" dir="auto">${parts.join('')}<hr class="vdv-print-divider"></div>`
}

/**
 * Escapes the label but inserts the value as HTML. Callers must pass it escaped, as
 * `renderContacts` and the date's line do.
 */
const renderMetaLine = (label: string, value: string): string =>
  `<tr><td class="vdv-print-label">${escapeHtml(label)}</td><td class="vdv-print-value">${value}</td></tr>`

const renderContacts = (contacts: readonly Contact[]): string => contacts.map(renderContact).join(', ')

const renderContact = (contact: Contact): string => {
  // Cleaned before the comparison below, so that a stray space or direction mark does not make a
  // name differ from the same address. From here on both are HTML, ready to insert.
  const [name, address] = [contact.name, contact.address].map(text =>
    escapeHtml(stripDirectionMarks(text).trim()),
  )
  if (!name || name === address) return `<span class="vdv-print-addr">${address}</span>`
  const shownName = `<span class="vdv-print-name">${name}</span>`
  // A contact with a name but no address, such as a group, is shown by its name alone.
  return address ? `${shownName} <span class="vdv-print-addr">&lt;${address}&gt;</span>` : shownName
}

/**
 * Builds the styles for paper. Those that must win are in a layer inside the frame's: there `!important` overrides
 * the frame's own styles, and those of the message, which are in no layer.
 */
const buildPrintScaffoldCss = (surfaceColor: string, pageSize: PageSize): string => `
@page { size: ${pageSize} !important; margin: ${PAGE_MARGIN_MM}mm !important; }
/* Otherwise the margins would have another colour than the page. */
@page vdv-dark { background: ${toSafeColor(surfaceColor)} !important; }
/* The message's styles for headings and tables must not apply to the header: a long list of people could run off the sheet. */
.vdv-print-header-block {
  all: initial; display: block; margin-bottom: 20px; font-family: Aptos, Calibri, system-ui, sans-serif;
}
.vdv-print-header-block * { all: revert; }
.vdv-print-subject { margin: 0 0 10px; font-size: 22px; font-weight: 700; line-height: 1.25; letter-spacing: -0.01em; }
.vdv-print-sender { margin-bottom: 8px; font-size: 13px; line-height: 1.4; }
.vdv-print-meta { margin-bottom: 14px; border-collapse: collapse; font-size: 12px; line-height: 1.5; }
.vdv-print-meta td { padding-block: 1px; vertical-align: top; }
.vdv-print-meta .vdv-print-label { width: 1px; font-weight: 600; white-space: nowrap; }
.vdv-print-meta .vdv-print-value { padding-inline-start: 12px; }
:is(.vdv-print-subject, .vdv-print-sender, .vdv-print-value) { overflow-wrap: anywhere; }
.vdv-print-name { font-weight: 600; unicode-bidi: isolate; }
.vdv-print-addr { direction: ltr; unicode-bidi: isolate; }
.vdv-print-divider { margin: 0; border: 0; border-top: 1px solid; }
:is(video, table) { height: auto; }
table { table-layout: auto; }

@layer ${FRAME_LAYER}.print {
  /* If a part is wider than the sheet, the browser prints all smaller. Hidden, the part would be missing. */
  html, body { max-width: 100% !important; overflow: visible !important; }
  :is(img, video, table) { max-width: 100% !important; }
  img${ONLY_HEIGHT} { height: auto; max-height: attr(height px); }
  /* Word processors put their text on named pages, and the header would stay alone on the first sheet. */
  body, body * { page: auto !important; }
  ${buildColorRules(toSafeColor(surfaceColor))}
  @media print {
    html, body { height: auto !important; min-height: 0 !important; }
    html[data-theme="dark"] { print-color-adjust: exact !important; }
  }
}`

/** Builds the colours. The rules for the message use no class, so that those for the header override them. */
const buildColorRules = (surface: string): string => `
  :where(html:not([data-theme="dark"])) {
    &, body, body * { background-color: transparent !important; background-image: none !important; }
    body { color: #1a1a1a !important; }
    /* Text that is filled by a gradient background would be invisible without it. */
    body * { color: inherit !important; -webkit-text-fill-color: currentcolor !important; }
    body :any-link { color: #1a4fd6 !important; }
    .vdv-print-subject { color: #0d0f14 !important; }
    :is(.vdv-print-sender, .vdv-print-value) { color: #111827 !important; }
    .vdv-print-meta { color: #374151 !important; }
    :is(.vdv-print-label, .vdv-print-addr) { color: #6b7280 !important; }
    .vdv-print-divider { border-color: #e5e7eb !important; }
  }
  :where(html[data-theme="dark"]) {
    &, body { background: ${surface} !important; }
    body { page: vdv-dark !important; }
    .vdv-print-subject { color: #ffffff !important; }
    :is(.vdv-print-sender, .vdv-print-value) { color: #f2f2f2 !important; }
    .vdv-print-meta { color: #d6d6d6 !important; }
    :is(.vdv-print-label, .vdv-print-addr) { color: #a3a3a3 !important; }
    .vdv-print-divider { border-color: rgb(255 255 255 / 16%) !important; }
  }`

/** Formats a colour again, so that nothing else gets into the style sheet. */
const toSafeColor = (color: string): string => {
  // Only the three channels are written, so the result is opaque. A text such as `red; } * {
  // display: none }` is expected to come out as `rgb(31 31 31)`.
  const { r, g, b } = parseColor(color) ?? DEFAULT_DARK_SURFACE
  return `rgb(${r} ${g} ${b})`
}
