// Splits an event's location into an address and a meeting link, which the card shows separately, and joins them
// again.

import { detectMeetingUrl } from '#shared/calendar/meeting-links.ts'
import type { CardState, EditedEvent } from '../card-state.ts'

const SEPARATOR = ', '

/** Joins the lines of a location. The text field would drop the line breaks, and join the words around them. */
export const joinLines = (location: string): string => {
  const lines = location.split(/[\r\n]+/)
  if (lines.length === 1) return location
  return lines
    .map(line => line.trim().replace(/[,;]$/, ''))
    .filter(Boolean)
    .join(SEPARATOR)
}

export const splitLocation = (whole: string): Pick<EditedEvent, 'location' | 'meetingLink'> => {
  const link = detectMeetingUrl(whole)
  if (!link) return { location: joinLines(whole), meetingLink: '' }
  const before = whole.slice(0, link.index).trim().replace(/[,;]$/, '').trim()
  const after = whole
    .slice(link.index + link.length)
    .trim()
    .replace(/^[,;]/, '')
    .trim()
  return { location: [before, after].map(joinLines).filter(Boolean).join(SEPARATOR), meetingLink: link.url }
}

/** The location to save. If the user has not changed it, it stays exactly as it was. */
export const effectiveLocation = ({ edited, baseline }: CardState): string => {
  const { location, addOnlineMeeting } = edited
  // A new online meeting replaces a link.
  if (addOnlineMeeting && !baseline.addOnlineMeeting) return location
  const meetingLink = edited.meetingLink.trim()
  const isUntouched = location === baseline.location && meetingLink === baseline.meetingLink
  if (isUntouched) return baseline.wholeLocation
  return addOnlineMeeting ? location : [location, meetingLink].filter(Boolean).join(SEPARATOR)
}
