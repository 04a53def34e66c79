import type { CalendarEvent } from '#shared/types/calendar-event.ts'

/** The key under which the pending changes of a whole series are kept. Null for an event without a series. */
export const seriesKeyOf = ({
  source,
  accountId = '',
  recurringEventId,
}: Pick<CalendarEvent, 'source' | 'accountId' | 'recurringEventId'>): string | null =>
  recurringEventId ? `${source}:${accountId}:${recurringEventId}` : null
