import type { QorcalActionName } from '#shared/agent/calendar-action-file.ts'
import type {
  AttendeeInput,
  CalendarMutationResult,
  InvitationAnswer,
  RecurrenceRule,
  RecurringScope,
  RsvpResult,
  WrittenEvent,
} from './calendar-event.ts'

/**
 * What the user has confirmed. Absent, null and empty are three orders: of an event that exists, an absent field stays
 * as it is. For whole days both times are bare dates, and the end is the last day itself.
 */
export type QorcalConfirmPayload = WrittenEvent &
  Readonly<{
    action: QorcalActionName
    platform: string
    eventId?: string | null
    etag?: string | null
    /** The address of the calendar's mailbox; null for a subscribed calendar. */
    account?: string | null
    calendarId?: string | null
    descriptionContentType?: 'text' | 'html'
    startTime?: string | null
    endTime?: string | null
    timezone?: string | null
    isAllDay?: boolean
    /** In place of `attendees`, where not all of them are known. */
    attendeeChanges?: Readonly<{ add: readonly AttendeeInput[]; remove: readonly string[] }>
    /** Null ends the series. */
    recurrence?: RecurrenceRule | null
    eventType?: 'out_of_office'
    response?: InvitationAnswer
    scope?: RecurringScope
    forwardInPlace?: true
    deleteMode?: 'personal' | 'cancel-for-all' | 'remove-from-mine'
    /** Goes out with a cancellation. */
    comment?: string
    /** Asked for twice with the same one, an event is created once. */
    draftId?: string
  }>

/** An answer to an invitation brings more than the other actions do. */
export type CalendarConfirmResult = CalendarMutationResult & Partial<RsvpResult>
