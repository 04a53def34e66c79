import { isValidHexColor } from '#shared/calendar/constants.ts'
import type { CalendarEvent, EventKind } from '#shared/types/calendar-event.ts'

const COLOURS: Readonly<Partial<Record<EventKind, string>>> = {
  focus: '#7C5BEA',
  pending: '#E07856',
  confirmed: '#10A37F',
  personal: '#E8A33D',
}

/** Its own, or that of its calendar. What calendars call a colour need not be one, and could load a picture. */
export const givenColorOf = ({
  providerEventColor,
  color,
}: Pick<CalendarEvent, 'providerEventColor' | 'color'>): string | undefined =>
  [providerEventColor, color].find(colour => colour && isValidHexColor(colour))

/** In which the views draw an event. Where it was given none, its kind decides. */
export const defaultColorFor = (event: CalendarEvent): string =>
  givenColorOf(event) ?? COLOURS[event.kind] ?? (event.source === 'outlook' ? '#3D8BFD' : '#5B6CFF')
