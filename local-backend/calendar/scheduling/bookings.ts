// Books and cancels times of booking links.

import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { sameEmail } from '#shared/mail/addresses.ts'
import { accountTroubles } from '../../mail/accounts.ts'
import { calendarRefusal } from '../calendar-refusal.ts'
import { PLATFORMS } from '../calendars.ts'
import { eventWrites } from '../event-writes.ts'
import { spanOf } from '../occurrences.ts'
import { getLink, hostsOf, mailboxOf, notFound } from './links.ts'
import type { Booking, SchedulingContext } from './records.ts'
import { isCalledOff, listValidBookings, scheduleOf, slotsOn } from './slots.ts'

/**
 * Coercion lets `limit` arrive as text from a query string: "5" becomes 5, while -1 or 2.5 is
 * rejected. A limit of 0 is valid and gives an empty list.
 */
export const BookingQuery = z.object({
  event_type_id: z.string().optional(),
  status: z.string().optional(),
  start_after: z.iso.datetime({ offset: true }).optional(),
  limit: z.coerce.number().int().nonnegative().optional(),
})

/**
 * What the guest enters in the form. `answers` is keyed by the id of the link's custom question,
 * not by its label.
 */
export type Guest = Readonly<{
  name: string
  email: string
  timeZone?: string | undefined
  notes?: string
  answers?: Readonly<Record<string, string>>
}>

/**
 * Inside this function `bookings` means the map of stored bookings from the context, which hides
 * the function's own name. All three methods work on that map. The calendar remains the authority
 * on time and attendance, so a stored booking can lag behind its event.
 */
export const bookings = (context: SchedulingContext) => {
  const { store, calendars, bookings } = context
  const events = eventWrites(context)

  /**
   * Updates a booking from the calendar: the owner may have moved or deleted the meeting there, and the guest
   * may have declined it.
   */
  const updateFromCalendar = (booking: Booking): Booking => {
    // Includes mailboxes that are not connected: their meetings still take place.
    const event = calendars.findStored(booking.eventId)
    // The result is a copy, and the map keeps the old record. An owner's change is therefore
    // worked out anew at the next listing.
    if (!event) return { ...booking, status: 'cancelled' }
    const { startMs, endMs } = spanOf(event)
    return {
      ...booking,
      start_time: new Date(startMs).toISOString(),
      end_time: new Date(endMs).toISOString(),
      ...(isCalledOff(event, booking) && { status: 'cancelled' }),
    }
  }

  return {
    /** Books a time: creates the event with all hosts and the guest, and sends the invitation. */
    book(
      linkId: string,
      startMs: number,
      guest: Guest,
      { invitations = 'all', nowMs }: Readonly<{ invitations?: 'all' | 'none'; nowMs?: number }> = {},
    ): Booking {
      const link = getLink(context, linkId)
      // A link that is not active gives the same 404 as an unknown id, so a guest cannot tell the
      // two apart.
      if (link.status !== 'active') throw notFound()
      // This has to come before the slot check, since the guest's own first booking may already
      // occupy the time and the repeat would then be refused. Link, start and address must all
      // match. The second form's notes and answers are dropped, because the first booking is
      // returned as it is.
      const earlier = listValidBookings(context).find(
        ({ booking, ...standing }) =>
          booking.event_type_id === link.id &&
          standing.startMs === startMs &&
          sameEmail(booking.invitee_email, guest.email),
      )
      // After a double click the form arrives twice, and the browser shows the second answer.
      if (earlier) return earlier.booking
      const mailbox = mailboxOf(context, link)
      const { timezone } = scheduleOf(context, link)
      const start = Temporal.Instant.fromEpochMilliseconds(startMs)
      // Slots are worked out per calendar day in the schedule's time zone, so the day must be
      // taken there and not in UTC. 23:30 UTC on Monday is 08:30 on Tuesday in Tokyo, and the
      // search must then cover Tuesday.
      const day = start.toZonedDateTimeISO(timezone).toPlainDate()
      // The start has to equal an offered slot to the millisecond. A time between two slots is
      // refused like a taken one, which also keeps callers from choosing their own times.
      const slot = slotsOn(context, link, day, nowMs).find(candidate => candidate.startMs === startMs)
      if (!mailbox || !slot) throw calendarRefusal(409, 'slot_taken', 'This time is no longer free')

      const { type, value } = link.location
      const { name, email, timeZone = null, notes = '', answers = {} } = guest
      const hosts = hostsOf(context, link)
      // Hosts who have not joined get no invitation to the meeting, although `hosts` in the
      // booking still lists them.
      const joined = link.cohosts.filter(host => host.cohost_status === 'joined')
      // Going through the link's questions keeps their order and leaves out unanswered ones. An
      // answer to an id that the link does not have stays out of the description but is still
      // stored in the booking.
      const lines = link.custom_questions.flatMap(({ id, label }) =>
        answers[id] ? `${label}: ${answers[id]}` : [],
      )
      // Both ends come from the slot, so the link's rules and not the guest decide the length.
      // Event and booking share these values and start out equal.
      const times = {
        start_time: new Date(slot.startMs).toISOString(),
        end_time: new Date(slot.endMs).toISOString(),
      }
      // A link's `calendar_id` may also name an account. If no calendar is found under it, the
      // event is created without a calendar id.
      const calendar = link.calendar_id && calendars.findCalendar(mailbox, link.calendar_id)
      const hasVideo = type === 'video' && link.video_provider !== 'none'
      // The event comes first, because the booking needs its id and its meeting URL. If creation
      // throws, no booking is stored.
      const { event_id: eventId } = events.createEvent({
        ...times,
        platform: PLATFORMS[mailbox.provider],
        account_email: mailbox.owner.address,
        timezone,
        title: `${link.name}: ${name}`,
        description: [notes, ...lines].filter(Boolean).join('\n'),
        location: value,
        attendees: [email, ...joined.map(host => host.invited_email)],
        add_online_meeting: hasVideo,
        send_updates: invitations,
        ...(calendar && { calendar_id: calendar.id }),
        ...(hasVideo && link.video_provider !== 'auto' && { online_meeting_provider: link.video_provider }),
      })
      // Link name and hosts are copied as they are now, so later changes to the link do not alter
      // this booking.
      const booking: Booking = {
        ...times,
        id: randomUUID(),
        event_type_id: link.id,
        event_type_name: link.name,
        invitee_name: name,
        invitee_email: email,
        status: 'confirmed',
        invitee_notes: notes || null,
        answers,
        invitee_timezone: timeZone,
        meeting_url: calendars.get(eventId).meeting?.url ?? null,
        location_type: type,
        location_value: value,
        cancellation_reason: null,
        hosts,
        eventId,
      }
      bookings.set(booking.id, booking)
      return booking
    },

    // The calendar's state is applied before filtering and sorting. A meeting moved from Monday to
    // Friday is thus filtered and sorted as Friday, and a deleted one matches the status
    // "cancelled". `start_after` is exclusive.
    listBookings({ event_type_id, status, start_after, limit }: z.infer<typeof BookingQuery>) {
      const found = [...bookings.values()]
        .map(updateFromCalendar)
        .filter(
          booking =>
            (!event_type_id || booking.event_type_id === event_type_id) &&
            (!status || booking.status === status) &&
            (!start_after || Date.parse(booking.start_time) > Date.parse(start_after)),
        )
        .sort((one, other) => Date.parse(one.start_time) - Date.parse(other.start_time))
      // Without a limit, `slice` returns the whole list. `eventId` is internal and is taken out of
      // the answer.
      return found.slice(0, limit).map(({ eventId: _, ...record }) => record)
    },

    /**
     * Cancels a booking. The calendar tells the guest. A calendar that does not answer or is not connected
     * keeps the event.
     */
    cancelBooking(id: string, reason?: string) {
      const booking = bookings.get(id)
      if (!booking) throw calendarRefusal(404, 'scheduling_not_found', 'There is no such booking')
      // Cancelling twice is harmless: the first reason stays, and the calendar is not contacted
      // again.
      if (booking.status === 'cancelled') return { calendar_sync_failed: false }
      // The booking is cancelled before the calendar is tried, so it stays cancelled even when the
      // answer is `calendar_sync_failed: true`.
      bookings.set(id, { ...booking, status: 'cancelled', cancellation_reason: reason ?? null })
      const event = calendars.findStored(booking.eventId)
      // If the event is already gone, there is nothing left to synchronise, so this counts as
      // success.
      if (!event) return { calendar_sync_failed: false }
      const mailbox = calendars.mailboxOf(event.event)
      // `findStored` also returns events of mailboxes that are not connected, hence the check
      // before anything is written.
      if (!calendars.mailboxes.includes(mailbox) || store.of(accountTroubles).has(mailbox.accountId))
        return { calendar_sync_failed: true }
      const platform = PLATFORMS[mailbox.provider]
      // The owner may have removed the guest from the meeting. Then nobody has to be told.
      if (event.guests.length === 0) events.deleteEvent(booking.eventId, platform, 'all')
      else events.cancelEvent(booking.eventId, platform, { scope: 'all' })
      return { calendar_sync_failed: false }
    },
  }
}
