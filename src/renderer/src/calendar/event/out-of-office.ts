import type { AutoDecline, CalendarEvent } from '#shared/types/calendar-event.ts'

/** How far invitations are declined during an out-of-office block. The counts are those already declined. */
export type OutOfOfficeStatus =
  | Readonly<{ kind: 'none' | 'paused' }>
  | Readonly<{ kind: 'starting'; count: number }>
  | Readonly<{ kind: 'declining'; mode: Exclude<AutoDecline, 'none'>; count: number }>

/** `needsReconnect` tells of the block's mailbox: without it our server cannot decline, but the provider can. */
export const outOfOfficeStatus = (
  { outOfOffice }: Pick<CalendarEvent, 'outOfOffice'>,
  needsReconnect: boolean,
): OutOfOfficeStatus => {
  const mode = outOfOffice?.autoDecline
  if (!outOfOffice || (mode !== 'new' && mode !== 'all')) return { kind: 'none' }
  const { declineHandledBy: handler, declinedCount: count, baselineComplete } = outOfOffice
  if (!handler) return { kind: 'none' }
  const isOurs = handler === 'vedovud'
  if (handler === 'paused' || (isOurs && needsReconnect)) return { kind: 'paused' }
  // Our server first notes which invitations are old.
  return mode === 'new' && isOurs && !baselineComplete
    ? { kind: 'starting', count }
    : { kind: 'declining', mode, count }
}
