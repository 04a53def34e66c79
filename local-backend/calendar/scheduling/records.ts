// The records of booking links. They are stored with the field names of the calendar API.

import { z } from 'zod'
import { SCHEDULING_VIDEO_PROVIDER_IDS } from '#shared/calendar/constants.ts'
import { isValidTimeZone } from '#shared/calendar/zoned-time.ts'
import type { CalendarContext } from '../calendars.ts'
import type { peopleCalendars } from '../people-calendars.ts'

/**
 * Describes links and schedules as zod schemas and derives both the partial request shapes and the
 * stored types from them, so that one list of fields serves both. Hosts, bookings and links of
 * others are plain types without a check at run time. All operations share the maps of the
 * scheduling context. Records refer to each other by id: a booking names its link and its calendar
 * event, and a link names its schedule.
 */
const nullableText = z.string().nullable()
const minutes = z.int().nonnegative()
/**
 * Hour 24 is accepted so that a window can last until midnight: openHours adds the hours to the
 * start of the day, which turns "24:00" into 00:00 of the next day. Seconds may be given, but
 * openHours reads just hours and minutes.
 */
const clock = z.string().regex(/^(?:[01]\d|2[0-4]):[0-5]\d(?::\d\d)?$/)
const hours = z.object({ start_time: clock, end_time: clock })

export const Question = z.object({
  id: z.string(),
  label: z.string(),
  type: z.enum(['text', 'textarea', 'select']),
  required: z.boolean(),
  options: z.array(z.string()).optional(),
})

/**
 * The minimum of 5 for the increment also keeps the loop in cutIntoSlots moving forward. A daily
 * maximum of null or 0 means no limit, because slotsOn tests it for truth. A null start or end of
 * the window leaves that side open.
 */
const LinkFields = z.object({
  assignment_mode: z.enum(['single', 'collective']),
  availability_mode: z.enum(['shared', 'per_host']),
  name: z.string().min(1),
  slug: z.string().regex(/^[a-z\d-]+$/),
  description: nullableText,
  duration_minutes: z.int().min(5),
  color: nullableText,
  timezone: nullableText,
  calendar_id: nullableText,
  status: z.enum(['active', 'inactive']),
  location: z.object({ type: z.enum(['video', 'in_person', 'phone', 'custom']), value: nullableText }),
  buffer_before_minutes: minutes,
  buffer_after_minutes: minutes,
  min_notice_hours: z.number().nonnegative(),
  max_bookings_per_day: z.int().nonnegative().nullable(),
  scheduling_window_type: z.enum(['rolling_days', 'date_range', 'indefinite', 'unlimited']),
  scheduling_window_days: z.int().positive(),
  scheduling_window_start: z.iso.date().nullable(),
  scheduling_window_end: z.iso.date().nullable(),
  start_time_increment_minutes: z.int().min(5),
  custom_questions: z.array(Question),
  confirmation_message: nullableText,
  is_secret: z.boolean(),
  video_provider: z.enum(SCHEDULING_VIDEO_PROVIDER_IDS),
  add_video_conference: z.boolean(),
  availability_schedule_id: nullableText,
})

/**
 * A missing field and null differ here: missing means that the request does not mention the field,
 * while null is a value of its own, such as no daily maximum.
 */
export const LinkChanges = LinkFields.partial()
export type LinkChanges = z.infer<typeof LinkChanges>

/**
 * An override replaces the weekly hours of its date completely, and the first one for a date wins.
 * A day without an entry is closed.
 */
const ScheduleFields = z.object({
  name: z.string().min(1),
  timezone: z.string().refine(isValidTimeZone),
  is_default: z.boolean(),
  /** The hours of each day, by its English name, such as "monday". */
  weekly_hours: z.record(z.string(), z.object({ enabled: z.boolean(), windows: z.array(hours) })),
  date_overrides: z.array(z.object({ date: z.iso.date(), available: z.boolean(), windows: z.array(hours) })),
  /** The accounts whose events make a time busy. Null means all. */
  busy_account_ids: z.array(z.string()).nullable(),
})

export const ScheduleChanges = ScheduleFields.partial()
export type ScheduleChanges = z.infer<typeof ScheduleChanges>

export type HostRow = Readonly<{
  dorov_id: string
  calendar_id: string
  display_name: string
  role: 'required' | 'optional'
  status: 'pending' | 'accepted' | 'declined'
  invited_at: string
  responded_at: string | null
  host_key: string
  invited_email: string
  cohost_status: 'invited' | 'expired' | 'undeliverable' | 'joined'
  /**
   * When true, busyTimes also blocks the events in the calendar of `invited_email`.
   */
  check_availability: boolean
  shares_availability: boolean
  relationship: 'owner' | 'same_org' | 'external'
  availability_schedule_id: string | null
}>

/** A booking link of the user. `cohosts` does not include the owner. */
export type Link = z.infer<typeof LinkFields> &
  Readonly<{ id: string; createdAt: string; cohosts: readonly HostRow[] }>

export type Schedule = z.infer<typeof ScheduleFields> & Readonly<{ id: string }>

export type Booking = Readonly<{
  id: string
  event_type_id: string
  event_type_name: string
  invitee_name: string
  invitee_email: string
  start_time: string
  end_time: string
  status: 'confirmed' | 'cancelled'
  invitee_notes: string | null
  answers: Readonly<Record<string, string>>
  invitee_timezone: string | null
  meeting_url: string | null
  location_type: Link['location']['type']
  location_value: string | null
  cancellation_reason: string | null
  hosts: readonly HostRow[]
  /**
   * The calendar event is what counts for the time: listValidBookings takes start and end from it
   * and skips the booking if it is gone.
   */
  eventId: string
}>

/** Somebody else's link to which the user is invited as a host. */
export type OthersLink = Readonly<{
  event_type_id: string
  name: string
  duration_minutes: number
  owner: Readonly<{ dorov_id: string; display_name: string; avatar_url: null }>
  booking_url: string
  my_row: HostRow
  /** Whether the owner's account supports co-hosts. */
  owner_cohost_v2: boolean
  owner_link_active: boolean
}>

export type SchedulingContext = CalendarContext &
  Readonly<{
    calendarOf: ReturnType<typeof peopleCalendars>
    links: Map<string, Link>
    /**
     * Must not become empty, because scheduleOf throws when it finds no schedule at all.
     */
    schedules: Map<string, Schedule>
    bookings: Map<string, Booking>
    othersLinks: Map<string, OthersLink>
  }>
