import type { REMINDER_MINUTE_OPTIONS } from '#shared/calendar/constants.ts'
import type { GuestPermissionKey, GuestPermissions } from '#shared/calendar/guest-permissions.ts'

/** "caldav" is also the calendar of an IMAP mailbox, "ics" a subscribed feed that nobody can write to. */
export type CalendarSource = 'google' | 'outlook' | 'caldav' | 'ics'

export type EventRole = 'organizer' | 'invitee' | 'personal' | 'unknown'
export type EventKind = 'pending' | 'confirmed' | 'focus' | 'personal' | 'recurring' | 'meeting'
export type EventStatus = 'confirmed' | 'tentative' | 'cancelled'
export type AttendeeResponse = 'accepted' | 'tentative' | 'declined' | 'needsAction'

/** This occurrence, this and the later ones, or the whole series. */
export type RecurringScope = 'single' | 'following' | 'all'

/** What can be refused for some scopes of a series. "recolor" changes nothing but the colour. */
export type ScopedEventAction =
  'edit' | 'delete_personal' | 'cancel' | 'remove_from_my_calendar' | 'rsvp' | 'recolor'

export type EventReadOnlyReason =
  'read_only_calendar' | 'unknown_identity' | 'cancelled' | 'not_organizer' | 'provider_unsupported'

/** What the server lets the user do with an event. A missing answer is not a no. */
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
  /** An empty list says that no scope is accepted. */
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
  /** Which one of the month. Only for a monthly or yearly rule with exactly one weekday. */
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
  /** The other time that this person asks for. */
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
  /** From the provider's own record, or found in the event's text. */
  meetingInfoSource?: 'structured' | 'text_match'
}>

/** "new" declines invitations from now on, "all" also those that stood already. */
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
 * What the whole calendar knows about an event. Times are instants, or texts without a zone that are read in the
 * calendar's reference zone; those of an all-day event are midnights, and its end is the day after the last.
 */
export type CalendarEvent = Readonly<{
  id: string
  icalUid?: string
  /** May be "primary" or "outlook_primary" for the main calendar of an account. */
  calendarId?: string
  accountId?: string
  accountEmail?: string
  source: CalendarSource
  title: string
  description?: string
  /** HTML from strangers. Only the read of a single event has it. */
  descriptionHtml?: string
  /** Of the provider's text. */
  descriptionContentType?: 'text' | 'html'
  /** In which it was written here. */
  descriptionFormat?: 'text' | 'html'
  /** Goes back with each write, so that the server notices a change in between. */
  etag?: string
  reminder?: EventReminder
  /** Absent for the account's default. */
  reminderSource?: 'event' | 'series'
  location?: string
  startTime: string
  endTime: string
  timeZone?: string
  allDay: boolean
  kind: EventKind
  color?: string
  providerEventColor?: string
  /** Google's number, or the Outlook category that gives the colour. */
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
  /** Absent when the server did not say, which is not a no. */
  isOrganizer?: boolean
  role?: EventRole
  capabilities?: EventCapabilities
  supportsSourceAgent?: boolean
  myResponseStatus?: AttendeeResponse
  meetingInfo?: CalendarMeetingInfo
  recurring: boolean
  /** The series that this occurrence belongs to. */
  recurringEventId?: string
  /** Null also for a rule that has no form here. */
  recurrenceRule: RecurrenceRule | null
  sourceEmailId?: string
  sourceEmailSubject?: string
  sourceEmailAccountId?: string
  /** A public holiday that lies over the user's events. Its source is "google", though it is in no calendar. */
  isHolidayEvent?: true
  isColleagueEvent: boolean
  colleagueEmail?: string
  readOnly: boolean
  freeBusyStatus?: string
}> &
  Readonly<Partial<GuestPermissions>>

export type CalendarReadIssue = Readonly<{
  /** "cloud" stands for the server as a whole. */
  provider: string
  reason: string
  accountId?: string
  calendarId?: string
}>

/** Whether an answer holds everything that was asked for. */
export type CalendarReadCoverage = Readonly<{ complete: boolean; issues: readonly CalendarReadIssue[] }>

export type CalendarScope = Readonly<{ accountId: string; calendarId: string }>

/** `timezone` is the calendar's reference zone: it decides which all-day events belong to the window. */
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
  /** Their calendars could not be read this time. */
  unavailableImapAccountIds?: readonly string[]
}>

export type CalendarSearchScope = CalendarScope & Readonly<{ isPrimary?: boolean; platform?: CalendarSource }>

/** The end is exclusive. */
export type CalendarSearchParams = CalendarWindow &
  Readonly<{ query: string; scopes: readonly CalendarSearchScope[] }>

export type CalendarSearchResult = Readonly<{
  events: readonly CalendarEvent[]
  totalCount: number
  range: CalendarWindow
  readCoverage: CalendarReadCoverage
}>

/** `savedRange` is the span that the device holds; null when it holds nothing. */
export type CalendarDeviceSearchResult = Readonly<{
  events: readonly CalendarEvent[]
  savedRange: Readonly<{ start: string; end: string }> | null
}>

/** An address, or one with a word about whether the person must come. */
export type AttendeeInput = string | Readonly<{ email: string; optional?: boolean }>

/** What a new event, a change and its confirmation say alike. Of an event that exists, an absent field stays as it is. */
export type WrittenEvent = Readonly<{
  title?: string
  description?: string | null
  location?: string | null
  /** All of them: a change replaces the whole list. */
  attendees?: readonly AttendeeInput[]
  /** Absent leaves it to the provider. */
  notifyAttendees?: boolean
  reminder?: EventReminder
  addOnlineMeeting?: boolean
  /** Whose meeting, when it is not the calendar provider's own. */
  onlineMeetingProvider?: string
  /** Null or empty for the calendar's colour. */
  colorId?: string | null
  /** Those that the user has changed. */
  guestPermissions?: Partial<GuestPermissions>
  oooAutoDecline?: AutoDecline
  oooDeclineMessage?: string | null
  oooAllDay?: boolean
}>

/** Older calendar files name a preset, such as "weekly". */
export type RecurrenceInput = string | RecurrenceRule

/**
 * A time is an instant, or a wall-clock time that is read in `timezone`. For whole days both ends are bare dates, and
 * the end is the last day itself.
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
    /** Asked for twice with the same one, an event is created once. */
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
    /** In place of `attendees`, where not all of them are known. */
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
  /** The user's own event, an organiser's meeting for everybody, or an invitation from the own calendar only. */
  deleteMode?: 'personal' | 'cancel-for-all' | 'remove-from-mine'
  /** These two only for "cancel-for-all". */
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
  /** Empty when the answer names none: then it is the one that was sent. */
  eventId: string
  htmlLink: string
  /** As the provider has confirmed it. */
  event?: CalendarEvent
  forwardEffect?: ForwardEffect
}>

export type GetEventParams = Readonly<{
  eventId: string
  platform: string
  accountEmail?: string
  /** Only used with `refreshProvider`. */
  calendarId?: string
  /** Asks the provider anew, not the server's own store. */
  refreshProvider?: boolean
  refreshAttachments?: boolean
  /** Otherwise a failure reads as no event. */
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
  /** False when only the server keeps the answer, so that a note did not reach the organiser. */
  providerUpdated: boolean
  fallback?: string
  /** "single" when an answer to the series became one to this occurrence. */
  appliedScope?: 'single' | 'all'
  seriesId?: string
  exceptionsAnswered?: readonly RsvpExceptionRef[]
  exceptionsFailed?: readonly RsvpExceptionRef[]
  /** False when some may have been missed. */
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
  /** "comment" when it went out as a tentative answer with a note. */
  delivery?: 'native' | 'comment'
}>

/** Another time that the user has asked for. */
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
  /** Of the out-of-office block. */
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
  /** The list is only a part. */
  truncated: boolean
  meetings: readonly DeclinedMeeting[]
}>

/** `preset` is Outlook's name of the colour. */
export type OutlookCategory = Readonly<{ name: string; hex: string; preset?: string }>
