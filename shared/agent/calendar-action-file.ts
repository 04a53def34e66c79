// What can be done to a calendar event, as the assistant proposes it and as the calendar's own editor opens on it.

import type { GuestPermissionKey, GuestPermissions } from '#shared/calendar/guest-permissions.ts'
import type {
  AttendeeResponse,
  EventReminder,
  OutOfOfficeInfo,
  RecurrenceRule,
  RecurringScope,
} from '#shared/types/calendar-event.ts'

export const QORCAL_ACTION_NAMES = ['create', 'modify', 'respond', 'forward', 'delete'] as const

export type QorcalActionName = (typeof QORCAL_ACTION_NAMES)[number]

/** Somebody who asks for another time. */
export type AttendeeProposal = Readonly<{
  email: string
  name: string
  proposedStart: string
  proposedEnd: string
}>

/** How "Forward" is carried out: as a new event, by editing the event, or by inviting others to it. */
export type ForwardRoute = 'copy' | 'edit-add-guests' | 'forward-invite'

/** What a file can say. Null for what it leaves out. */
type FileFields = Readonly<{
  action: QorcalActionName
  provider: string | null
  /** Null only for a new event. */
  eventId: string | null
  etag?: string
  descriptionFormat?: 'text' | 'html'
  descriptionHtml?: string
  summary: string
  /** Clock times in `timeZone`, or bare dates. */
  startTime: string | null
  endTime: string | null
  location: string | null
  description: string | null
  attendees: readonly string[]
  /** The file has a list of attendees, if only an empty one. */
  attendeesSpecified?: boolean
  /** Some of `attendees`, written as there. */
  optionalAttendees?: readonly string[]
  calendarId: string | null
  account: string | null
  response: string | null
  timeZone: string | null
  allDay: boolean | null
  onlineMeeting: boolean | null
  /** A file does not know whether the event repeats. */
  recurring: boolean | null
  /** Null for one that could not be read. */
  scope?: RecurringScope | null
  /** The action was carried out then. */
  confirmedAt: string | null
}>

/** What is known of an event in the calendar besides. */
type EventFields = Readonly<{
  deleteMode?: 'cancel-for-all' | 'remove-from-mine' | 'personal'
  canNotifyAttendees?: boolean
  supportedEditScopes?: readonly RecurringScope[]
  /** For this action. Empty when none is accepted, absent when nobody said. */
  supportedActionScopes?: readonly RecurringScope[]
  accountEmail?: string
  /** By address, in lower case. */
  attendeeResponses?: ReadonlyMap<string, AttendeeResponse | 'organizer' | 'invited'>
  attendeeProposals?: readonly AttendeeProposal[]
  /** The series that the event belongs to. */
  recurringEventId?: string | null
  /** Null while it is not known. */
  recurrenceRule?: RecurrenceRule | null
  reminder?: EventReminder
  reminderSource?: 'event' | 'series'
  /** Null where the calendar's colour shows. */
  providerEventColorId?: string | null
  providerEventColor?: string | null
  guestPermissions?: Partial<GuestPermissions>
  supportedGuestPermissions?: readonly GuestPermissionKey[]
  eventType?: 'out_of_office'
  outOfOffice?: OutOfOfficeInfo | null
  /** The user may make an out-of-office block instead. */
  typeMenu?: boolean
  /** Only adds guests. */
  attendeeForward?: boolean
  /** They join the event itself. */
  forwardInPlace?: boolean
  forwardRoute?: ForwardRoute
  forwardCopy?: boolean
  /** The details of the event are not read again. */
  skipDetailEnrichment?: boolean
}>

export type QorcalAction = FileFields & EventFields
