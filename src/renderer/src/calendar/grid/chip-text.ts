// The texts of an event's chip in the calendar views.

import { formatDigits } from '#renderer/core/formats/digits.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { writtenTitle } from '#shared/calendar/event-title.ts'
import { personLabel } from '#shared/mail/recipients.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { resolveEventRole } from '../event/event-permissions.ts'
import { clockLabel } from './clock-label.ts'
import type { ColleagueChipLabel } from './person-columns.ts'
import type { GridDay, TimedEventSegment } from './segments.ts'

const { t } = i18n.global

const KIND_MARKS: Readonly<Partial<Record<CalendarEvent['kind'], string>>> = { pending: '✦', confirmed: '✓' }

export const titleOf = ({ title }: Pick<CalendarEvent, 'title'>): string =>
  writtenTitle(title).trim() || t('calendar.noTitle')

/** The title, marked if the assistant has proposed or confirmed the event. */
export const titleLine = (event: CalendarEvent): string =>
  [KIND_MARKS[event.kind], titleOf(event)].filter(Boolean).join(' ')

/** Some calendars mark a cancelled event only in its title. */
export const isCancelled = ({ status, title }: CalendarEvent): boolean =>
  status === 'cancelled' || /^cancell?ed/i.test(title)

/** The organiser's name. Empty for the user's own events. */
export const organiserLabel = (event: CalendarEvent): string =>
  ['organizer', 'personal'].includes(resolveEventRole(event))
    ? ''
    : personLabel(event.organizerName, event.organizerEmail)

/** Describes an event to screen readers, such as "Planning, 9 AM – 10:30 AM". */
export const describeTimed = ({
  ev,
  startHour,
  endHour,
}: Pick<TimedEventSegment, 'ev' | 'startHour' | 'endHour'>): string => {
  const [start, end] = [clockLabel(startHour), clockLabel(endHour)]
  return `${titleOf(ev)}, ${endHour > startHour ? t('calendar.dragRange', { start, end }) : start}`
}

/** A day such as "Wed 8", as it stands above its column. */
export const dayLabel = ({ labelKey, dayNum }: GridDay): string => `${t(labelKey)} ${formatDigits(dayNum)}`

/**
 * The tooltip of a chip. For a colleague's event it also names the colleague, and says whether that calendar is only a
 * preview.
 */
export const chipTitle = (
  event: CalendarEvent,
  baseTitle?: string,
  colleague?: ColleagueChipLabel,
  isPreview = false,
): string | undefined => {
  if (!colleague) return baseTitle
  const { name, freeBusy } = colleague
  const title = freeBusy ? t('calendar.others.busyChipTitle', { name }) : `${titleOf(event)}\n${name}`
  return isPreview ? `${title} · ${t('calendar.others.previewBadge')}` : title
}
