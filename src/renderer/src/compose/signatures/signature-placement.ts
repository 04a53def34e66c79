// Adds the signature and the promotional line to the part of a body that the user writes, once, and removes them again.
// Those inside a quoted message are older words and stay.

import { parseCanonicalInert } from '#renderer/core/html/canonical-parse.ts'
import { matchesSelector, removeElement, selectAll } from '#renderer/core/html/dom-access.ts'
import { normalizeEditorHtml } from '#renderer/core/html/editor-html.ts'
import type { ComposerMode } from '#shared/types/compose.ts'
import { EMPTY_LINE, endsWithEmptyLines } from '../body/empty-lines.ts'
import { findQuoteBoundary, hasQuoteAnchor, isQuotedNode } from '../body/quote-boundary.ts'
import { removeBrokenBoxes } from '../pictures/broken-box.ts'
import { isPromoLineText, PROMO_LINE_ATTRIBUTE, SIGNATURE_ID } from './signature-marks.ts'

/** How to find such a block. Most bodies do not match `hint`, and need not be parsed. */
type Marker = Readonly<{ selector: string; hint: RegExp }>

/** Earlier versions wrote the class `email-signature`. */
const SIGNATURE: Marker = {
  selector: `#${SIGNATURE_ID}, .email-signature`,
  hint: /vedovud-signature|email-signature/,
}
const PROMO_LINE: Marker = {
  selector: `[${PROMO_LINE_ATTRIBUTE}="1"]`,
  hint: /data-vdv-sig/i,
}

const NON_TEXT_CONTENT =
  'img, svg, video, audio, canvas, object, embed, table, hr, [data-cid], [data-pending-id]'

/** The block for a signature's HTML, which may come from another mail program. Empty for an empty signature. */
export const wrapSignature = (content: string): string => {
  const safe = normalizeEditorHtml(content)
  return safe.trim() ? `<div id="${SIGNATURE_ID}">${safe}</div>` : ''
}

/** The user's own signature in the editor itself, and not in a quote. */
export const findSignature = (editor: Element): Element | undefined => {
  const signatures = listActive(editor, SIGNATURE)
  return signatures.find(({ id }) => id === SIGNATURE_ID) ?? signatures[0]
}

/** The blocks in the editor itself that the user has not written: signature and promotional line. */
export const listSignatureBlocks = (editor: Element): readonly Element[] =>
  [SIGNATURE, PROMO_LINE].flatMap(marker => listActive(editor, marker))

/** All signatures, also quoted ones. */
export const listAllSignatures = (root: Element): readonly Element[] =>
  selectAll(root, `${SIGNATURE.selector}, ${PROMO_LINE.selector}`).filter(isSignature)

/**
 * Removes the marks from the signature of a pasted mail. As a second signature of this message it would be removed
 * together with what is written in it.
 */
export const unmarkSignatures = (pasted: Element): void => {
  for (const element of selectAll(pasted, SIGNATURE.selector)) {
    if (element.id === SIGNATURE_ID) element.removeAttribute('id')
    element.classList.remove('email-signature')
  }
}

export const bodyAlreadyHasSignature = (body: string): boolean => hasActiveMarker(body, SIGNATURE)
export const bodyAlreadyHasPromoSignature = (body: string): boolean => hasActiveMarker(body, PROMO_LINE)

export const stripSignature = (body: string): string => stripActiveMarkers(body, SIGNATURE)
export const stripPromoSignature = (body: string): string => stripActiveMarkers(body, PROMO_LINE)

export const injectSignatureForMode = (mode: ComposerMode, body: string, signatureHtml: string): string => {
  if (!signatureHtml || mode === 'draft' || bodyAlreadyHasSignature(body)) return body
  const gap = mode === 'new' ? 1 : 2
  return (
    insertAboveQuote(mode, body, signatureHtml) ??
    body + (endsWithEmptyLines(body, gap) ? '' : EMPTY_LINE.repeat(gap)) + signatureHtml
  )
}

/** Adds the promotional line. Call it after `injectSignatureForMode`, so that the line follows the signature. */
export const injectPromoSignatureForMode = (mode: ComposerMode, body: string, promoHtml: string): string => {
  if (!promoHtml || mode === 'draft' || bodyAlreadyHasPromoSignature(body)) return body
  const placed = insertAboveQuote(mode, body, promoHtml)
  if (placed !== null) return placed
  return (mode === 'new' && lacksLineToWriteIn(body) ? EMPTY_LINE : body) + promoHtml
}

/**
 * Replaces the signature by one that the user picks, also in a reopened draft. Empty HTML only removes the present one.
 */
export const manualReplaceSignature = (mode: ComposerMode, body: string, signatureHtml: string): string => {
  const stripped = stripSignature(body)
  return injectSignatureForMode(manualSignatureMode(mode, stripped), stripped, signatureHtml)
}

/**
 * Moves what the user has written out of the signature's block, so that it stays. Text that is typed right above or
 * below the signature lands in that block.
 */
export const releaseWrittenLines = (body: string, signatures: readonly string[]): string => {
  const root = parseCanonicalInert(body)
  const signature = findSignature(root)
  if (!signature) return body
  const halves = listSignatureHalves(signature)
  // The name of a picture that cannot be shown is not written by the user.
  halves.forEach(removeBrokenBoxes)
  // Many signatures were pasted with one element around them, which then holds the written lines too.
  let holder = signature
  while (holder.childNodes.length === 1 && holder.firstElementChild) holder = holder.firstElementChild
  const lines = halves.length > 1 ? halves : [...holder.childNodes]
  const texts = signatures.map(content => compactTextOf(parseCanonicalInert(content)))
  const own = findSignatureLines(lines, texts)
  // A signature that was changed inside is replaced as a whole.
  if (!own) return body
  const above = lines.slice(0, own.start)
  const below = lines.slice(own.end)
  if (halves.length > 1) for (const half of [...above, ...below]) (half as Element).removeAttribute('id')
  else {
    signature.before(...above)
    signature.after(...below)
  }
  return root.innerHTML
}

/** Lists the parts of a signature. Enter in one without paragraphs splits its block, and each half has the mark. */
export const listSignatureHalves = (signature: Element): readonly Element[] => {
  const halves = [signature]
  for (let next = signature.nextElementSibling; next?.id === SIGNATURE_ID; next = next.nextElementSibling)
    halves.push(next)
  return halves
}

const findSignatureLines = (lines: readonly Node[], texts: readonly string[]) => {
  const written = lines.map(({ textContent }) => compactText(textContent ?? ''))
  for (const start of lines.keys()) {
    let text = ''
    let end = 0
    for (let next = start; next < lines.length; next++) {
      text += written[next]
      if (texts.includes(text) && (text || lines.slice(start, next + 1).some(hasNonText))) end = next + 1
    }
    if (end > 0) return { start, end }
  }
  return null
}

/** Whether a line shows something that is no text. */
export const hasNonText = (line: Node): boolean =>
  line instanceof Element && (line.matches(NON_TEXT_CONTENT) || line.querySelector(NON_TEXT_CONTENT) !== null)

const compactTextOf = ({ textContent }: Element): string => compactText(textContent)
const compactText = (text: string): string => text.replace(/\s+/g, '')

/** The mode by which a reopened draft is signed. It depends on what the draft is: an answer or a new message. */
export const manualSignatureMode = (mode: ComposerMode, body: string): ComposerMode => {
  if (mode !== 'draft') return mode
  return hasQuoteAnchor(body) ? 'reply' : 'new'
}

/** The body for a comparison: without any signature, quoted ones too, and written in one form. */
export const stripSignaturesForEvidence = (body: string): string => {
  const root = parseCanonicalInert(body)
  listAllSignatures(root).forEach(removeElement)
  return root.innerHTML
}

export const _hasNonTextContent = (body: string): boolean =>
  parseCanonicalInert(body).querySelector(NON_TEXT_CONTENT) !== null

const lacksLineToWriteIn = (body: string): boolean =>
  parseCanonicalInert(body).textContent.trim() === '' &&
  !_hasNonTextContent(body) &&
  !endsWithEmptyLines(body, 1) &&
  !bodyAlreadyHasSignature(body)

/** Inserts a block above the quote. Null when the block belongs at the end of the body. */
const insertAboveQuote = (mode: ComposerMode, body: string, html: string): string | null => {
  const root = parseCanonicalInert(body)
  const boundary = findQuoteBoundary(root)
  // A new message is signed at its end, unless that is quoted: a block there would never be found again.
  if (!boundary || (mode === 'new' && boundary.kind === 'foreign_container')) return null
  Element.prototype.before.call(boundary.element, ...parseCanonicalInert(html).childNodes)
  return root.innerHTML
}

const hasActiveMarker = (body: string, marker: Marker): boolean =>
  marker.hint.test(body) && listActive(parseCanonicalInert(body), marker).length > 0

const stripActiveMarkers = (body: string, marker: Marker): string => {
  if (!marker.hint.test(body)) return body
  const root = parseCanonicalInert(body)
  listActive(root, marker).forEach(removeElement)
  return root.innerHTML
}

const listActive = (root: Element, { selector }: Marker): Element[] => {
  const boundary = findQuoteBoundary(root)
  return selectAll(root, selector).filter(
    element => !isQuotedNode(element, boundary, root) && isSignature(element),
  )
}

const isSignature = (element: Element): boolean =>
  matchesSelector(element, SIGNATURE.selector) ||
  isPromoLineText(Reflect.get(Node.prototype, 'textContent', element) ?? '')
