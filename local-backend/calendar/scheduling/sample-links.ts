// Enters the booking links that were planned by hand, with bookings of the next days.

import { BOOKING_LINKS, LINKS_OF_OTHERS } from '../../sample/calendars/booking-links.ts'
import type { bookings } from './bookings.ts'
import type { hosts } from './hosts.ts'
import { type links, slugOf } from './links.ts'
import type { SchedulingContext } from './records.ts'
import { slotsOn } from './slots.ts'

type Operations = ReturnType<typeof links> & ReturnType<typeof hosts> & ReturnType<typeof bookings>

const DAY_MS = 86_400_000
const DAYS_AHEAD = 14

export const enterSampleLinks = (context: SchedulingContext, scheduling: Operations): void => {
  const [mailbox] = context.calendars.mailboxes
  if (!mailbox) return
  for (const { link, hosts: people = [], bookedBy = [] } of BOOKING_LINKS) {
    const { id } = scheduling.createLink(link)
    for (const { address } of people) scheduling.addHost(id, address, {})
    bookedBy.forEach(({ name, address: email, ...details }, index) => {
      const slot = findSlot(context, id, index + 2)
      if (slot) scheduling.book(id, slot.startMs, { name, email, ...details }, 'none')
    })
  }

  for (const { owner, name, minutes, isColleague, hasAccepted } of LINKS_OF_OTHERS) {
    const id = slugOf(name)
    const invitedAt = new Date(Date.now() - 2 * DAY_MS).toISOString()
    context.othersLinks.set(id, {
      event_type_id: id,
      name,
      duration_minutes: minutes,
      owner: { dorov_id: slugOf(owner.name), display_name: owner.name, avatar_url: null },
      booking_url: `https://www.viriroro.example/scheduling/${slugOf(owner.name)}/${id}`,
      my_row: {
        dorov_id: context.store.user.id,
        calendar_id: mailbox.owner.address,
        display_name: context.store.user.name,
        role: 'optional',
        status: hasAccepted ? 'accepted' : 'pending',
        invited_at: invitedAt,
        responded_at: hasAccepted ? invitedAt : null,
        host_key: `guest-${id}`,
        invited_email: mailbox.owner.address,
        cohost_status: hasAccepted ? 'joined' : 'invited',
        check_availability: hasAccepted,
        shares_availability: hasAccepted,
        relationship: isColleague ? 'same_org' : 'external',
        availability_schedule_id: null,
      },
    })
  }
}

/** Somewhere in the middle of the first free day after that many days. */
const findSlot = (context: SchedulingContext, linkId: string, daysAhead: number) => {
  const link = context.links.get(linkId)
  const today = Temporal.Now.plainDateISO()
  for (let days = daysAhead; link && days < daysAhead + DAYS_AHEAD; days++) {
    const slots = slotsOn(context, link, today.add({ days }))
    if (slots.length > 0) return slots[Math.floor(slots.length / 2)]
  }
  return undefined
}
