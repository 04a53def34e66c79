import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { PlannedEvent } from '../sample/calendars/planned-event.ts'
import type { EventFields } from './records.ts'

type PlannedTime = Pick<PlannedEvent, 'workday' | 'hour' | 'hours' | 'days' | 'rule'>
type EventTime = Pick<EventFields, 'start' | 'timeZone' | 'lengthMs' | 'isAllDay'>

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
const WEEKS_BEFORE = 8
const FRIDAY = 5

/** Returns the time of a planned event, relative to today and in this computer's time zone. */
export const timeOfPlanned = ({ workday, hour = 0, hours = 1, days, rule }: PlannedTime): EventTime => {
  const date = workdayFrom(workday)
    .toPlainDateTime({ hour: 0 })
    .add({ minutes: hour * 60 })
  return {
    start: String(rule ? date.subtract({ weeks: WEEKS_BEFORE }) : date),
    timeZone: systemTimeZone(),
    lengthMs: days ? days * DAY_MS : hours * HOUR_MS,
    isAllDay: days !== undefined,
  }
}

/** Counts working days from now. Day 0 is today, or Monday at a weekend. */
const workdayFrom = (workdays: number): Temporal.PlainDate => {
  let date = Temporal.Now.plainDateISO()
  while (date.dayOfWeek > FRIDAY) date = date.add({ days: 1 })
  for (let left = Math.abs(workdays); left > 0; ) {
    date = date.add({ days: Math.sign(workdays) })
    if (date.dayOfWeek <= FRIDAY) left--
  }
  return date
}
