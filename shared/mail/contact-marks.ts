// The coloured letter that stands in for a contact's picture. The same contact always has the same.

const COLORS = [
  '#2563eb',
  '#06b6d4',
  '#10b981',
  '#84cc16',
  '#f59e0b',
  '#ef4444',
  '#ec4899',
  '#8b5cf6',
] as const

const HASH_BASE = 31
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u
/** A Latin letter without a combining mark after it. */
const PLAIN_LETTER = /^\p{Script=Latin}(?![^ -~\p{Script=Latin}])/u
let characters: Intl.Segmenter | undefined

export const colorOfContact = (key: string): string => {
  let hash = 0
  for (const character of key) hash = (hash * HASH_BASE + (character.codePointAt(0) ?? 0)) | 0
  return COLORS[Math.abs(hash % COLORS.length)] ?? COLORS[0]
}

/**
 * Returns the first letter of a name with its marks, as people see it. Another sign, such as an emoji,
 * serves only where there is no letter.
 */
export const initialOfName = (name: string): string => {
  const text = name.trim()
  // Finds most letters without a segmenter, which is slow to make and to use: each line of a list asks for
  // one.
  const [plainLetter] = PLAIN_LETTER.exec(text) ?? []
  if (plainLetter) return plainLetter.toUpperCase()
  const letterAt = text.search(LETTER_OR_DIGIT)
  characters ??= new Intl.Segmenter(undefined, { granularity: 'grapheme' })
  const [first] = characters.segment(letterAt > 0 ? text.slice(letterAt) : text)
  return first?.segment.toUpperCase() ?? ''
}
