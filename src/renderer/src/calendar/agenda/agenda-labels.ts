// The texts of the agenda's days and events.

import { formatDigits } from '#renderer/core/formats/digits.ts'
import { getDateTimeFormat, i18n, uiLocale } from '#renderer/core/i18n/i18n.ts'
import { isValidHexColor } from '#shared/calendar/constants.ts'
import { resolveEventMeeting } from '#shared/calendar/meeting-links.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { dayOfOrdinal } from '../event/day-span.ts'
import { platformLabelFor } from '../event/description/platform-label.ts'
import { shortTime } from '../month/start-label.ts'
import type { AgendaEntry } from './agenda-items.ts'

const { t } = i18n.global

const formatDay = (ordinal: number, options: Intl.DateTimeFormatOptions): string =>
  getDateTimeFormat(uiLocale(), { ...options, timeZone: 'UTC' }).format(new Date(dayOfOrdinal(ordinal)))

type DayLabels = Readonly<{ month: string; dayNumber: string; title: string; subtitle: string }>

/** The texts of a day's heading: "Today" with the weekday, or the weekday with the distance from today. */
export const dayLabels = (ordinal: number, todayOrdinal: number): DayLabels => {
  const weekday = formatDay(ordinal, { weekday: 'long' })
  const isToday = ordinal === todayOrdinal
  return {
    month: formatDay(ordinal, { month: 'short' }),
    // `Intl` adds a word after the number in some languages, so it is not used here.
    dayNumber: formatDigits(Temporal.PlainDate.from(dayOfOrdinal(ordinal)).day),
    title: isToday ? t('calendar.agenda.today') : weekday,
    subtitle: isToday
      ? weekday
      : new Intl.RelativeTimeFormat(uiLocale(), { numeric: 'auto' }).format(ordinal - todayOrdinal, 'day'),
  }
}

export const gapLabel = (startOrdinal: number, endOrdinal: number): string => {
  const [start, end] = [startOrdinal, endOrdinal].map(ordinal =>
    formatDay(ordinal, { weekday: 'short', month: 'short', day: 'numeric' }),
  )
  return startOrdinal === endOrdinal
    ? t('calendar.agenda.gapSingle', { date: start })
    : t('calendar.agenda.gapRange', { start, end })
}

/** The start and end of an event. For an event of several days, only the time that lies on this day. */
export const timeLabels = (
  { startMs, endMs }: AgendaEntry,
  timezone: string,
): Readonly<{ start: string; end: string }> => {
  const [start, end] = [startMs, endMs].map(time => (time === undefined ? '' : shortTime(time, timezone)))
  if (start) return { start, end: end && end !== start ? end : '' }
  return { start: end ? t('calendar.agenda.until', { time: end }) : t('calendar.allDay'), end: '' }
}

/** Where the event takes place, and how many people are invited. */
export const rowMeta = (event: CalendarEvent): string => {
  const location = event.location?.trim() ?? ''
  const meeting = resolveEventMeeting(event)
  const platform = meeting ? platformLabelFor(meeting.meetingType) : ''
  const isNamed = location.toLowerCase().includes(platform.toLowerCase())
  const n = event.attendees?.length ?? 0
  return [location, isNamed ? '' : platform, n > 0 ? t('calendar.agenda.people', { n }, n) : '']
    .filter(Boolean)
    .join(' · ')
}

type Calendars = Readonly<{
  providerCalendars: readonly CalendarEntry[]
  primaryCalendarEntryFor(accountId: string): CalendarEntry | undefined
}>

/** The colour of an event in the agenda. Calendars can give a colour that is no hex colour; it is replaced. */
export const agendaAccentFor = (
  { providerEventColor, color, accountId = '', calendarId }: CalendarEvent,
  { providerCalendars, primaryCalendarEntryFor }: Calendars,
): string => {
  const listed = providerCalendars.find(entry => entry.accountId === accountId && entry.id === calendarId)
  const accent =
    providerEventColor || color || (listed?.color ?? primaryCalendarEntryFor(accountId)?.color ?? '')
  return isValidHexColor(accent) ? accent : 'var(--color-text-link)'
}
