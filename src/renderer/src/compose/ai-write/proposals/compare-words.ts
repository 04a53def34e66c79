import { compareLists, type Stretch } from './compare-lists.ts'

/** Counts how many characters are the same from the start, and how many of the others from the end. */
export const countSameEnds = (text: string, other: string): Readonly<{ start: number; end: number }> => {
  const shorter = Math.min(text.length, other.length)
  let start = 0
  while (start < shorter && text[start] === other[start]) start++
  let end = 0
  while (end < shorter - start && text[text.length - 1 - end] === other[other.length - 1 - end]) end++
  return { start, end }
}

/** Finds the words that differ. Null when `timeLeft` gets to 0, in milliseconds. */
export const compareWords = (
  before: string,
  after: string,
  segmenter: Intl.Segmenter,
  timeLeft: () => number,
): readonly Stretch<string>[] | null => {
  // Cutting a text into words takes longer than comparing them, so what is the same at both ends is not cut.
  const start = findWordEnd(before, after, countSameEnds(before, after).start)
  const [oldRest, newRest] = [before.slice(start), after.slice(start)]
  const end = countSameWordsAtEnd(oldRest, newRest)
  const old = cutWords(oldRest.slice(0, oldRest.length - end), segmenter, timeLeft)
  const current = cutWords(newRest.slice(0, newRest.length - end), segmenter, timeLeft)
  const stretches =
    old &&
    current &&
    compareLists(old, current, {
      isSame: (one, other) => one === other,
      keysOf: word => [word],
      timeoutMs: timeLeft(),
    })
  return stretches && [keep(before.slice(0, start)), ...stretches, keep(after.slice(after.length - end))]
}

const keep = (text: string): Stretch<string> => ({
  removed: [],
  added: [],
  kept: text ? [{ old: text, current: text }] : [],
})

/** The last end of a word up to a place before which both texts are the same. */
const findWordEnd = (text: string, other: string, from: number): number => {
  for (let at = from; at > 0; at--) if (isWordEnd(text, at) && isWordEnd(other, at)) return at
  return 0
}

const countSameWordsAtEnd = (text: string, other: string): number => {
  for (let count = countSameEnds(text, other).end; count > 0; count--)
    if (isWordEnd(text, text.length - count) && isWordEnd(other, other.length - count)) return count
  return 0
}

/** Whether a word ends here. No segment goes on from a word to the blank behind it, in any script. */
const isWordEnd = (text: string, at: number): boolean => text[at] === ' ' && !/\s/.test(text[at - 1] ?? '')

const cutWords = (
  text: string,
  segmenter: Intl.Segmenter,
  timeLeft: () => number,
): readonly string[] | null => {
  // Latin text does without the segmenter, which takes long to start.
  if (/^[\p{Script=Latin}\d ]*$/u.test(text)) return text.match(/ +|[^ ]+/g) ?? []
  const words: string[] = []
  for (const { segment } of segmenter.segment(text)) {
    // Asking for the time at each word would take longer than cutting it.
    if (words.length % 500 === 0 && timeLeft() === 0) return null
    words.push(segment)
  }
  return words
}
