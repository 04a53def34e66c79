import type { QorcalAction } from '#shared/agent/calendar-action-file.ts'

/** CSS selector of the field that the user fills in first. An absence has no guests. */
export const selectFirstField = (
  { attendeeForward, forwardCopy, eventType }: QorcalAction,
  startsWithGuests = false,
): string =>
  eventType !== 'out_of_office' && (startsWithGuests || attendeeForward || forwardCopy)
    ? '.guests input'
    : 'input'
