// An event has one text for its place. The card shows the address and the link of a meeting apart.

import { detectMeetingUrl } from '#shared/calendar/meeting-links.ts'
import type { CardState, EditedEvent } from '../card-state.ts'

const SEPARATOR = ', '

export const splitLocation = (whole: string): Pick<EditedEvent, 'location' | 'meetingLink'> => {
  const link = detectMeetingUrl(whole)
  if (!link) return { location: whole, meetingLink: '' }
  const before = whole.slice(0, link.index).trim().replace(/[,;]$/, '').trim()
  const after = whole
    .slice(link.index + link.length)
    .trim()
    .replace(/^[,;]/, '')
    .trim()
  return { location: [before, after].filter(Boolean).join(SEPARATOR), meetingLink: link.url }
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
