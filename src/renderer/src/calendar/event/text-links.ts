// Splits the plain text of an event into text, links, and meetings to join.

import { findReaderLinks } from '#renderer/core/html/link-detection.ts'
import { findMeetingUrls, type MeetingMatch } from '#shared/calendar/meeting-links.ts'

/** Joined together, the values give the original text. */
export type MeetingTextToken =
  | Readonly<{ type: 'text'; value: string }>
  | Readonly<{ type: 'link'; value: string; href: string }>
  | Readonly<{ type: 'meeting'; value: string; meeting: MeetingMatch }>

type Place = Readonly<{ index: number; length: number }>
type Text = string | null | undefined

export const linkifyText = (text: Text): readonly MeetingTextToken[] =>
  cutAt(text, findReaderLinks(text ?? ''), toText, ({ text: value, href }) => ({ type: 'link', value, href }))

export const tokenizeMeetingText = (text: Text): readonly MeetingTextToken[] =>
  cutAt(text, findMeetingUrls(text), linkifyText, (meeting, value) => ({ type: 'meeting', value, meeting }))

const toText = (value: string): readonly MeetingTextToken[] => (value ? [{ type: 'text', value }] : [])

/** Splits the text at the given places, which are in order and do not overlap. */
const cutAt = <Found extends Place>(
  text: Text,
  places: readonly Found[],
  readRest: (rest: string) => readonly MeetingTextToken[],
  readFound: (found: Found, value: string) => MeetingTextToken,
): readonly MeetingTextToken[] => {
  const whole = text ?? ''
  const tokens: MeetingTextToken[] = []
  let end = 0
  for (const found of places) {
    const { index, length } = found
    tokens.push(...readRest(whole.slice(end, index)), readFound(found, whole.slice(index, index + length)))
    end = index + length
  }
  return [...tokens, ...readRest(whole.slice(end))]
}
