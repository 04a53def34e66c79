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
 * A calendar action that the user has confirmed. Absent, null and empty are three different orders: an
 * absent field of an existing event stays as it is. For whole days both times are bare dates, and the end is
 * the last day itself.
 */
export type QorcalConfirmPayload = WrittenEvent &
  Readonly<{
    action: QorcalActionName
    platform: string
    eventId?: string | null
    etag?: string | null
    /** Address of the account that has the calendar. Null for a subscribed calendar. */
    account?: string | null
    calendarId?: string | null
    descriptionContentType?: 'text' | 'html'
    startTime?: string | null
    endTime?: string | null
    timezone?: string | null
    isAllDay?: boolean
    /** Replaces `attendees` where not all of them are known. */
    attendeeChanges?: Readonly<{ add: readonly AttendeeInput[]; remove: readonly string[] }>
    /** Null ends the series. */
    recurrence?: RecurrenceRule | null
    eventType?: 'out_of_office'
    response?: InvitationAnswer
    scope?: RecurringScope
    forwardInPlace?: true
    deleteMode?: 'personal' | 'cancel-for-all' | 'remove-from-mine'
    /** Sent with a cancellation. */
    comment?: string
    /** Keeps a repeated request from creating the event twice. */
    draftId?: string
  }>

/** The result of an action. An answer to an invitation returns more than the others. */
export type CalendarConfirmResult = CalendarMutationResult & Partial<RsvpResult>
