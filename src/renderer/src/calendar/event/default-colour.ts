import { isValidHexColor } from '#shared/calendar/constants.ts'
import type { CalendarEvent, EventKind } from '#shared/types/calendar-event.ts'

const COLOURS: Readonly<Partial<Record<EventKind, string>>> = {
  focus: '#7C5BEA',
  pending: '#E07856',
  confirmed: '#10A37F',
  personal: '#E8A33D',
}

/**
 * The colour of the event or of its calendar. Values that are not hex colours are ignored: in a style, they could load
 * a picture.
 */
export const givenColorOf = ({
  providerEventColor,
  color,
}: Pick<CalendarEvent, 'providerEventColor' | 'color'>): string | undefined =>
  [providerEventColor, color].find(colour => colour && isValidHexColor(colour))

/** The colour in which the views draw an event. Without a given colour, the kind of event decides. */
export const defaultColorFor = (event: CalendarEvent): string =>
  givenColorOf(event) ?? COLOURS[event.kind] ?? (event.source === 'outlook' ? '#3D8BFD' : '#5B6CFF')
