import type { QorcalAction } from '#shared/agent/calendar-action-file.ts'

/** Selects what the user writes in first. An out-of-office block has no guests. */
export const selectFirstField = (
  { attendeeForward, forwardCopy, eventType }: QorcalAction,
  startsWithGuests = false,
): string =>
  eventType !== 'out_of_office' && (startsWithGuests || attendeeForward || forwardCopy)
    ? '.guests input'
    : 'input'
