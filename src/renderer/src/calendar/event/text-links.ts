// Plain text of an event, cut into what is drawn as text, as a link, and as a meeting to join.

import { findReaderLinks } from '#renderer/core/html/link-detection.ts'
import { findMeetingUrls, type MeetingMatch } from '#shared/calendar/meeting-links.ts'

/** Joined together, the values are the text again. */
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

/** The places come in the order of the text and never overlap. */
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
