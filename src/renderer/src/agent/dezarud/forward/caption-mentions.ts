// People who are mentioned in the note of a forwarded message. The text field contains only their names, so the people
// themselves are kept beside the text until it is sent.

import { cutText } from '#shared/text/cut.ts'
import type { DezarudMember } from '#shared/types/dezarud.ts'

export type CaptionMentionRef = Readonly<{
  key: string
  actorType: 'human'
  actorId: string
  displayName: string
  /** The name as it appears in the text. */
  displayText: string
}>

export type Caption = Readonly<{
  text: string
  /** In the order of mentioning, each person once. */
  references: readonly CaptionMentionRef[]
}>

type MentionSpan = Readonly<{ start: number; end: number; reference: CaptionMentionRef }>
type CaptionSegment = Readonly<{ text: string; reference?: CaptionMentionRef }>

/** The backend's limit. */
export const FORWARD_DEZARUD_CAPTION_MAX_CHARS = 4000

/** Scripts without spaces between words, so that any character may follow a name. */
const SPACELESS = String.raw`\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}\p{scx=Thai}`
const PART_OF_WORD = new RegExp(String.raw`^(?![${SPACELESS}])[\p{L}\p{M}\p{N}_]`, 'u')

/** Returns null for a person without an id. */
export const captionMentionRefForPerson = (person: DezarudMember): CaptionMentionRef | null => {
  const { actorId } = person
  if (!actorId) return null
  const displayName = person.displayName.trim().replace(/\s+/g, ' ') || actorId
  return { key: `human:${actorId}`, actorType: 'human', actorId, displayName, displayText: `@${displayName}` }
}

/**
 * Finds the mentions in order of the text. A longer name has priority over one that it begins with. People with the same name
 * are assigned to its places in the order of mentioning; if there are fewer places than people, the latest people stay.
 */
export const matchCaptionMentionSpans = ({ text, references }: Caption): readonly MentionSpan[] => {
  const groups = [
    ...Map.groupBy(
      references.filter(({ displayText }) => displayText.length > 1),
      reference => reference.displayText,
    ),
  ].toSorted(([one], [other]) => other.length - one.length)
  const spans: MentionSpan[] = []
  for (const [name, people] of groups) {
    const starts = findFreePlaces(text, name, spans)
    if (starts.length === 0) continue
    const latest = people.slice(-starts.length)
    for (const [index, start] of starts.entries()) {
      const reference = latest[index] ?? latest.at(-1)
      if (reference) spans.push({ start, end: start + name.length, reference })
    }
  }
  return spans.toSorted((one, other) => one.start - other.start)
}

const findFreePlaces = (text: string, name: string, taken: readonly MentionSpan[]): readonly number[] => {
  const starts: number[] = []
  let start = text.indexOf(name)
  while (start !== -1) {
    const end = start + name.length
    const isFree =
      isWholeName(text, start, end) && !taken.some(other => start < other.end && end > other.start)
    if (isFree) starts.push(start)
    start = text.indexOf(name, isFree ? end : start + 1)
  }
  return starts
}

const isWholeName = (text: string, start: number, end: number): boolean =>
  !PART_OF_WORD.test(text.charAt(start - 1)) && !PART_OF_WORD.test(text.slice(end, end + 2))

/** Splits the text into pieces. Those that are mentions include the person. */
export const captionMentionSegments = (caption: Caption): readonly CaptionSegment[] => {
  const segments: CaptionSegment[] = []
  let position = 0
  for (const { start, end, reference } of matchCaptionMentionSpans(caption)) {
    segments.push({ text: caption.text.slice(position, start) })
    segments.push({ text: caption.text.slice(start, end), reference })
    position = end
  }
  segments.push({ text: caption.text.slice(position) })
  return segments.filter(({ text }) => text)
}

/** Removes people whose names are no longer in the text. */
export const pruneCaptionMentionRefs = (caption: Caption): Caption => {
  const found = new Set(matchCaptionMentionSpans(caption).map(({ reference }) => reference.key))
  if (found.size === caption.references.length) return caption
  return { ...caption, references: caption.references.filter(({ key }) => found.has(key)) }
}

/** Writes the mentions in the server's format. A mention that the length limit cuts off is dropped. */
export const canonicalizeCaptionMentions = (caption: Caption): Caption => {
  const segments = captionMentionSegments(caption)
  const whole = segments.map(({ text, reference }) => (reference ? captionMentionToken(reference) : text))
  const text = cutText(whole.join(''), FORWARD_DEZARUD_CAPTION_MAX_CHARS)
  const mentioned = new Set(segments.flatMap(({ reference }) => reference ?? []))
  return { text, references: [...mentioned].filter(person => text.includes(captionMentionToken(person))) }
}

const captionMentionToken = ({ actorId }: CaptionMentionRef): string => `<@${actorId}>`
