import type { REMINDER_MINUTE_OPTIONS } from '#shared/calendar/constants.ts'
import type { GuestPermissionKey, GuestPermissions } from '#shared/calendar/guest-permissions.ts'

/** "caldav" is also the calendar of an IMAP account, "ics" a subscribed feed that nobody can write to. */
export type CalendarSource = 'google' | 'outlook' | 'caldav' | 'ics'

export type EventRole = 'organizer' | 'invitee' | 'personal' | 'unknown'
export type EventKind = 'pending' | 'confirmed' | 'focus' | 'personal' | 'recurring' | 'meeting'
export type EventStatus = 'confirmed' | 'tentative' | 'cancelled'
export type AttendeeResponse = 'accepted' | 'tentative' | 'declined' | 'needsAction'

/** This occurrence, this and the later ones, or the whole series. */
export type RecurringScope = 'single' | 'following' | 'all'

/** Actions that can be limited to some scopes of a series. "recolor" changes only the colour. */
export type ScopedEventAction =
  'edit' | 'delete_personal' | 'cancel' | 'remove_from_my_calendar' | 'rsvp' | 'recolor'

export type EventReadOnlyReason =
  'read_only_calendar' | 'unknown_identity' | 'cancelled' | 'not_organizer' | 'provider_unsupported'

/** What the server lets the user do with an event. An absent field means unknown, not no. */
export type EventCapabilities = Readonly<{
  role?: EventRole
  canEdit?: boolean
  canManageAttachments?: boolean
  canDeletePersonal?: boolean
  canCancelForAll?: boolean
  canRemoveFromMyCalendar?: boolean
  canRsvp?: boolean
  canProposeNewTime?: boolean
  canRecolor?: boolean
  supportedEditScopes?: readonly RecurringScope[]
  /** An empty list means that no scope is accepted. */
  supportedScopes?: Readonly<Partial<Record<ScopedEventAction, readonly RecurringScope[]>>>
  supportedGuestPermissions?: readonly GuestPermissionKey[]
  readOnlyReason?: EventReadOnlyReason
}>

export type ReminderMinutes = (typeof REMINDER_MINUTE_OPTIONS)[number]

export type EventReminder =
  Readonly<{ mode: 'default' | 'none' }> | Readonly<{ mode: 'custom'; minutesBefore: ReminderMinutes }>

export type RecurrenceFrequency = 'daily' | 'weekly' | 'monthly' | 'yearly'
export type WeekdayCode = 'MO' | 'TU' | 'WE' | 'TH' | 'FR' | 'SA' | 'SU'
export type WeekdayIndex = 'first' | 'second' | 'third' | 'fourth' | 'last'

export type RecurrenceRule = Readonly<{
  frequency: RecurrenceFrequency
  interval: number
  weekdays?: readonly WeekdayCode[]
  /** Which of the month's weekdays. Only for a monthly or yearly rule with exactly one weekday. */
  index?: WeekdayIndex
  /** The last day, such as "2027-03-31". */
  until?: string
  count?: number
}>

export type CalendarAttendee = Readonly<{
  email: string
  name?: string
  responseStatus?: AttendeeResponse
  optional: boolean
  /** Another time that this person has proposed. */
  proposedStart?: string
  proposedEnd?: string
  comment?: string
}>

export type CalendarEventAttachment = Readonly<{
  attachmentId?: string
  filename: string
  fileUrl?: string
  mimeType?: string
  size?: number
  iconLink?: string
}>

export type MeetingType = 'google_meet' | 'teams' | 'zoom' | 'webex' | 'gotomeeting' | 'viriroro' | 'other'

export type CalendarMeetingInfo = Readonly<{
  isOnlineMeeting: true
  meetingUrl?: string
  meetingType?: MeetingType
  meetingId?: string
  passcode?: string
  /** Whether the facts come from the provider's own record or were found in the event's text. */
  meetingInfoSource?: 'structured' | 'text_match'
}>

/** "new" declines invitations from now on, "all" also those that were there already. */
export type AutoDecline = 'none' | 'new' | 'all'

export type OutOfOfficeInfo = Readonly<{
  autoDecline: AutoDecline | null
  declineMessage: string | null
  allDay: boolean
  declineHandledBy: 'provider' | 'vedovud' | 'paused' | null
  declinedCount: number
  baselineComplete: boolean
}>

/**
 * An event as every part of the calendar knows it. Times are instants, or texts without a zone that are read
 * in the calendar's reference zone. Those of an all-day event are midnights, and its end is the day after
 * the last.
 */
export type CalendarEvent = Readonly<{
  id: string
  icalUid?: string
  /** Can be "primary" or "outlook_primary" for the main calendar of an account. */
  calendarId?: string
  accountId?: string
  accountEmail?: string
  source: CalendarSource
  title: string
  description?: string
  /** HTML from strangers. Only the read of a single event returns it. */
  descriptionHtml?: string
  /** Format of the provider's text. */
  descriptionContentType?: 'text' | 'html'
  /** Format in which the description was written here. */
  descriptionFormat?: 'text' | 'html'
  /** Sent back with each write, so that the server notices a change in between. */
  etag?: string
  reminder?: EventReminder
  /** Absent when the account's default reminder holds. */
  reminderSource?: 'event' | 'series'
  location?: string
  startTime: string
  endTime: string
  timeZone?: string
  allDay: boolean
  kind: EventKind
  color?: string
  providerEventColor?: string
  /** Google's number of the colour, or the Outlook category that gives it. */
  providerEventColorId?: string
  providerEventCategories?: readonly string[]
  status?: EventStatus
  showAs?: string
  eventType?: 'default' | 'out_of_office' | 'focus_time' | 'working_location'
  outOfOffice: OutOfOfficeInfo | null
  attendees?: readonly CalendarAttendee[]
  attachments?: readonly CalendarEventAttachment[]
  organizerEmail?: string
  organizerName?: string
  /** Absent when the server did not say, which does not mean no. */
  isOrganizer?: boolean
  role?: EventRole
  capabilities?: EventCapabilities
  supportsSourceAgent?: boolean
  myResponseStatus?: AttendeeResponse
  meetingInfo?: CalendarMeetingInfo
  recurring: boolean
  /** The series to which this occurrence belongs. */
  recurringEventId?: string
  /** Also null for a rule that this type cannot express. */
  recurrenceRule: RecurrenceRule | null
  sourceEmailId?: string
  sourceEmailSubject?: string
  sourceEmailAccountId?: string
  /**
   * Set for a public holiday that is shown among the user's events. Its source is "google", though it is in
   * no calendar.
   */
  isHolidayEvent?: true
  isColleagueEvent: boolean
  colleagueEmail?: string
  readOnly: boolean
  freeBusyStatus?: string
}> &
  Readonly<Partial<GuestPermissions>>

export type CalendarReadIssue = Readonly<{
  /** The provider, or "cloud" for the server as a whole. */
  provider: string
  reason: string
  accountId?: string
  calendarId?: string
}>

/** Whether the answer is complete, and what is missing. */
export type CalendarReadCoverage = Readonly<{ complete: boolean; issues: readonly CalendarReadIssue[] }>

export type CalendarScope = Readonly<{ accountId: string; calendarId: string }>

/**
 * A period to read. `timezone` is the calendar's reference zone: it decides which all-day events belong to
 * the period.
 */
export type CalendarWindow = Readonly<{ start: string; end: string; timezone: string }>

export type CalendarEventListParams = CalendarWindow &
  Readonly<{
    syncToken?: string
    calendarIds?: readonly string[]
    calendarScopes?: readonly CalendarScope[]
  }>

export type CalendarEventList = Readonly<{
  events: readonly CalendarEvent[]
  syncToken?: string
  readCoverage?: CalendarReadCoverage
  /** IMAP accounts whose calendars could not be read this time. */
  unavailableImapAccountIds?: readonly string[]
}>

export type CalendarSearchScope = CalendarScope & Readonly<{ isPrimary?: boolean; platform?: CalendarSource }>

/** A search in a period whose end is exclusive. */
export type CalendarSearchParams = CalendarWindow &
  Readonly<{ query: string; scopes: readonly CalendarSearchScope[] }>

export type CalendarSearchResult = Readonly<{
  events: readonly CalendarEvent[]
  totalCount: number
  range: CalendarWindow
  readCoverage: CalendarReadCoverage
}>

/** `savedRange` is the period that the device has cached, or null when it has nothing. */
export type CalendarDeviceSearchResult = Readonly<{
  events: readonly CalendarEvent[]
  savedRange: Readonly<{ start: string; end: string }> | null
}>

/** An address, or an address that also says whether the person must come. */
export type AttendeeInput = string | Readonly<{ email: string; optional?: boolean }>

/**
 * The fields that a new event, a change and its confirmation have in common. For an existing event, an
 * absent field stays as it is.
 */
export type WrittenEvent = Readonly<{
  title?: string
  description?: string | null
  location?: string | null
  /** The whole list: a change replaces all attendees. */
  attendees?: readonly AttendeeInput[]
  /** When absent, the provider decides. */
  notifyAttendees?: boolean
  reminder?: EventReminder
  addOnlineMeeting?: boolean
  /** Service for the online meeting, when it is not the calendar provider's own. */
  onlineMeetingProvider?: string
  /** Null or empty for the calendar's colour. */
  colorId?: string | null
  /** Only the permissions that the user has changed. */
  guestPermissions?: Partial<GuestPermissions>
  oooAutoDecline?: AutoDecline
  oooDeclineMessage?: string | null
  oooAllDay?: boolean
}>

/** A rule, or the name of a preset such as "weekly", as older calendar files have it. */
export type RecurrenceInput = string | RecurrenceRule

/**
 * A new event. A time is an instant, or a wall-clock time that is read in `timezone`. For whole days both
 * ends are bare dates, and the end is the last day itself.
 */
export type CreateEventParams = WrittenEvent &
  Readonly<{
    platform: string
    calendarId?: string
    descriptionContentType?: string
    startTime?: string | null
    endTime?: string | null
    timezone?: string
    isAllDay?: boolean
    accountEmail?: string | null
    recurrence?: RecurrenceInput | null
    /** Keeps a repeated request from creating the event twice. */
    draftId?: string | null
    eventType?: 'out_of_office'
  }>

export type UpdateEventParams = WrittenEvent &
  Readonly<{
    eventId: string
    platform: string
    editScope?: RecurringScope
    etag?: string
    descriptionContentType?: string
    startTime?: string
    endTime?: string
    timezone?: string
    calendarId?: string
    isAllDay?: boolean | null
    /** Replaces `attendees` where not all of them are known. */
    attendeeChanges?: Readonly<{ add: readonly AttendeeInput[]; remove: readonly string[] }>
    accountEmail?: string
    /** Null ends the series. */
    recurrence?: RecurrenceInput | null
  }>

export type DeleteEventParams = Readonly<{
  eventId: string
  platform: string
  calendarId?: string
  deleteScope?: RecurringScope
  etag?: string
  accountEmail?: string
  /**
   * Deletes the user's own event, cancels an organiser's meeting for everybody, or removes an invitation
   * from the user's calendar only.
   */
  deleteMode?: 'personal' | 'cancel-for-all' | 'remove-from-mine'
  /** Only for "cancel-for-all", as is `comment`. */
  notifyAttendees?: boolean
  comment?: string
}>

export type ForwardEventParams = Readonly<{
  eventId: string
  platform: string
  recipients: readonly string[]
  comment?: string
  accountEmail?: string
  /** Adds the recipients to the event itself. */
  inPlace?: Readonly<{ scope: 'single' | 'all'; calendarId?: string | null }>
}>

export type ForwardEffect = 'invitation_sent' | 'attendees_added' | 'already_invited'

export type CalendarMutationResult = Readonly<{
  /** Empty when the answer names no event. Then it is the one that was sent. */
  eventId: string
  htmlLink: string
  /** The event as the provider has confirmed it. */
  event?: CalendarEvent
  forwardEffect?: ForwardEffect
}>

export type GetEventParams = Readonly<{
  eventId: string
  platform: string
  accountEmail?: string
  /** Only used with `refreshProvider`. */
  calendarId?: string
  /** Asks the provider again instead of the server's own store. */
  refreshProvider?: boolean
  refreshAttachments?: boolean
  /** Reports a failure as such. Without it a failure reads as "no such event". */
  reportFailure?: boolean
}>

export type InvitationAnswer = 'accepted' | 'tentative' | 'declined'

export type RespondEventParams = Readonly<{
  eventId: string
  platform: string
  response: InvitationAnswer
  accountEmail?: string | null
  etag?: string
  /** Only for an event that repeats. */
  scope?: 'single' | 'all'
  comment?: string
}>

/** An occurrence that was changed on its own. */
export type RsvpExceptionRef = Readonly<{ id: string; start: string }>

export type RsvpResult = Readonly<{
  eventId: string
  htmlLink: string
  /** False when only the server has the answer, so that a note did not reach the organiser. */
  providerUpdated: boolean
  fallback?: string
  /** "single" when an answer to the series was applied to this occurrence only. */
  appliedScope?: 'single' | 'all'
  seriesId?: string
  exceptionsAnswered?: readonly RsvpExceptionRef[]
  exceptionsFailed?: readonly RsvpExceptionRef[]
  /** False when some changed occurrences may have been missed. */
  exceptionsComplete?: boolean
}>

export type ProposeNewTimeParams = Readonly<{
  eventId: string
  platform: string
  proposedStart: string
  proposedEnd: string
  message?: string | null
  accountEmail?: string | null
}>

export type ProposeNewTimeResult = Readonly<{
  eventId: string
  htmlLink: string
  /** "comment" when the proposal was sent as a tentative answer with a note. */
  delivery?: 'native' | 'comment'
}>

/** Another time that the user has proposed. */
export type CalendarProposal = Readonly<{
  id: string
  eventId: string
  platform: 'google' | 'outlook'
  proposedStart: string
  proposedEnd: string
  originalStart: string | null
  originalEnd: string | null
  message: string | null
  status?: 'pending' | 'accepted' | 'declined' | 'cancelled' | 'expired'
  proposerEmail?: string
  proposerName: string | null
  createdAt: string | null
}>

export type DeclinedMeetingsParams = Readonly<{
  /** The out-of-office block. */
  eventId: string
  platform: string
  accountEmail?: string | null
}>

export type DeclinedMeeting = Readonly<{
  id: string
  calendarId: string
  title: string
  start: string
  end: string
  isAllDay: boolean
  timezone: string | null
  organizerName: string | null
  organizerEmail: string | null
  declinedAt: string | null
  declinedBy: 'vedovud' | 'provider' | null
  canChangeResponse: boolean
}>

export type DeclinedMeetingsResult = Readonly<{
  oooEventId: string
  declineHandledBy: 'provider' | 'vedovud' | null
  declinedCount: number
  /** Whether the list is incomplete. */
  truncated: boolean
  meetings: readonly DeclinedMeeting[]
}>

/** `preset` is Outlook's name for the colour. */
export type OutlookCategory = Readonly<{ name: string; hex: string; preset?: string }>
