// Simulates a person who works in the calendars of the Gmail and the Outlook account until the application is
// killed.

import type { Calendar } from '#local-backend/calendar/calendar.ts'
import { openCalendar } from '#local-backend/calendar/calendar-route.ts'
import { createEvent } from '#local-backend/calendar/new-event.ts'
import type { SeededRandom } from '#tests/support/seeded-random.ts'
import type { World } from '../../world.ts'
import { Agenda, type PlannedEvent, timesAt } from './agenda.ts'

/**
 * Holds two ways to the same calendars: world acts through the application, while server works
 * directly on the backend's store. The agenda records what both have done.
 */
export type Planner = Readonly<{
  world: World
  random: SeededRandom
  agenda: Agenda
  accounts: Readonly<Record<PlannedEvent['platform'], string>>
  server: Calendar
}>

const COLLEAGUE = { name: 'Ada', address: 'ada@outside.example' }

export const openPlanner = async (world: World, random: SeededRandom): Promise<Planner> => {
  const { gmail, outlook } = world.servers
  return {
    world,
    random,
    agenda: new Agenda(),
    accounts: { google: gmail.owner.address, outlook: outlook.owner.address },
    server: await openCalendar(world.app.backend.store),
  }
}

/**
 * Creates the event directly on the server. No answer can be cut off here, so the event is not
 * marked as unsure.
 */
export const receiveInvitation = ({ world, random, agenda, server }: Planner): void => {
  const platform = random.pick(['google', 'outlook'] as const)
  const { planned, first, state } = agenda.plan({ kind: 'invitation', platform }, random.below)
  const mailbox = world.servers[platform === 'google' ? 'gmail' : 'outlook']
  // The start comes from the hour that the agenda recorded, in UTC, which is also how
  // checkCalendar reads it. The event lasts one hour, and the owner of the mailbox is a guest who
  // has not answered yet.
  createEvent(server.calendars, mailbox, {
    title: planned.title,
    location: state.location,
    start: timesAt(first, state.hour).startTime,
    lengthMs: 3_600_000,
    timeZone: 'UTC',
    organizer: COLLEAGUE,
    guests: [{ ...mailbox.owner, response: 'needsAction' }],
  })
}

/** Changes an event on another device while the application is not running. */
export const changeElsewhere = ({ random, agenda, server }: Planner): void => {
  // Takes only single events whose creation is settled, so that the scope single covers the whole
  // event.
  const known = [...agenda.events.values()].filter(({ kind, isUnsure }) => kind === 'alone' && !isUnsure)
  const planned = known.length > 0 && random.pick(known)
  const event = planned && server.calendars.events.find(({ title }) => title === planned.title)
  // Nothing is left to change if no event qualifies, or if the server no longer has the chosen one
  // because it was deleted earlier.
  if (!event) return
  const days = [...planned.dates.keys()]
  const { platform } = planned
  if (random.chance(0.3)) {
    server.deleteEvent(event.id, platform, 'single')
    // Recorded as given, because the change was made on the server itself and its effect is not in
    // doubt.
    agenda.recordChange(planned, days, { isThere: false }, 'given')
  } else {
    const location = `elsewhere ${random.below(1000)}`
    server.updateEvent(event.id, { platform, edit_scope: 'single' }, { location })
    agenda.recordChange(planned, days, { location }, 'given')
  }
}
