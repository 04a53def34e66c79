// Works out the times that a booking link offers.

import { sameEmail } from '#shared/mail/addresses.ts'
import { spanOf } from '../occurrences.ts'
import type { Occurrence } from '../records.ts'
import { mailboxOf } from './links.ts'
import type { Booking, Link, Schedule, SchedulingContext } from './records.ts'

export type Slot = Readonly<{ startMs: number; endMs: number }>
/** A busy time with the pauses that must stay free before and after it. */
type BusyTime = Slot & Readonly<{ beforeMs: number; afterMs: number }>

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
/**
 * How far ahead times are offered. Every date of a series up to the requested day is computed, so a request
 * for the year 9999 would block all others.
 */
const FARTHEST_YEARS = 5
const FARTHEST_DAYS = FARTHEST_YEARS * 366
const DAYS = ['monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday', 'sunday']

export const scheduleOf = ({ schedules }: SchedulingContext, link: Link): Schedule => {
  const all = [...schedules.values()]
  const schedule =
    schedules.get(link.availability_schedule_id ?? '') ?? all.find(({ is_default }) => is_default) ?? all[0]
  if (!schedule) throw new Error('A user always has a schedule')
  return schedule
}

/** Whether the guest has cancelled a booking by declining its invitation. */
export const isCalledOff = ({ guests }: Occurrence, { invitee_email: address }: Booking): boolean =>
  guests.some(guest => sameEmail(guest.address, address) && guest.response === 'declined')

/**
 * Lists the valid bookings with their present times: the owner may have moved or deleted a meeting in the
 * calendar.
 */
export const listValidBookings = ({ calendars, bookings }: SchedulingContext) =>
  [...bookings.values()].flatMap(booking => {
    // Includes mailboxes that are not connected: their meetings still take place.
    const event = calendars.findStored(booking.eventId)
    if (!event || booking.status !== 'confirmed' || isCalledOff(event, booking)) return []
    return [{ booking, isFree: event.isFree, ...spanOf(event) }]
  })

/** Lists the free times of one day in the schedule's time zone, as seen at `nowMs`. */
export const slotsOn = (
  context: SchedulingContext,
  link: Link,
  day: Temporal.PlainDate,
  nowMs = Date.now(),
): readonly Slot[] => {
  const schedule = scheduleOf(context, link)
  if (!mailboxOf(context, link) || !isOpenOn(link, day, schedule.timezone)) return []
  const [dayStart, dayEnd] = [day, day.add({ days: 1 })].map(
    date => date.toZonedDateTime(schedule.timezone).epochMilliseconds,
  ) as [number, number]
  const booked = listValidBookings(context).filter(
    ({ booking, startMs }) => booking.event_type_id === link.id && startMs >= dayStart && startMs < dayEnd,
  )
  if (link.max_bookings_per_day && booked.length >= link.max_bookings_per_day) return []

  const { beforeMs, afterMs } = buffersOf(link)
  const busy = busyTimes(context, link, schedule, dayStart, dayEnd)
  const earliestMs = nowMs + link.min_notice_hours * HOUR_MS
  const slots = openHours(schedule, day).flatMap(hours => cutIntoSlots(hours, link))
  // The owner's hours can overlap, so the same time may appear twice.
  return [...new Map(slots.map(slot => [slot.startMs, slot])).values()]
    .sort((one, other) => one.startMs - other.startMs)
    .filter(
      ({ startMs, endMs }) =>
        startMs >= earliestMs &&
        !busy.some(
          event =>
            event.startMs < endMs + Math.max(afterMs, event.beforeMs) &&
            event.endMs > startMs - Math.max(beforeMs, event.afterMs),
        ),
    )
}

const buffersOf = (link?: Link) => ({
  beforeMs: (link?.buffer_before_minutes ?? 0) * MINUTE_MS,
  afterMs: (link?.buffer_after_minutes ?? 0) * MINUTE_MS,
})

const isOpenOn = (link: Link, day: Temporal.PlainDate, timeZone: string): boolean => {
  const today = Temporal.Now.plainDateISO(timeZone)
  const date = String(day)
  if (Temporal.PlainDate.compare(day, today.add({ years: FARTHEST_YEARS })) > 0) return false
  switch (link.scheduling_window_type) {
    case 'rolling_days':
      return date <= String(today.add({ days: Math.min(link.scheduling_window_days, FARTHEST_DAYS) }))
    case 'date_range':
      return date >= (link.scheduling_window_start ?? date) && date <= (link.scheduling_window_end ?? date)
    case 'indefinite':
    case 'unlimited':
      return true
  }
}

const openHours = (schedule: Schedule, day: Temporal.PlainDate): readonly Slot[] => {
  const exception = schedule.date_overrides.find(({ date }) => date === String(day))
  const usual = schedule.weekly_hours[DAYS[day.dayOfWeek - 1] ?? '']
  const isOpen = exception ? exception.available : usual?.enabled
  const windows = isOpen ? ((exception ?? usual)?.windows ?? []) : []
  const instantOf = (clock: string): number => {
    const [hours = 0, minutes = 0] = clock.split(':').map(Number)
    const time = day.toPlainDateTime().add({ hours, minutes })
    return time.toZonedDateTime(schedule.timezone).epochMilliseconds
  }
  return windows.map(({ start_time, end_time }) => ({
    startMs: instantOf(start_time),
    // Time fields cannot enter 24:00, so 23:59 means the end of the day.
    endMs: instantOf(end_time.startsWith('23:59') ? '24:00' : end_time),
  }))
}

const cutIntoSlots = (hours: Slot, link: Link): readonly Slot[] => {
  const lengthMs = link.duration_minutes * MINUTE_MS
  const slots: Slot[] = []
  for (
    let startMs = hours.startMs;
    startMs + lengthMs <= hours.endMs;
    startMs += link.start_time_increment_minutes * MINUTE_MS
  )
    slots.push({ startMs, endMs: startMs + lengthMs })
  return slots
}

/**
 * Lists busy times on a day and around it: those of the user and of every host whose calendar counts, and all
 * bookings.
 */
const busyTimes = (
  context: SchedulingContext,
  link: Link,
  { busy_account_ids: accountIds }: Schedule,
  dayStart: number,
  dayEnd: number,
): readonly BusyTime[] => {
  const { calendars, calendarOf, links } = context
  const { beforeMs, afterMs } = buffersOf(link)
  const own = calendars.mailboxes
    .filter(({ accountId }) => accountIds?.includes(accountId) ?? true)
    .map(({ owner }) => owner.address)
  const checked = link.cohosts.filter(host => host.check_availability).map(host => host.invited_email)
  const events = [...own, ...checked]
    .flatMap(address => calendarOf(address)?.within(dayStart - beforeMs, dayEnd + afterMs) ?? [])
    .filter(({ availability }) => availability !== 'free' && availability !== 'working_elsewhere')
    .map(({ startMs, endMs }) => ({ startMs, endMs, ...buffersOf() }))
  // Includes bookings in calendars that do not count, so that no time is booked twice.
  const booked = listValidBookings(context)
    .filter(({ isFree }) => !isFree)
    .map(({ booking, startMs, endMs }) => ({
      startMs,
      endMs,
      ...buffersOf(links.get(booking.event_type_id)),
    }))
  return [...events, ...booked]
}
