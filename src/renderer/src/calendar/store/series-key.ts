import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/** Under which the pending changes of a whole series are kept. Null for an event that belongs to none. */
export const seriesKeyOf = ({
  source,
  accountId = '',
  recurringEventId,
}: Pick<CalendarEvent, 'source' | 'accountId' | 'recurringEventId'>): string | null =>
  recurringEventId ? `${source}:${accountId}:${recurringEventId}` : null
