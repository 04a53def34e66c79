// Enters the booking links that were planned by hand, with bookings of the next days.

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

const DAYS_AHEAD = 14

export const enterSampleLinks = (context: SchedulingContext, scheduling: Operations): void => {
  const [mailbox] = context.calendars.mailboxes
  if (!mailbox) return
  for (const { link, hosts: people = [], bookedBy = [] } of BOOKING_LINKS) {
    const { id } = scheduling.createLink(link)
    for (const { address } of people) scheduling.addHost(id, address)
    bookedBy.forEach(({ name, address: email, ...details }, index) => {
      const slot = findSlot(context, id, index + 2)
      if (slot) scheduling.book(id, slot.startMs, { name, email, ...details }, 'none')
    })
  }

  for (const { steps = [], ...invitation } of LINKS_OF_OTHERS) {
    const id = scheduling.inviteUser(invitation)
    for (const step of steps) scheduling.takeOwnStep(id, step)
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
