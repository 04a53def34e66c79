// Reads a time that the user types in English or Chinese: "mon 9am", "3天后", "dec 25th", "下午3点".

import {
  atLocal,
  atWall,
  daysUntilMonday,
  EVENING_HOUR,
  isAfter,
  MORNING_HOUR,
  toWholeMinute,
  type WallTime,
  withinWindow,
} from './snooze-times.ts'
import { isDayFirst, matchWeekday, normalize } from './weekday-names.ts'

/** `days` is 1 for midnight at the end of the day that the text names. */
type TypedTime = WallTime & Readonly<{ days: number }>
/** Null when a clock change skips the typed time on that day. */
type TimeInDays = (days: number, defaultHour?: number) => Temporal.ZonedDateTime | null

const RELATIVE_UNITS = [
  [/^(?:in )?(\d{1,3}) ?(?:m|mins?|minutes?)$|^(\d{1,3}) ?分钟后?$/, 'minutes'],
  [/^(?:in )?(\d{1,3}) ?(?:h|hrs?|hours?)$|^(\d{1,3}) ?个?小时后?$/, 'hours'],
  [/^(?:in )?(\d{1,3}) ?(?:d|days?)$|^(\d{1,3}) ?天后?$/, 'days'],
  [/^(?:in )?(\d{1,3}) ?(?:w|wks?|weeks?)$|^(\d{1,3}) ?(?:周|个?星期)后?$/, 'weeks'],
] as const

const NOON = /\bnoon\b/
// An impossible time, such as 13pm or 9:75, does not match as a whole, and the rest is no day either.
const ENGLISH_TIME = /\b(0?[1-9]|1[0-2])(?::([0-5]\d))? *([ap])m?\b/
const CHINESE_OR_24_HOUR_TIME =
  /(上午|早上|早|中午|下午|晚上|晚)? *(?<!\d)([01]?\d|2[0-3])(?::([0-5]\d)(?!\d)| *点 *(?:(半)|([0-5]?\d)(?: *分)?)?)/

/** "明" and "今" remain of "明晚8点" and "今晚8点" when the time is taken out. Today alone has no hour. */
const DAY_WORDS: readonly Readonly<{ words: readonly string[]; days: number; hour?: number }>[] = [
  { words: ['tomorrow', 'tom', 'tmr', 'tmrw', '明天', '明早', '明'], days: 1, hour: MORNING_HOUR },
  { words: ['明晚'], days: 1, hour: EVENING_HOUR },
  { words: ['tonight', '今晚'], days: 0, hour: EVENING_HOUR },
  { words: ['today', '今天', '今'], days: 0 },
]

const WEEK_PREFIX = /^(?:(next |下个?)|this |本|这个?)? *(.*)$/

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
const DATE_WITH_MONTH_NAMED = [
  /^(?<month>[a-z]{3,9})\.? (?<day>\d{1,2})(?:st|nd|rd|th)?$/,
  /^(?<day>\d{1,2}) (?<month>[a-z]{3,9})$/,
  /^(?<month>\d{1,2})月(?<day>\d{1,2})[日号]?$/,
]

/** Reads the typed time. Null for a text without one, or for a time that a conversation cannot be snoozed until. */
export const parseSnoozeInput = (
  input: string,
  now: Temporal.ZonedDateTime,
  locale: string,
): Temporal.ZonedDateTime | null => {
  const text = normalize(input)
  return withinWindow(parseRelative(text, now) ?? parseDayAndTime(text, now, locale), now)
}

export const snoozeInputExamples = (locale: string): readonly string[] => {
  if (/^zh-(?:tw|hk|hant)/i.test(locale)) return ['週六', '週一 9點', '3天後']
  return locale.startsWith('zh') ? ['周六', '周一 9点', '3天后'] : ['sat', 'mon 9am', 'in 3 days']
}

const parseRelative = (text: string, now: Temporal.ZonedDateTime): Temporal.ZonedDateTime | null => {
  for (const [pattern, unit] of RELATIVE_UNITS) {
    const match = pattern.exec(text)
    if (!match) continue
    const count = Number(match[1] ?? match[2])
    if (unit === 'minutes' || unit === 'hours') return toWholeMinute(now.add({ [unit]: count }))
    return atLocal(now, unit === 'weeks' ? 7 * count : count, { hour: MORNING_HOUR, minute: 0 })
  }
  return null
}

const parseDayAndTime = (
  text: string,
  now: Temporal.ZonedDateTime,
  locale: string,
): Temporal.ZonedDateTime | null => {
  if (text === '') return null
  const { time, day } = extractTime(text)
  const inDays: TimeInDays = (days, hour = MORNING_HOUR) =>
    atWall(now, days + (time?.days ?? 0), time ?? { hour, minute: 0 })

  if (day === '') return isAfter(inDays(0), now) ? inDays(0) : inDays(1)
  const dayWord = DAY_WORDS.find(({ words }) => words.includes(day))
  if (dayWord) return time || dayWord.hour !== undefined ? inDays(dayWord.days, dayWord.hour) : null

  const [, next, word = ''] = WEEK_PREFIX.exec(day) ?? []
  const weekday = matchWeekday(word, locale)
  if (weekday === null) return next ? null : parseDate(word, now, isDayFirst(locale), inDays)
  if (next) return inDays(daysUntilMonday(now) + weekday - 1)
  const isLaterToday = time !== null && isAfter(atLocal(now, time.days, time), now)
  return inDays((weekday - now.dayOfWeek + 7) % 7 || (isLaterToday ? 0 : 7))
}

/** Splits the text into the time of day and the rest, which names the day. */
const extractTime = (text: string): Readonly<{ time: TypedTime | null; day: string }> => {
  for (const [pattern, read] of [
    [NOON, () => ({ hour: 12, minute: 0, days: 0 })],
    [ENGLISH_TIME, readEnglishTime],
    [CHINESE_OR_24_HOUR_TIME, readChineseTime],
  ] as const) {
    const match = pattern.exec(text)
    if (match) return { time: read(match), day: normalize(text.replace(pattern, ' ')) }
  }
  return { time: null, day: text }
}

const readEnglishTime = ([, hour, minute = '0', half]: RegExpExecArray): TypedTime => ({
  hour: (Number(hour) % 12) + (half === 'p' ? 12 : 0),
  minute: Number(minute),
  days: 0,
})

const readChineseTime = (match: RegExpExecArray): TypedTime => {
  const [, period = '', hourText, minuteAfterColon, half, minuteAfterHour] = match
  const hour = Number(hourText)
  const minute = half ? 30 : Number(minuteAfterColon ?? minuteAfterHour ?? 0)
  const isNight = period.startsWith('晚')
  if (isNight && hour % 12 === 0) return { hour: 0, minute, days: 1 }
  const isAfternoon = isNight || period === '下午' ? hour < 12 : period === '中午' && hour < 11
  return { hour: isAfternoon ? hour + 12 : hour, minute, days: 0 }
}

/** Reads a date. One that has passed means that of the next year. */
const parseDate = (
  text: string,
  now: Temporal.ZonedDateTime,
  dayFirst: boolean,
  inDays: TimeInDays,
): Temporal.ZonedDateTime | null => {
  const date = readMonthAndDay(text, dayFirst)
  const day = date && findDay(now.year, date)
  if (!day) return null
  const today = now.toPlainDate()
  const thisYear = inDays(today.until(day).days)
  if (isAfter(thisYear, now)) return thisYear
  const nextYear = day.add({ years: 1 })
  return nextYear.day === day.day ? inDays(today.until(nextYear).days) : null
}

type MonthAndDay = Readonly<{ month: number; day: number }>

const readMonthAndDay = (text: string, dayFirst: boolean): MonthAndDay | null => {
  const numeric = (dayFirst ? /^(\d{1,2})[/.-](\d{1,2})$/ : /^(\d{1,2})[/-](\d{1,2})$/).exec(text)
  if (numeric) {
    const [first, second] = [Number(numeric[1]), Number(numeric[2])]
    return dayFirst ? { month: second, day: first } : { month: first, day: second }
  }
  const { month = '', day } = DATE_WITH_MONTH_NAMED.map(form => form.exec(text)).find(Boolean)?.groups ?? {}
  return day ? { month: Number(month) || MONTHS.indexOf(month.slice(0, 3)) + 1, day: Number(day) } : null
}

/** The day of the year, or null for one that does not exist, such as the 30th of February. */
const findDay = (year: number, { month, day }: MonthAndDay): Temporal.PlainDate | null => {
  if (month < 1 || day < 1) return null
  const nearest = Temporal.PlainDate.from({ year, month, day })
  return nearest.month === month && nearest.day === day ? nearest : null
}
