import type { CalendarEvent, EventKind } from '#shared/types/calendar-event.ts'

const COLOURS: Readonly<Partial<Record<EventKind, string>>> = {
  focus: '#7C5BEA',
  pending: '#E07856',
  confirmed: '#10A37F',
  personal: '#E8A33D',
}

/** In which the views draw an event: its own colour, that of its calendar, or one for its kind. */
export const defaultColorFor = ({ providerEventColor, color, kind, source }: CalendarEvent): string =>
  providerEventColor || color || (COLOURS[kind] ?? (source === 'outlook' ? '#3D8BFD' : '#5B6CFF'))
