// Booking links: what people can book with the user, when, and with whom. Hosts, invitations and removals
// keep the server's field names, also in the windows.

import type { SCHEDULING_VIDEO_PROVIDER_IDS } from '#shared/calendar/constants.ts'

export type SchedulingHostRole = 'required' | 'optional'
export type SchedulingHostStatus = 'pending' | 'accepted' | 'declined' | 'revoked'
export type SchedulingCohostStatus = 'invited' | 'expired' | 'undeliverable' | 'joined'
export type SchedulingRelationship = 'owner' | 'same_org' | 'external'
export type SchedulingAssignmentMode = 'single' | 'collective'
export type SchedulingAvailabilityMode = 'shared' | 'per_host'
export type SchedulingLocationType = 'video' | 'in_person' | 'phone' | 'custom'
export type SchedulingVideoProviderId = (typeof SCHEDULING_VIDEO_PROVIDER_IDS)[number]
export type SchedulingQuestionType = 'text' | 'textarea' | 'select'
export type SchedulingBookingStatus = 'confirmed' | 'cancelled' | 'rescheduled'
export type SchedulingEventTypeStatus = 'active' | 'inactive'

export type SchedulingCohost = Readonly<{
  /** Identifies this host in the requests about hosts. */
  host_key: string
  /** Can be empty once the person has joined. */
  invited_email: string
  cohost_status: SchedulingCohostStatus
  /** Can be true only while the host shares their availability. */
  check_availability: boolean
  shares_availability: boolean
  relationship: SchedulingRelationship
  /** Null for the host's default schedule. */
  availability_schedule_id: string | null
}>

export type SchedulingHost = Readonly<{
  /** The host's user id. */
  dorov_id: string
  /** Can be empty for the owner. */
  calendar_id: string
  display_name: string
  role: SchedulingHostRole
  status: SchedulingHostStatus
  invited_at: string
  responded_at: string | null
  cohost?: SchedulingCohost
}>

export type SchedulingProblem = Readonly<{
  /** A code such as "owner_no_calendar". */
  code: string
  /** The host whom the problem concerns. */
  hostKey?: string
}>

export type SchedulingQuestion = Readonly<{
  id: string
  label: string
  type: SchedulingQuestionType
  required: boolean
  /** Only for a "select". */
  options?: readonly string[]
}>

/** Clock times such as "09:00". */
export type SchedulingWindow = Readonly<{ startTime: string; endTime: string }>

export type SchedulingDateOverride = Readonly<{
  /** A date such as "2026-09-08". */
  date: string
  available: boolean
  windows: readonly SchedulingWindow[]
}>

/** What a booking link offers. */
export type SchedulingEventType = Readonly<{
  id: string
  assignmentMode?: SchedulingAssignmentMode
  availabilityMode?: SchedulingAvailabilityMode
  /** The owner comes first. */
  hosts?: readonly SchedulingHost[]
  problems?: readonly SchedulingProblem[]
  name: string
  slug: string
  durationMinutes: number
  color: string | null
  status: SchedulingEventTypeStatus
  description: string | null
  timezone: string | null
  calendarId: string | null
  minNoticeHours: number
  schedulingWindowDays: number
  /** Null counts as video. */
  locationType: SchedulingLocationType | null
  locationValue: string | null
  bufferBeforeMinutes: number
  bufferAfterMinutes: number
  /** Null for no limit. */
  maxBookingsPerDay: number | null
  /** "rolling_days", "date_range" or "indefinite"; the web pages write "unlimited" for the last one. */
  schedulingWindowType: string | null
  schedulingWindowStart: string | null
  schedulingWindowEnd: string | null
  startTimeIncrementMinutes: number
  customQuestions: readonly SchedulingQuestion[]
  confirmationMessage: string | null
  /** Whether the link is missing on the user's public page. */
  isSecret: boolean
  addVideoConference: boolean
  videoProvider: SchedulingVideoProviderId
  /** Null for the owner's default schedule. */
  availabilityScheduleId: string | null
}>

/** Only the fields that are present are sent, also those that are null. */
export type SchedulingEventTypeInput = Partial<Omit<SchedulingEventType, 'id' | 'hosts' | 'problems'>>

export type SchedulingDay = Readonly<{ enabled: boolean; windows: readonly SchedulingWindow[] }>

/** The hours of a week at which the user can be booked. */
export type SchedulingSchedule = Readonly<{
  id: string
  name: string
  timezone: string
  isDefault: boolean
  /** Keyed by the server's name for the day. */
  weeklyHours: Readonly<Record<string, SchedulingDay>>
  dateOverrides: readonly SchedulingDateOverride[]
  /** Accounts whose events count as busy time. Null means all connected accounts. */
  busyAccountIds: readonly string[] | null
}>

/** Only the fields that are present are sent, also those that are null. */
export type SchedulingScheduleInput = Partial<Omit<SchedulingSchedule, 'id'>>

export type SchedulingBooking = Readonly<{
  id: string
  eventTypeId: string | null
  eventTypeName: string
  inviteeName: string
  inviteeEmail: string
  startTime: string
  endTime: string
  status: SchedulingBookingStatus
  inviteeNotes: string | null
  /** Keyed by the id of the question. */
  answers: Readonly<Record<string, string>>
  inviteeTimezone: string | null
  meetingUrl?: string
  locationType: SchedulingLocationType | null
  locationValue: string | null
  cancellationReason: string | null
  hosts?: readonly SchedulingHost[]
}>

export type SchedulingBookingQuery = Readonly<{
  eventTypeId?: string
  status?: SchedulingBookingStatus
  /** An instant. */
  startAfter?: string
  limit?: number
}>

/**
 * `calendarSyncFailed` means that the event is still in the owner's calendar, and only the owner can remove
 * it.
 */
export type SchedulingCancellation = Readonly<{ calendarSyncFailed: boolean }>

export type SchedulingLink = Readonly<{
  eventTypeId: string
  name: string
  slug: string
  /** Path on the server. */
  schedulingUrl: string
  durationMinutes: number
  color: string | null
  isSecret: boolean
  /** The whole address, for the user to pass on. */
  publicUrl: string
}>

/** The user's public booking page. */
export type SchedulingLinkInfo = Readonly<{
  urlIdentifier: string
  baseUrl: string
  /** Empty without an identifier. */
  landingUrl: string
  links: readonly SchedulingLink[]
}>

/** Somebody else's booking link on which the user is a host. */
export type SchedulingCohostingItem = Readonly<{
  eventTypeId: string
  name: string
  durationMinutes: number
  owner: Readonly<{ dorovId: string; displayName: string; avatarUrl: string | null }>
  myRow: SchedulingHost & Readonly<{ cohost: SchedulingCohost }>
  relationship: Exclude<SchedulingRelationship, 'owner'>
  sharesAvailability: boolean
  bookingUrl: string
  ownerCohostV2: boolean
  ownerLinkActive: boolean
  /** Null when the server cannot tell, as is `myScheduleNoCalendar`. */
  myCalendarUnreadable: boolean | null
  myScheduleNoCalendar: boolean | null
}>

/** The person behind an address that could become a host. */
export type SchedulingCohostLookup = Readonly<{
  address: string
  result: 'self' | 'other' | 'same_org' | 'sharing'
  /** Set for "same_org" and "sharing". */
  displayName: string | null
}>

export type SchedulingHostInvite = Readonly<{
  id: string
  dorov_id: string
  event_type_id: string
  owner_dorov_id: string
  event_type_name: string
  owner_display_name: string
  role: SchedulingHostRole
  status: SchedulingHostStatus
  invited_at: string
  responded_at: string | null
}>

export type SchedulingHostInviteAnswer = Exclude<SchedulingHostStatus, 'pending'>

export type SchedulingHostRemoval = Readonly<{
  event_type_id: string
  host_dorov_id: string
  host_key?: string
  /** Whether this person had shared their availability. */
  had_grant?: boolean
}>

export type SchedulingVideoProviderOption = Readonly<{
  id: SchedulingVideoProviderId
  available: boolean
  requiresConnection: boolean
}>

/** Result of changing who sees the user's availability. */
export type SchedulingGrantTransition = Readonly<{ changed: boolean; rowsUpdated: number }>

export type SchedulingCohostScheduleParams = Readonly<{
  eventTypeId: string
  hostKey: string
  ownerDorovId: string
  /** Null for the user's default schedule. */
  scheduleId: string | null
}>

/** `invitedAt` distinguishes this membership from an earlier one. */
export type SchedulingCohostLeaveParams = Readonly<{
  ownerDorovId: string
  eventTypeId: string
  invitedAt: string
}>
