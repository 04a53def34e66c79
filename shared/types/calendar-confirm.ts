import type { QorcalActionName } from '#shared/agent/calendar-action-file.ts'
import type { GuestPermissions } from '#shared/calendar/guest-permissions.ts'
import type {
  AttendeeInput,
  AutoDecline,
  CalendarMutationResult,
  EventReminder,
  InvitationAnswer,
  OnlineMeetingChoice,
  RecurrenceRule,
  RecurringScope,
  RsvpResult,
} from './calendar-event.ts'

/**
 * What the user has confirmed. Absent, null and empty are three orders: of an event that exists, an absent field stays
 * as it is. For whole days both times are bare dates, and the end is the last day itself.
 */
export type QorcalConfirmPayload = OnlineMeetingChoice &
  Readonly<{
    action: QorcalActionName
    platform: string
    eventId?: string | null
    etag?: string | null
    /** The address of the calendar's mailbox; null for a subscribed calendar. */
    account?: string | null
    calendarId?: string | null
    title?: string
    description?: string | null
    descriptionContentType?: 'text' | 'html'
    /** Empty clears it. */
    location?: string | null
    startTime?: string | null
    endTime?: string | null
    timezone?: string | null
    isAllDay?: boolean
    attendees?: readonly AttendeeInput[]
    /** In place of `attendees`, where not all of them are known. */
    attendeeChanges?: Readonly<{ add: readonly AttendeeInput[]; remove: readonly string[] }>
    /** Null ends the series. */
    recurrence?: RecurrenceRule | null
    /** Empty goes back to the calendar's colour. */
    colorId?: string | null
    /** Those that the user has changed. */
    guestPermissions?: Partial<GuestPermissions>
    eventType?: 'out_of_office'
    oooAutoDecline?: AutoDecline
    oooDeclineMessage?: string | null
    oooAllDay?: boolean
    response?: InvitationAnswer
    scope?: RecurringScope
    forwardInPlace?: true
    deleteMode?: 'personal' | 'cancel-for-all' | 'remove-from-mine'
    /** Absent leaves it to the provider. */
    notifyAttendees?: boolean
    /** Goes out with a cancellation. */
    comment?: string
    /** Asked for twice with the same one, an event is created once. */
    draftId?: string
    /** Only for a new event. */
    reminder?: EventReminder
  }>

/** An answer to an invitation brings more than the other actions do. */
export type CalendarConfirmResult = CalendarMutationResult & Partial<RsvpResult>
