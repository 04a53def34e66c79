// Highlights the search terms in a found text. The index finds "Muller" for "Müller" and "Lukasz" for "Łukasz", so
// letters are compared without case and accents.

import { escapeHtml } from '#shared/mail/plain-html.ts'
import { simplifyLetters } from '#shared/text/plain-letters.ts'

/** A letter stays together with the accents that follow it. */
const CHARACTERS = /\P{M}\p{M}*|\p{M}+/gu
const PLAIN = /^\p{ASCII}*$/u
/** The shortest term to highlight, in UTF-16 units: a single letter occurs nearly everywhere. */
const SHORTEST_TERM = 2
/** Limits the terms, because a whole text can be pasted. */
const MOST_TERMS = 20

type Range = Readonly<{ start: number; end: number }>

/** Splits the typed text into words, as the index does. */
export const splitIntoTerms = (query: string): readonly string[] =>
  query.replaceAll('"', ' ').split(/\s+/).filter(Boolean).slice(0, MOST_TERMS)

/** Returns the text as escaped HTML, with a `mark` around each term. Marks are never nested. */
export const highlightTerms = (text: string, terms: readonly string[]): string => {
  const characters = text.match(CHARACTERS) ?? []
  const ranges = mergeRanges(findTerms(characters, terms))
  const escaped = (start: number, end?: number) => escapeHtml(characters.slice(start, end).join(''))
  let html = ''
  let rest = 0
  for (const { start, end } of ranges) {
    html += `${escaped(rest, start)}<mark>${escaped(start, end)}</mark>`
    rest = end
  }
  return html + escaped(rest)
}

/** Returns the places of the terms as indexes of characters. The end is exclusive. */
const findTerms = (characters: readonly string[], terms: readonly string[]): readonly Range[] => {
  const wanted = new Set(
    terms
      .map(term => term.trim())
      .filter(({ length }) => length >= SHORTEST_TERM)
      .map(normalize)
      .filter(Boolean),
  )
  if (wanted.size === 0) return []
  const normalized = characters.map(normalize)
  const joined = normalized.join('')
  // One character can become several units, as the ligature "ﬁ" does.
  const characterAt = normalized.flatMap((units, index) => Array.from({ length: units.length }, () => index))

  const ranges: Range[] = []
  for (const term of wanted)
    for (let at = joined.indexOf(term); at >= 0; at = joined.indexOf(term, at + term.length))
      ranges.push({ start: characterAt[at] ?? 0, end: (characterAt[at + term.length - 1] ?? 0) + 1 })
  return ranges
}

const normalize = (text: string): string =>
  // The quick way for plain letters: each key press highlights hundreds of rows.
  PLAIN.test(text)
    ? text.toLowerCase()
    : simplifyLetters(text).normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase()

const mergeRanges = (ranges: readonly Range[]): readonly Range[] => {
  const merged: Range[] = []
  for (const range of ranges.toSorted((one, other) => one.start - other.start || one.end - other.end)) {
    const last = merged.at(-1)
    if (last && range.start <= last.end)
      merged[merged.length - 1] = { start: last.start, end: Math.max(last.end, range.end) }
    else merged.push(range)
  }
  return merged
}
