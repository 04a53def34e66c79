// Finds and replaces the "@name" or "#channel" that is being typed into a plain text field.

export type MentionTrigger = Readonly<{
  sigil: string
  /** The place of the sigil. */
  start: number
  /** The place right after the token. */
  end: number
  /** What follows the sigil; may be empty. */
  query: string
}>

/** "@" begins agents and people, "#" channels. */
const DEFAULT_SIGILS: readonly string[] = ['@', '#']
const MAX_QUERY_LEN = 64

/** Finds the token around the caret. A sigil inside a word, as in an address, begins none. */
export const findMentionTrigger = (
  text: string,
  caret: number,
  sigils = DEFAULT_SIGILS,
): MentionTrigger | null => {
  if (caret < 1 || caret > text.length) return null
  const isSigil = (index: number) => sigils.includes(text.charAt(index))
  const isInQuery = (index: number) => !isSigil(index) && !isSpace(text.charAt(index))

  const earliestStart = caret - 1 - MAX_QUERY_LEN
  let start = caret - 1
  while (start > earliestStart && isInQuery(start)) start -= 1
  if (!isSigil(start) || (start > 0 && !isSpace(text.charAt(start - 1)))) return null

  const latestEnd = start + 1 + MAX_QUERY_LEN
  let end = caret
  while (end < text.length && isInQuery(end)) {
    end += 1
    if (end > latestEnd) return null
  }
  return { sigil: text.charAt(start), start, end, query: text.slice(start + 1, end) }
}

const isSpace = (sign: string): boolean => /\s/.test(sign)

/** Replaces the token, or removes it without a replacement. */
export const replaceMentionTrigger = (
  text: string,
  { start, end }: Pick<MentionTrigger, 'start' | 'end'>,
  replacement = '',
): Readonly<{ text: string; caret: number }> => {
  const before = text.slice(0, start) + replacement
  return { text: before + text.slice(Math.max(start, end)), caret: before.length }
}
