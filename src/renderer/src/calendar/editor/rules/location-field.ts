// An event has one text for its place. The card shows the address and the link of a meeting apart.

import { detectMeetingUrl } from '#shared/calendar/meeting-links.ts'
import type { CardState, EditedEvent } from '../card-state.ts'

const SEPARATOR = ', '

/** As the field can show it: without line breaks, the words on both sides of one would become one word. */
export const inOneLine = (location: string): string => {
  const lines = location.split(/[\r\n]+/)
  if (lines.length === 1) return location
  return lines
    .map(line => line.trim().replace(/[,;]$/, ''))
    .filter(Boolean)
    .join(SEPARATOR)
}

export const splitLocation = (whole: string): Pick<EditedEvent, 'location' | 'meetingLink'> => {
  const link = detectMeetingUrl(whole)
  if (!link) return { location: inOneLine(whole), meetingLink: '' }
  const before = whole.slice(0, link.index).trim().replace(/[,;]$/, '').trim()
  const after = whole
    .slice(link.index + link.length)
    .trim()
    .replace(/^[,;]/, '')
    .trim()
  return { location: [before, after].map(inOneLine).filter(Boolean).join(SEPARATOR), meetingLink: link.url }
}

/** As the event gets it. An untouched one stays as it came. */
export const effectiveLocation = ({ edited, baseline }: CardState): string => {
  const { location, addOnlineMeeting } = edited
  // A new meeting takes the place of a link.
  if (addOnlineMeeting && !baseline.addOnlineMeeting) return location
  const meetingLink = edited.meetingLink.trim()
  const isUntouched = location === baseline.location && meetingLink === baseline.meetingLink
  if (isUntouched) return baseline.wholeLocation
  return addOnlineMeeting ? location : [location, meetingLink].filter(Boolean).join(SEPARATOR)
}
