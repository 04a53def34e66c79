// People who are mentioned in the note that goes along with a forwarded message. The field holds only their names; which
// person stands behind a name is kept beside the text until that is sent.

import { cutText } from '#shared/text/cut.ts'
import type { DezarudMember } from '#shared/types/dezarud.ts'

export type CaptionMentionRef = Readonly<{
  key: string
  actorType: 'human'
  actorId: string
  displayName: string
  /** As it stands in the text. */
  displayText: string
}>

export type Caption = Readonly<{
  text: string
  /** In the order in which they were mentioned, each person once. */
  references: readonly CaptionMentionRef[]
}>

type MentionSpan = Readonly<{ start: number; end: number; reference: CaptionMentionRef }>
type CaptionSegment = Readonly<{ text: string; reference?: CaptionMentionRef }>

/** The backend takes no more. */
export const FORWARD_DEZARUD_CAPTION_MAX_CHARS = 4000

/** Scripts that put no space between words, so that anything may follow a name. */
const SPACELESS = String.raw`\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{scx=Hang}\p{scx=Thai}`
const PART_OF_WORD = new RegExp(String.raw`^(?![${SPACELESS}])[\p{L}\p{M}\p{N}_]`, 'u')

/** Nothing for a person whom the server does not name. */
export const captionMentionRefForPerson = (person: DezarudMember): CaptionMentionRef | null => {
  const { actorId } = person
  if (!actorId) return null
  const displayName = person.displayName.trim().replace(/\s+/g, ' ') || actorId
  return { key: `human:${actorId}`, actorType: 'human', actorId, displayName, displayText: `@${displayName}` }
}

/**
 * Where people are mentioned, in the order of the text. A longer name wins over one that it begins with. People of one
 * name share its places in the order in which they were mentioned; the latest stay when places have gone.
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

/** The whole text in pieces, those of mentions with their person. */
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

/** Without the people whose names no longer stand in the text. */
export const pruneCaptionMentionRefs = (caption: Caption): Caption => {
  const found = new Set(matchCaptionMentionSpans(caption).map(({ reference }) => reference.key))
  if (found.size === caption.references.length) return caption
  return { ...caption, references: caption.references.filter(({ key }) => found.has(key)) }
}

/** As the server reads it, with those who are still mentioned. A mention that the limit cuts is none any more. */
export const canonicalizeCaptionMentions = (caption: Caption): Caption => {
  const segments = captionMentionSegments(caption)
  const whole = segments.map(({ text, reference }) => (reference ? captionMentionToken(reference) : text))
  const text = cutText(whole.join(''), FORWARD_DEZARUD_CAPTION_MAX_CHARS)
  const mentioned = new Set(segments.flatMap(({ reference }) => reference ?? []))
  return { text, references: [...mentioned].filter(person => text.includes(captionMentionToken(person))) }
}

const captionMentionToken = ({ actorId }: CaptionMentionRef): string => `<@${actorId}>`
