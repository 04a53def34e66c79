// Turns the names of attachments in quoted headers into links, where a name fits exactly one file of the
// conversation. The rest of the HTML is not changed.

import { escapeHtml, isPlainTextContent } from '#shared/mail/plain-html.ts'
import { ATTACHMENT_LABEL } from './attachment-labels.ts'
import { type DecodedRun, decodeRun, textRunsOf } from './text-runs.ts'

export const QUOTED_ATTACHMENT_LINK_PREFIX = 'vedovud-thread-file:'
/**
 * Holds the file's index in the returned `links`, so that an anchor leads back to its candidate.
 */
const INDEX_ATTRIBUTE = 'data-vdv-thread-file'

/**
 * Without an end tag within this many characters after the label, the row ends there.
 */
const SEGMENT_LIMIT = 8000
/** Matches the end of a header row. The end of a cell does not count: label and names may be in two cells. */
const SEGMENT_END = /<\/?(?:br|hr|p|tr|li|table|blockquote)[\s/>]|<\/div\s*>/i
/**
 * Brackets are missing here because an opening one may only follow a name, as in `plan.pdf (2 KB)`
 * written without the space.
 */
const SEPARATOR = /[\s,;:<>"'，；、：،]/
const TOKEN = /[^\s,;:<>"'，；、：،]+/g
const SIZE_OPENER = /[([（]/
/**
 * An extension starts with a letter, so that `1.25` is no file name. `7z` starts with a digit and
 * needs its own alternative.
 */
const FILE_NAME = /^.+\.[a-z][a-z\d]{0,7}$|^.+\.7z$/i

export type ThreadFileCandidate = Readonly<{
  messageId: string
  attachment: Readonly<{ id?: string | null; filename?: string | null }>
}>

export type QuotedAttachmentLinks<Candidate> = Readonly<{
  html: string
  /** The linked files, each once, in the order of their first links. */
  links: readonly Candidate[]
  labelCount: number
  /** The number of names in attachment rows that look like files and got no link. */
  unresolvedCount: number
}>

export type QuotedAttachmentLink = Readonly<{
  openMessageId: string
  messageId: string
  attachmentId: string
}>

/**
 * The positions count in the decoded text, not in the HTML. `end` is exclusive.
 */
type Hit<Candidate> = Readonly<{ start: number; end: number; candidate: Candidate }>

/**
 * Copies the HTML piece by piece and inserts only the tags around each name, whose raw spelling is
 * kept. For each label it searches the text runs up to the end of the row.
 */
export const linkQuotedAttachments = <Candidate extends ThreadFileCandidate>(
  html: string | null | undefined,
  candidates: readonly Candidate[] | null | undefined,
  openMessageId: string | null | undefined,
): QuotedAttachmentLinks<Candidate> => {
  if (!html || !openMessageId || !candidates?.length || isPlainTextContent(html)) {
    return { html: html ?? '', links: [], labelCount: 0, unresolvedCount: 0 }
  }
  const names = linkableByName(candidates)
  const links: Candidate[] = []
  let labelCount = 0
  let unresolvedCount = 0
  let output = ''
  let copiedTo = 0
  let rowEnd = 0
  const runs = textRunsOf(html)

  for (const [position, run] of runs.entries()) {
    for (const label of run.raw.matchAll(ATTACHMENT_LABEL)) {
      const rowStart = run.start + label.index + label[0].length
      // A label within a row that was already searched is skipped. Otherwise its names would be
      // linked and counted twice.
      if (rowStart <= rowEnd) continue
      labelCount++
      rowEnd = findRowEnd(html, rowStart)
      // Starts in the label's own run and goes on, as in `<b>Attachments:</b> plan.pdf` the names
      // are in the next one.
      for (let next = position, text = runs[next]; text && text.start < rowEnd; text = runs[++next]) {
        // The first run is cut after the label, later ones start at their beginning.
        const start = Math.max(text.start, rowStart)
        const decoded = decodeRun({ start, raw: text.raw.slice(start - text.start, rowEnd - text.start) })
        const hits = findHits(decoded.text, names)
        unresolvedCount += countUnresolved(decoded.text, hits)
        for (const hit of hits) {
          // Add the file before `indexOf` is called below, so that the index is never -1.
          if (!links.includes(hit.candidate)) links.push(hit.candidate)
          const [from, to] = locateHit(decoded, hit)
          const anchor = buildAnchorTag(openMessageId, hit.candidate, links.indexOf(hit.candidate))
          output += `${html.slice(copiedTo, from)}${anchor}${html.slice(from, to)}</a>`
          copiedTo = to
        }
      }
    }
  }
  return { html: output + html.slice(copiedTo), links, labelCount, unresolvedCount }
}

/**
 * Returns null unless there are three parts that can be decoded and are not empty.
 */
export const parseQuotedAttachmentHref = (href: string): QuotedAttachmentLink | null => {
  if (!href.startsWith(QUOTED_ATTACHMENT_LINK_PREFIX)) return null
  // Split before decoding: a slash within an id is still written as `%2F` here.
  const parts = href.slice(QUOTED_ATTACHMENT_LINK_PREFIX.length).split('/')
  if (parts.length !== 3) return null
  try {
    const [openMessageId, messageId, attachmentId] = parts.map(decodeURIComponent)
    return openMessageId && messageId && attachmentId ? { openMessageId, messageId, attachmentId } : null
  } catch {
    return null
  }
}

/** Lists the names that fit exactly one file, the longest first. */
const linkableByName = <Candidate extends ThreadFileCandidate>(candidates: readonly Candidate[]) =>
  [...Map.groupBy(candidates, ({ attachment }) => attachment.filename?.trim() ?? '')]
    .flatMap(([name, [candidate, namesake]]) =>
      name && candidate?.attachment.id && !namesake ? [{ name, candidate }] : [],
    )
    .sort((first, second) => second.name.length - first.name.length)

const findRowEnd = (html: string, start: number): number => {
  const segment = html.slice(start, start + SEGMENT_LIMIT)
  return start + (SEGMENT_END.exec(segment)?.index ?? segment.length)
}

/**
 * Expects the longest names first, as the first hit keeps its place. In ` old plan.pdf` the long
 * name takes 1 to 13, so `plan.pdf` at 5 is dropped.
 */
const findHits = <Candidate>(
  text: string,
  names: readonly Readonly<{ name: string; candidate: Candidate }>[],
): Hit<Candidate>[] => {
  const hits: Hit<Candidate>[] = []
  for (const { name, candidate } of names) {
    for (let start = text.indexOf(name); start >= 0; start = text.indexOf(name, start + 1)) {
      const end = start + name.length
      // The start and end of the text count as separators.
      const [before, after] = [text[start - 1] ?? ' ', text[end] ?? ' ']
      const standsAlone = SEPARATOR.test(before) && (SEPARATOR.test(after) || SIZE_OPENER.test(after))
      if (standsAlone && !hits.some(hit => hit.start < end && start < hit.end))
        hits.push({ start, end, candidate })
    }
  }
  // Back to the order of the text, as the caller copies the HTML from front to back.
  return hits.sort((first, second) => first.start - second.start)
}

/**
 * Cuts a token at its first bracket, so `plan.pdf(2` counts as `plan.pdf`. Tokens that begin
 * inside a hit are left out, such as the second word of `old plan.pdf`.
 */
const countUnresolved = (text: string, hits: readonly Hit<unknown>[]): number =>
  [...text.matchAll(TOKEN)].filter(
    ({ 0: token, index }) =>
      FILE_NAME.test(token.split(SIZE_OPENER, 1).join('')) &&
      !hits.some(hit => hit.start <= index && index < hit.end),
  ).length

/**
 * For the raw text `R&amp;D.xlsx` the decoded hit 0 to 8 becomes 0 to 12, as the reference takes
 * five characters instead of one.
 */
const locateHit = ({ start, rawOffsets }: DecodedRun, hit: Hit<unknown>): [from: number, to: number] => [
  start + (rawOffsets[hit.start] ?? 0),
  start + (rawOffsets[hit.end] ?? 0),
]

const buildAnchorTag = (
  openMessageId: string,
  { messageId, attachment }: ThreadFileCandidate,
  index: number,
) => {
  // Encoding each id on its own leaves exactly two slashes, on which `parseQuotedAttachmentHref`
  // relies.
  const path = [openMessageId, messageId, attachment.id ?? ''].map(encodeURIComponent).join('/')
  return `<a href="${escapeHtml(QUOTED_ATTACHMENT_LINK_PREFIX + path)}" ${INDEX_ATTRIBUTE}="${index}">`
}
