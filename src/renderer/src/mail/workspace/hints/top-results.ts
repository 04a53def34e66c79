// Selects the messages that a search most likely means: those whose sender or subject has every word of the search.

import { firstOfEach } from '#shared/first-of-each.ts'
import { bareAddressOf } from '#shared/mail/addresses.ts'
import { hasCjkCharacters, indexedWords, isGrowingPiece, splitQuery } from '#shared/mail/index-words.ts'
import { compareTexts } from '#shared/text/compare.ts'
import type { EmailRow } from '#shared/types/email.ts'

const LIST_SEARCH_TOP_RESULTS_MAX = 3

type QueryWord = Readonly<{
  raw: string
  tokens: readonly string[]
  cjk: boolean
  /** True for a word that the user may still be typing: it only has to match the beginning of a word. */
  prefix: boolean
}>

type Field = Readonly<{ text: string; tokens: readonly string[] }>

/** Returns the best matches in the order of their rank, at most one of each conversation. */
export const pickTopSearchResults = (
  term: string,
  rows: readonly EmailRow[],
  maximum = LIST_SEARCH_TOP_RESULTS_MAX,
): readonly EmailRow[] => {
  const words = parseQuery(term)
  if (words.length === 0 || maximum <= 0) return []
  const matches = rows.flatMap(email => {
    const score = scoreEmail(email, words)
    return score === null ? [] : { email, score }
  })
  const sorted = matches
    .toSorted((one, other) => other.score - one.score || compareTexts(other.email.date, one.email.date))
    .map(({ email }) => email)
  const ranked = firstOfEach(sorted, conversationKeyOf)
  // Prefer messages of different senders.
  const picked = [...new Set([...firstOfEach(ranked, senderKeyOf), ...ranked])].slice(0, maximum)
  return ranked.filter(email => picked.includes(email))
}

export const parseQuery = (term: string): readonly QueryWord[] =>
  splitQuery(term.toLowerCase())
    .map((raw, index, pieces) => ({
      raw,
      tokens: indexedWords(raw),
      cjk: hasCjkCharacters(raw),
      prefix: isGrowingPiece(pieces, index),
    }))
    .filter(({ tokens }) => tokens.length > 0)

export const wordMatchesField = ({ raw, tokens, cjk, prefix }: QueryWord, field: Field): boolean => {
  if (cjk) return field.text.includes(raw)
  const last = tokens.length - 1
  return field.tokens.some((_, start) =>
    tokens.every((token, index) => {
      const found = field.tokens[start + index]
      return prefix && index === last ? found?.startsWith(token) : found === token
    }),
  )
}

/** Counts the words that match the sender. Null when a word matches neither sender nor subject. */
const scoreEmail = ({ from, subject }: EmailRow, words: readonly QueryWord[]): number | null => {
  const [sender, title] = [toField(from ?? ''), toField(subject)]
  const senderWords = words.filter(word => wordMatchesField(word, sender))
  const isMatch = words.every(word => senderWords.includes(word) || wordMatchesField(word, title))
  return isMatch ? senderWords.length : null
}

const toField = (text: string): Field => ({ text: text.toLowerCase(), tokens: indexedWords(text) })

const conversationKeyOf = ({ conversationId, threadId, id }: EmailRow): string =>
  conversationId || threadId || id

const senderKeyOf = ({ from }: EmailRow): string => bareAddressOf(from) || (from ?? '').trim().toLowerCase()
