import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/** A row that has these values already stays the same object, so that nothing is drawn anew. */
export const patchRow = (row: CalendarEvent, changes: Partial<CalendarEvent>): CalendarEvent =>
  Object.entries(changes).every(([name, value]) => Reflect.get(row, name) === value)
    ? row
    : { ...row, ...changes }
