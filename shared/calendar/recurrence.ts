// The rules by which events repeat, as editors set them and screens compare them. `startLocal` is a clock
// time that begins with its date, such as "2024-05-06T09:30".

import type {
  RecurrenceFrequency,
  RecurrenceRule,
  WeekdayCode,
  WeekdayIndex,
} from '#shared/types/calendar-event.ts'

export const FREQUENCIES = [
  'daily',
  'weekly',
  'monthly',
  'yearly',
] as const satisfies readonly RecurrenceFrequency[]

/** The weekdays in the order in which rules list them. */
export const WEEKDAY_CODES = [
  'MO',
  'TU',
  'WE',
  'TH',
  'FR',
  'SA',
  'SU',
] as const satisfies readonly WeekdayCode[]

/** The weekdays in the order in which an editor offers them. */
export const WEEKDAY_CHIP_ORDER: readonly WeekdayCode[] = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA']

/** Limits the interval and the count. */
export const MAX_INTERVAL = 999

/** A rule that need not make sense yet: a form is half filled in, or an assistant has written it. */
type DraftRule = Readonly<{
  frequency: RecurrenceFrequency
  interval?: unknown
  weekdays?: readonly unknown[] | undefined
  index?: WeekdayIndex | undefined
  count?: unknown
  until?: string | undefined
}>

type GivenRule = DraftRule | null | undefined

const RULE_PRESETS = ['daily', 'weekly', 'monthly'] as const

export type RulePreset = (typeof RULE_PRESETS)[number]

/** Returns the same rule for all that mean the same. */
export const normalizeRule = (rule: DraftRule): RecurrenceRule => {
  const { frequency, index, until } = rule
  const interval = Math.min(Math.max(Math.trunc(Number(rule.interval) || 1), 1), MAX_INTERVAL)
  const weekdays = weekdaysOf(rule)
  const count = Number(rule.count)
  const isNthWeekday = supportsWeekdayIndex(frequency) && index !== undefined && weekdays.length === 1
  return {
    frequency,
    interval,
    ...(isNthWeekday && { index }),
    ...((isNthWeekday || (frequency === 'weekly' && weekdays.length > 0)) && { weekdays }),
    ...(Number.isFinite(count) && count >= 1
      ? { count: Math.min(Math.trunc(count), MAX_INTERVAL) }
      : until && { until: ruleDateOnly(until) }),
  }
}

const weekdaysOf = ({ weekdays = [] }: Pick<DraftRule, 'weekdays'>): readonly WeekdayCode[] =>
  WEEKDAY_CODES.filter(code => weekdays.includes(code))

/** Whether a rule can name the first Monday and the like: only months have one. */
const supportsWeekdayIndex = (frequency: RecurrenceFrequency): boolean =>
  frequency === 'monthly' || frequency === 'yearly'

export const sameRule = (one: GivenRule, other: GivenRule): boolean =>
  one && other
    ? JSON.stringify(normalizeRule(one)) === JSON.stringify(normalizeRule(other))
    : Boolean(one) === Boolean(other)

export const presetRule = (preset: RulePreset, startLocal: string): RecurrenceRule =>
  preset === 'daily' || preset === 'monthly'
    ? { frequency: preset, interval: 1 }
    : { frequency: 'weekly', interval: 1, weekdays: [weekdayCodeForDate(startLocal)] }

export const matchedPreset = (rule: GivenRule, startLocal: string): RulePreset | null =>
  RULE_PRESETS.find(preset => sameRule(rule, presetRule(preset, startLocal))) ?? null

/** Adds or removes a weekday. A rule keeps its last one. */
export const toggleWeekday = (rule: RecurrenceRule, code: WeekdayCode): RecurrenceRule => {
  const { weekdays = [] } = rule
  const isChosen = weekdays.includes(code)
  const chosen = weekdaysOf({
    weekdays: isChosen ? weekdays.filter(other => other !== code) : [...weekdays, code],
  })
  return chosen.length > 0 ? { ...rule, weekdays: chosen } : rule
}

export type RuleProblem = 'weekly-no-day' | 'index-no-weekday' | 'until-before-start'

/** Returns why a rule cannot be saved, or null when it can. */
export const ruleProblem = (
  rule: RecurrenceRule | null | undefined,
  startLocal: string,
): RuleProblem | null => {
  if (!rule) return null
  const { frequency, weekdays = [], index, until } = rule
  if (frequency === 'weekly' && weekdays.length === 0) return 'weekly-no-day'
  if (index && !(supportsWeekdayIndex(frequency) && weekdays.length === 1)) return 'index-no-weekday'
  return until && ruleDateOnly(until) < ruleDateOnly(startLocal) ? 'until-before-start' : null
}

export const ruleDateOnly = (startLocal: string): string => startLocal.slice(0, 10)

/** Returns Monday for a text that begins with no date. */
export const weekdayCodeForDate = (startLocal: string): WeekdayCode =>
  WEEKDAY_CHIP_ORDER[dateOf(startLocal)?.getUTCDay() ?? 1] ?? 'MO'

/** Returns 1 for a text that begins with no date. */
export const dayOfMonthForDate = (startLocal: string): number => dateOf(startLocal)?.getUTCDate() ?? 1

const dateOf = (startLocal: string): Date | null => {
  const date = new Date(`${ruleDateOnly(startLocal)}T00:00Z`)
  return Number.isNaN(date.getTime()) ? null : date
}
