import { formatDigits } from '#renderer/core/formats/digits.ts'
import { getDateTimeFormat, uiLocale } from '#renderer/core/i18n/i18n.ts'
import type { GridDay } from '../grid/segments.ts'

type Day = Pick<GridDay, 'year' | 'month' | 'dayNum'>
type Translate = (key: string, values?: Record<string, unknown>) => string

/**
 * `month` is 1 to 12. The name can differ from `calendar.monthLong`: in Russian, "January" is январь alone, but января
 * after a day.
 */
export const monthTitle = ({ year, month }: Pick<Day, 'year' | 'month'>): string =>
  getDateTimeFormat(uiLocale(), { month: 'long', year: 'numeric', timeZone: 'UTC' }).format(
    Date.UTC(year, month - 1),
  )

/** The year as the user's language counts it: in Thailand, 2026 is 2569. */
const formatYear = (year: number): string => {
  const parts = getDateTimeFormat(uiLocale(), { year: 'numeric', timeZone: 'UTC' }).formatToParts(
    Date.UTC(year, 6),
  )
  return parts.find(({ type }) => type === 'year')?.value ?? formatDigits(year)
}

/** A title such as "March 9 – 15, 2026", without repeating what both ends share. Empty without days. */
export const rangeTitle = (days: readonly Day[], t: Translate): string => {
  const [first, last] = [days.at(0), days.at(-1)]
  if (!first || !last) return ''
  const [startMonth, endMonth] = [first, last].map(({ month }) => t(`calendar.monthLong.${month}`))
  const [start, end] = [first.dayNum, last.dayNum].map(formatDigits)
  const year = formatYear(last.year)
  if (first.year !== last.year)
    return t('calendar.rangeCrossYear', {
      startMonth,
      endMonth,
      start,
      end,
      startYear: formatYear(first.year),
      endYear: year,
    })
  if (first.month !== last.month)
    return t('calendar.rangeCrossMonth', { startMonth, endMonth, start, end, year })
  return start === end
    ? t('calendar.rangeSingleDay', { month: startMonth, day: start, year })
    : t('calendar.rangeSameMonth', { month: startMonth, start, end, year })
}
