// The time of a message, in the zone of this device. A time that cannot be read gives the empty text.

import { getDateTimeFormat, getNumberFormat } from '../i18n/i18n.ts'

type RowTimeOptions = Readonly<{ now?: Date; numericMonth?: boolean }>

/** Writes the time for today and the date for other days, with the year unless it is this one. */
export const formatMailRowTime = (
  iso: string | null | undefined,
  locale: string,
  options: Date | RowTimeOptions = {},
): string => {
  const time = parseTime(iso)
  if (!time) return ''
  const { now = new Date(), numericMonth = false }: RowTimeOptions =
    options instanceof Date ? { now: options } : options
  if (time.toDateString() === now.toDateString()) return formatClock(time, locale)
  const year = time.getFullYear() === now.getFullYear() ? undefined : 'numeric'
  return getDateTimeFormat(locale, {
    year,
    month: numericMonth ? '2-digit' : 'short',
    day: 'numeric',
  }).format(time)
}

export const formatMailFullTime = (iso: string | null | undefined, locale: string): string => {
  const time = parseTime(iso)
  if (!time) return ''
  const date = getDateTimeFormat(locale, {
    weekday: 'short',
    year: 'numeric',
    month: 'short',
    day: 'numeric',
  })
  return `${date.format(time)} ${formatClock(time, locale)}`
}

const parseTime = (iso: string | null | undefined): Date | null => {
  const time = new Date(iso ?? '')
  return Number.isNaN(time.getTime()) ? null : time
}

/** Writes a 24-hour time in every locale, in the digits of the date beside it. */
const formatClock = (time: Date, locale: string): string => {
  const digits = getNumberFormat(locale, { minimumIntegerDigits: 2 })
  return [time.getHours(), time.getMinutes()].map(part => digits.format(part)).join(':')
}
