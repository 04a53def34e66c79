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
    /** Instants of the other time that this person asks for. */
    proposedStart?: string
    proposedEnd?: string
    comment?: string
  }>

export type OutOfOffice = Readonly<{
  autoDecline: AutoDecline
  declineMessage: string | null
  allDay: boolean
}>

/** Google keeps a link to the file, Outlook the file itself. */
type EventFile = SampleAttachment & Readonly<{ fileUrl?: string }>

/** What one date of a series may have different from the others. */
export type EventFields = Readonly<{
  title: string
  description: string
  descriptionFormat: 'text' | 'html'
  location: string
  /** The clock in `timeZone`, such as "2027-01-04T09:00:00"; for whole days a midnight. */
  start: string
  lengthMs: number
  isAllDay: boolean
  timeZone: string
  status: EventStatus
  /** Absent for an event without guests. */
  organizer?: SampleContact | undefined
  guests: readonly Guest[]
  reminder: EventReminder
  /** Google's number or the name of an Outlook category; empty for the calendar's colour. */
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
    /** Counts the writes to this date alone. */
    revision: number
    /** The rule does not give this date. */
    isAdded?: true
  }>

export type StoredEvent = EventFields &
  Readonly<{
    id: string
    /** The same in every calendar that holds the meeting. */
    uid: string
    accountId: string
    calendarId: string
    /** Goes up with each change that the guests hear of. */
    sequence: number
    revision: number
    /** An RRULE whose end, if it has one, is a time of the event's own clock. */
    rule?: string | undefined
    /** By the start that the rule gives, or that was added. Null for a date that was taken out. */
    exceptions: Readonly<Record<string, Exception | null>>
    /** The message with which the invitation came. */
    letter?: Readonly<{ id: string; subject: string; sequence?: number; writtenAt?: number | undefined }>
    /** For the only date of a series to which its owner is invited: the instant by which the series names it. */
    dateInSeries?: string | undefined
  }>

/** An event as it stands in the calendar: one that is alone, or one date of a series. */
export type Occurrence = EventFields &
  Readonly<{
    id: string
    /** What is stored of it. */
    event: StoredEvent
    /** Absent for an event that is alone, and for a series as a whole. */
    originalStart?: string
    etag: string
  }>

/** Whose calendars they are: a mailbox with its account, or a source to which the user subscribes. */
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
