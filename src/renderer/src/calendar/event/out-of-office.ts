import type { AutoDecline, CalendarEvent } from '#shared/types/calendar-event.ts'

/** What happens to invitations during an out-of-office block. `count` is the number already declined. */
export type OutOfOfficeStatus =
  | Readonly<{ kind: 'none' | 'paused' }>
  | Readonly<{ kind: 'starting'; count: number }>
  | Readonly<{ kind: 'declining'; mode: Exclude<AutoDecline, 'none'>; count: number }>

/**
 * `needsReconnect` says that the block's mailbox has lost its connection. The backend then cannot decline invitations,
 * but the provider still can.
 */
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
  // The backend first records which invitations existed before.
  return mode === 'new' && isOurs && !baselineComplete
    ? { kind: 'starting', count }
    : { kind: 'declining', mode, count }
}
