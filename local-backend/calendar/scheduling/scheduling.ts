// Joins all operations on booking links, which are in memory.

import { joinOperations } from '#shared/join-operations.ts'
import type { CalendarContext } from '../calendars.ts'
import { peopleCalendars } from '../people-calendars.ts'
import { bookings } from './bookings.ts'
import { cohosting } from './cohosting.ts'
import { hosts } from './hosts.ts'
import { links, newSchedule } from './links.ts'
import type { SchedulingContext } from './records.ts'
import { enterSampleLinks } from './sample-links.ts'

/**
 * Opens the booking links over a calendar context: it builds the shared maps, binds the joined
 * operations to them and returns both together.
 */
const createOperations = joinOperations({ bookings, cohosting, hosts, links })

export const openScheduling = (calendarContext: CalendarContext) => {
  // Entered from the start because scheduleOf needs at least one schedule, and links without their
  // own fall back to the default.
  const schedule = newSchedule({ is_default: true })
  const context: SchedulingContext = {
    ...calendarContext,
    calendarOf: peopleCalendars(calendarContext),
    links: new Map(),
    schedules: new Map([[schedule.id, schedule]]),
    bookings: new Map(),
    othersLinks: new Map(),
  }
  const scheduling = createOperations(context)
  // Comes last because the samples are entered through the operations themselves.
  if (context.store.sample?.isLifelike) enterSampleLinks(context, scheduling)
  return { ...scheduling, context }
}

export type Scheduling = ReturnType<typeof openScheduling>
