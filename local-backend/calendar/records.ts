// The records of calendars and events, as they are stored in memory.

import type { GuestPermissions } from '#shared/calendar/guest-permissions.ts'
import type {
  AttendeeResponse,
  AutoDecline,
  EventReminder,
  EventStatus,
  MeetingType,
} from '#shared/types/calendar-event.ts'
import type { SampleAttachment, SampleContact } from '../sample/records.ts'

export type Guest = SampleContact &
  Readonly<{
    response: AttendeeResponse
    isOptional?: boolean
    /** The start and the end that this guest proposes instead. */
    proposedStart?: string
    proposedEnd?: string
    comment?: string
  }>

export type OutOfOffice = Readonly<{
  autoDecline: AutoDecline
  declineMessage: string | null
  allDay: boolean
}>

/** A file of an event. Google stores a link to it, Outlook the file itself. */
type EventFile = SampleAttachment & Readonly<{ fileUrl?: string }>

/** The fields of an event that can differ between the dates of a series. */
export type EventFields = Readonly<{
  title: string
  description: string
  descriptionFormat: 'text' | 'html'
  location: string
  /** The clock time in `timeZone`, such as "2027-01-04T09:00:00". Midnight for all-day events. */
  start: string
  lengthMs: number
  isAllDay: boolean
  timeZone: string
  status: EventStatus
  /** The organiser of a meeting. Absent for an event without guests. */
  organizer?: SampleContact | undefined
  guests: readonly Guest[]
  reminder: EventReminder
  /** Google's colour number or the name of an Outlook category. Empty for the calendar's own colour. */
  colorId: string
  isFree: boolean
  meeting?: Readonly<{ url: string; type: MeetingType }> | undefined
  attachments: readonly EventFile[]
  permissions: GuestPermissions
  outOfOffice?: OutOfOffice | undefined
  /** The out-of-office block that has declined this meeting, and when. */
  declinedBy?: Readonly<{ blockId: string; at: number }> | undefined
}>

export type Exception = Partial<EventFields> &
  Readonly<{
    /** Increases with each change of this date alone. */
    revision: number
    /** Set for a date that was added beside those of the rule. */
    isAdded?: true
  }>

export type StoredEvent = EventFields &
  Readonly<{
    id: string
    /** Identifies the meeting in every calendar that has it. */
    uid: string
    accountId: string
    calendarId: string
    /** Increases with each change that is sent to the guests. */
    sequence: number
    revision: number
    /** The RRULE of a series. Its end, if it has one, is a clock time in the event's zone. */
    rule?: string | undefined
    /** Changes to single dates, by their original start. Null for a deleted date. */
    exceptions: Readonly<Record<string, Exception | null>>
    /** The message that contained the invitation. */
    letter?: Readonly<{ id: string; subject: string; sequence?: number; writtenAt?: number | undefined }>
    /**
     * Set when the owner is invited to only one date of a series: the original start of that date, as an
     * instant.
     */
    dateInSeries?: string | undefined
  }>

/** An event as the calendar shows it: a single event, or one date of a series. */
export type Occurrence = EventFields &
  Readonly<{
    id: string
    /** The stored event to which this date belongs. */
    event: StoredEvent
    /** The start that the rule gives for this date. Absent for a single event and for a series as a whole. */
    originalStart?: string
    etag: string
  }>

/** The owner of calendars: a connected mailbox, or a source to which the user subscribes. */
export type CalendarOwner = Readonly<{
  accountId: string
  provider: 'gmail' | 'outlook' | 'imap' | 'caldav' | 'ics'
  owner: SampleContact
}>

export type CalendarRecord = Readonly<{
  id: string
  accountId: string
  name: string
  color: string
  isPrimary: boolean
  access: 'owner' | 'writer' | 'reader'
  isSelected: boolean
}>
