// Knows the names of the weekdays and the order of a date in each language. Read once for each language, because
// typed times are parsed at every key press.

import { toLatinDigits } from '#renderer/core/formats/digits.ts'
import { stripAccents } from '#shared/text/plain-letters.ts'

/** Monday is 1, Sunday 7. */
type WeekdayName = Readonly<{ name: string; weekday: number }>

const WEEKDAYS = [1, 2, 3, 4, 5, 6, 7]
const CHINESE_DAYS = [...'一二三四五六日天']
const LATIN_LETTERS = /^[a-z]+$/

/** Normalises a text. Traditional Chinese characters become simplified ones. */
export const normalize = (text: string): string =>
  toLatinDigits(text)
    .toLowerCase()
    .trim()
    .replace(/\s+/g, ' ')
    .replace(/[點後鐘時個這號週禮]/g, letter => SIMPLIFIED[letter] ?? letter)

const SIMPLIFIED: Readonly<Record<string, string>> = {
  點: '点',
  後: '后',
  鐘: '钟',
  時: '时',
  個: '个',
  這: '这',
  號: '号',
  週: '周',
  禮: '礼',
}

const rememberByLocale = <Value>(read: (locale: string) => Value) => {
  const known = new Map<string, Value>()
  return (locale: string): Value => {
    const value = known.get(locale) ?? read(locale)
    known.set(locale, value)
    return value
  }
}

const listWeekdayNames = rememberByLocale((locale): readonly WeekdayName[] => {
  const names = [...new Set(['en-US', locale])].flatMap(language =>
    (['long', 'short'] as const).flatMap(style => {
      const format = new Intl.DateTimeFormat(language, { weekday: style, timeZone: 'UTC' })
      // The first of November 2026 is a Sunday.
      return WEEKDAYS.map(weekday => ({
        name: normalize(format.format(Date.UTC(2026, 10, 1 + weekday))),
        weekday,
      }))
    }),
  )
  if (!locale.startsWith('zh')) return names
  const chineseNames = ['周', '星期', '礼拜'].flatMap(week =>
    CHINESE_DAYS.map((day, index) => ({ name: week + day, weekday: Math.min(index + 1, 7) })),
  )
  return [...names, ...chineseNames]
})

/** The name as users type it: "pon" for the Polish "pon.", and "sab" for the Portuguese "sáb.". */
const toTypedName = (name: string): string => stripAccents(name).replace(/\.$/, '')

/**
 * The weekday that a word names. The beginning of a name in Latin letters is enough when no other day begins with it.
 * Null for any other word.
 */
export const matchWeekday = (word: string, locale: string): number | null => {
  const names = listWeekdayNames(locale)
  const named = names.find(({ name }) => toTypedName(name) === toTypedName(word))
  if (named) return named.weekday
  if (word.length < 2 || !LATIN_LETTERS.test(word)) return null
  const begun = names.filter(({ name }) => LATIN_LETTERS.test(name) && name.startsWith(word))
  const [weekday = null, ...others] = new Set(begun.map(({ weekday }) => weekday))
  return others.length === 0 ? weekday : null
}

/** Whether the language writes the day before the month, so that 5/11 is in November. */
export const isDayFirst = rememberByLocale(locale => {
  const parts = new Intl.DateTimeFormat(locale, { month: 'numeric', day: 'numeric' }).formatToParts()
  const positionOf = (wanted: string) => parts.findIndex(({ type }) => type === wanted)
  return positionOf('day') < positionOf('month')
})
