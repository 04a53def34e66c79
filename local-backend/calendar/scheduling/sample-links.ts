// Adds the hand-written booking links, with bookings of the last and the next days.

import { BOOKING_LINKS, LINKS_OF_OTHERS } from '../../sample/calendars/booking-links.ts'
import type { bookings } from './bookings.ts'
import type { cohosting } from './cohosting.ts'
import type { hosts } from './hosts.ts'
import type { links } from './links.ts'
import type { SchedulingContext } from './records.ts'
import { slotsOn } from './slots.ts'

type Operations = ReturnType<typeof links> &
  ReturnType<typeof hosts> &
  ReturnType<typeof cohosting> &
  ReturnType<typeof bookings>

const DAY_MS = 86_400_000
const MAX_BUSY_DAYS = 14
/** How many days before a meeting its booking was made. */
const BOOKED_DAYS_BEFORE = 5

export const enterSampleLinks = (context: SchedulingContext, scheduling: Operations): void => {
  const [mailbox] = context.calendars.mailboxes
  if (!mailbox) return
  for (const { link, hours, hosts: people = [], bookedBy = [] } of BOOKING_LINKS) {
    const schedule = hours && scheduling.createSchedule(hours)
    const { id } = scheduling.createLink({ ...link, availability_schedule_id: schedule?.id ?? null })
    for (const { address } of people) scheduling.addHost(id, address)
    for (const { daysFromNow, cancelledBecause, name, address: email, ...details } of bookedBy) {
      const nowMs = Date.now() + (Math.min(daysFromNow, 0) - BOOKED_DAYS_BEFORE) * DAY_MS
      const slot = findSlot(context, id, daysFromNow, nowMs)
      if (!slot) continue
      const guest = { name, email, ...details }
      const booking = scheduling.book(id, slot.startMs, guest, { invitations: 'none', nowMs })
      if (cancelledBecause) scheduling.cancelBooking(booking.id, cancelledBecause)
    }
  }

  for (const { steps = [], ...invitation } of LINKS_OF_OTHERS) {
    const id = scheduling.inviteUser(invitation)
    for (const step of steps) scheduling.takeOwnStep(id, step)
  }
}

/**
 * Finds a free time in the middle of the next day that has one. For a day in the past it searches backwards.
 */
const findSlot = (context: SchedulingContext, linkId: string, daysFromNow: number, nowMs: number) => {
  const link = context.links.get(linkId)
  const first = Temporal.Now.plainDateISO().add({ days: daysFromNow })
  for (let busyDays = 0; link && busyDays < MAX_BUSY_DAYS; busyDays++) {
    const day = first.add({ days: daysFromNow < 0 ? -busyDays : busyDays })
    const slots = slotsOn(context, link, day, nowMs)
    if (slots.length > 0) return slots[Math.floor(slots.length / 2)]
  }
  return undefined
}
