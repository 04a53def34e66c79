// Changes a recurrence rule when the user edits one of its fields.

import { MAX_INTERVAL, ruleDateOnly, weekdayCodeForDate } from '#shared/calendar/recurrence.ts'
import type {
  RecurrenceFrequency,
  RecurrenceRule,
  WeekdayCode,
  WeekdayIndex,
} from '#shared/types/calendar-event.ts'
import { addDays, addMonths } from '../../days.ts'

/** The number of occurrences until the user enters one. */
const DEFAULT_COUNT = 10

type RuleEnd = 'never' | 'on' | 'after'

/** `weekdaysBefore` are the weekdays of the last weekly rule. */
export const changeFrequency = (
  rule: RecurrenceRule,
  frequency: RecurrenceFrequency,
  { startLocal, weekdaysBefore }: Readonly<{ startLocal: string; weekdaysBefore: readonly WeekdayCode[] }>,
): RecurrenceRule => {
  if (frequency === rule.frequency) return rule
  const { weekdays = [], index, ...kept } = rule
  if (frequency !== 'weekly') return { ...kept, frequency }
  const known = weekdays.length > 0 && !index ? weekdays : weekdaysBefore
  return { ...kept, frequency, weekdays: known.length > 0 ? known : [weekdayCodeForDate(startLocal)] }
}

export const shownWeekday = ({ weekdays }: RecurrenceRule, startLocal: string): WeekdayCode =>
  weekdays?.[0] ?? weekdayCodeForDate(startLocal)

/** Without an index, the event repeats on its day of the month. */
export const changeIndex = (
  rule: RecurrenceRule,
  index: WeekdayIndex | null,
  startLocal: string,
): RecurrenceRule => {
  const { index: _, weekdays: __, ...plain } = rule
  return index ? { ...plain, index, weekdays: [shownWeekday(rule, startLocal)] } : plain
}

export const endOf = ({ count, until }: RecurrenceRule): RuleEnd => {
  if (count) return 'after'
  return until ? 'on' : 'never'
}

export const changeEnd = (rule: RecurrenceRule, end: RuleEnd, startLocal: string): RecurrenceRule => {
  if (end === endOf(rule)) return rule
  const { count, until, ...endless } = rule
  if (end === 'never') return endless
  return end === 'on'
    ? { ...endless, until: until ?? yearAfter(startLocal) }
    : { ...endless, count: DEFAULT_COUNT }
}

/** The day one year later. For a leap day, this is 1 March. */
const yearAfter = (startLocal: string): string => {
  const day = ruleDateOnly(startLocal)
  const later = addMonths(day, 12)
  return later.slice(-2) === day.slice(-2) ? later : addDays(later, 1)
}

/** Moves a weekly rule along with the event, if the event repeated on its own weekday only. */
export const moveWithStart = (rule: RecurrenceRule, before: string, startLocal: string): RecurrenceRule => {
  const [weekday, another] = rule.weekdays ?? []
  const isOnStart = rule.frequency === 'weekly' && !another && weekday === weekdayCodeForDate(before)
  return isOnStart ? { ...rule, weekdays: [weekdayCodeForDate(startLocal)] } : rule
}

/** Removes everything but digits from an interval or count that is being typed. */
export const keepDigits = (text: string): string => text.replace(/\D/g, '').slice(0, 3)

export const clampNumber = (number: number): number => Math.min(Math.max(number, 1), MAX_INTERVAL)
