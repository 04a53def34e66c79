// Simulates a person who plans, moves, answers and deletes single events and series.

import type { CalendarEvent, RecurringScope } from '#shared/types/calendar-event.ts'
import { ask } from '../ask.ts'
import { isOfScenario } from '../desks.ts'
import type { Answer } from '../possible.ts'
import { type DateState, dayOf, type PlannedEvent, randomHour, timesAt, WEEKS, WINDOW } from './agenda.ts'
import type { Planner } from './planner.ts'

/**
 * The row is what a list showed and may be stale, while planned is the agenda's own record. The
 * day tells which date of a series was picked.
 */
type Chosen = Readonly<{ planned: PlannedEvent; row: CalendarEvent; day: string }>
/**
 * The answer decides how becomes is recorded: as the only possible state, or as one beside the
 * earlier state. Empty days mean that nothing was asked.
 */
type Change = Readonly<{ days: readonly string[]; becomes: Partial<DateState>; answer: Answer }>

/**
 * Counts across all planners, so that each placeEvent asks for a room not used before and a lost
 * change cannot look like a successful one.
 */
let roomCount = 0

export const planEvent = async (planner: Planner): Promise<void> => {
  const { agenda, random } = planner
  const unsure = [...agenda.events.values()].find(({ isUnsure }) => isUnsure)
  // Repeats a request whose result is unknown, as a window does.
  if (unsure && random.chance()) return create(planner, unsure)
  // Two of three new events are single ones. Invitations are not planned here, because they come
  // from receiveInvitation.
  const kind = random.pick(['alone', 'alone', 'series'] as const)
  const platform = random.pick(['google', 'outlook'] as const)
  // The event enters the agenda before the request starts, so a kill in between still leaves a
  // record to check.
  return create(planner, agenda.plan({ kind, platform }, random.below).planned)
}

/**
 * A repeated request carries the same title, draftId, time and place as the first, because all of
 * them are read from the record.
 */
const create = async ({ world, accounts }: Planner, planned: PlannedEvent): Promise<void> => {
  const { title, kind, platform, dates, draftId } = planned
  const [[day = '', state] = []] = dates
  // Takes the first possible value of each field. An unsure event is not changed by changeEvent or
  // changeElsewhere, so this is still the planned value.
  const [[hour = 0] = [], [location = ''] = []] = [[...(state?.hour ?? [])], [...(state?.location ?? [])]]
  const created = await ask(
    world.call('nativeAgent', 'calendarConfirm', {
      action: 'create',
      platform,
      account: accounts[platform],
      title,
      location,
      ...timesAt(day, hour),
      draftId,
      ...(kind === 'series' && { recurrence: { frequency: 'weekly', interval: 1, count: WEEKS } }),
    }),
  )
  // Being cut off leaves open whether the event exists. A later answered repeat clears the mark,
  // and so does checkCalendar.
  planned.isUnsure = created.answer === 'cut off'
}

export const changeEvent = async (planner: Planner): Promise<void> => {
  const chosen = await chooseEvent(planner)
  if (!chosen) return
  const { planned } = chosen
  // Events other than invitations are moved twice as often as they are placed. For an invitation,
  // moveEvent does nothing and placeEvent answers it, so two of the three choices send a response.
  const changes = [moveEvent, placeEvent, planned.kind === 'invitation' ? answerInvitation : moveEvent]
  const change = planner.random.chance(0.2) ? deleteEvent : planner.random.pick(changes)
  const { days, becomes, answer } = await change(planner, chosen)
  // Also records a change that was cut off, since it may have reached the server.
  planner.agenda.recordChange(planned, days, becomes, answer)
}

/** Chooses an event from what the window shows, which may be older than the server's state. */
const chooseEvent = async ({ world, agenda, random }: Planner): Promise<Chosen | undefined> => {
  const list = await ask(
    random.chance()
      ? world.call('calendar', 'listEvents', WINDOW)
      : world.call('calendar', 'listEventsCached', WINDOW),
  )
  // A list that was cut off counts as empty, so this step then changes nothing.
  const rows =
    list.answer === 'given' ? list.data.events.filter(({ title }) => isOfScenario({ subject: title })) : []
  if (rows.length === 0) return undefined
  const row = random.pick(rows)
  const planned = agenda.events.get(row.title)
  // An unsure event is skipped, because planEvent may still repeat its creation with the original
  // values.
  return planned && !planned.isUnsure ? { planned, row, day: dayOf(row) } : undefined
}

/**
 * Renames the fields of a list row to those the requests use. The etag is the one the list showed,
 * even if the server has a newer one.
 */
const namesOf = ({ id: eventId, source: platform, accountEmail, calendarId, etag }: CalendarEvent) => ({
  eventId,
  platform,
  accountEmail,
  calendarId,
  etag,
})

/**
 * Only a series can be changed as a whole. The days must cover the same dates as the scope, or the
 * agenda would expect the change on the wrong ones.
 */
const chooseScope = ({ random }: Planner, { planned, day }: Chosen) => {
  const isForAll = planned.kind === 'series' && random.chance(0.3)
  const scope: RecurringScope = isForAll ? 'all' : 'single'
  return { scope, days: isForAll ? [...planned.dates.keys()] : [day] }
}

/**
 * Moves one date, even of a series, and changes only its hour. The day stays the same, so it can
 * remain the key of the date in the agenda.
 */
const moveEvent = async ({ world, random }: Planner, { planned, row, day }: Chosen): Promise<Change> => {
  // Guests cannot move a meeting.
  if (planned.kind === 'invitation') return { days: [], becomes: {}, answer: 'given' }
  const hour = randomHour(random.below)
  const change = { ...namesOf(row), editScope: 'single', ...timesAt(day, hour) } as const
  const { answer } = await ask(world.call('calendar', 'updateEvent', change))
  return { days: [day], becomes: { hour }, answer }
}

const placeEvent = async (planner: Planner, chosen: Chosen): Promise<Change> => {
  if (chosen.planned.kind === 'invitation') return answerInvitation(planner, chosen)
  const { scope, days } = chooseScope(planner, chosen)
  const location = `room ${++roomCount}`
  const change = { ...namesOf(chosen.row), editScope: scope, location }
  const { answer } = await ask(planner.world.call('calendar', 'updateEvent', change))
  return { days, becomes: { location }, answer }
}

const answerInvitation = async ({ world, random }: Planner, { row, day }: Chosen): Promise<Change> => {
  const { id: eventId, source: platform, accountEmail } = row
  const response = random.pick(['accepted', 'tentative', 'declined'] as const)
  const { answer } = await ask(
    world.call('calendar', 'respondEvent', { eventId, platform, accountEmail, response }),
  )
  return { days: [day], becomes: { response }, answer }
}

const deleteEvent = async (planner: Planner, chosen: Chosen): Promise<Change> => {
  const { scope, days } = chooseScope(planner, chosen)
  // This call takes the address as account and the scope as scope, unlike updateEvent, which takes
  // accountEmail and editScope.
  const { accountEmail: account, ...names } = namesOf(chosen.row)
  const { answer } = await ask(
    planner.world.call('nativeAgent', 'calendarConfirm', {
      ...names,
      account,
      action: 'delete',
      scope,
      deleteMode: chosen.planned.kind === 'invitation' ? 'remove-from-mine' : 'personal',
    }),
  )
  return { days, becomes: { isThere: false }, answer }
}
