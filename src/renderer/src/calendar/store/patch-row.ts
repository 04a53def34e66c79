import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/**
 * Applies changes to an event. Returns the same object when it has these values already, so that nothing is redrawn.
 */
export const patchRow = (row: CalendarEvent, changes: Partial<CalendarEvent>): CalendarEvent =>
  Object.entries(changes).every(([name, value]) => Reflect.get(row, name) === value)
    ? row
    : { ...row, ...changes }
