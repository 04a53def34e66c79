import { SNOOZE_MAX_DAYS } from '#shared/mail/limits.ts'

const MINUTE_MS = 60_000
const HOUR_MS = 60 * MINUTE_MS
/** Up to this time "in 30 hours" is more exact than "tomorrow". */
const LONGEST_IN_HOURS_MS = 36 * HOUR_MS

/** Describes how far ahead a typed time is, such as "in 3 days". */
export const relativeHint = (
  at: Temporal.ZonedDateTime,
  now: Temporal.ZonedDateTime,
  locale: string,
): string => {
  const format = new Intl.RelativeTimeFormat(locale, { numeric: 'auto' })
  const aheadMs = at.epochMilliseconds - now.epochMilliseconds
  if (aheadMs < HOUR_MS) return format.format(Math.max(1, Math.round(aheadMs / MINUTE_MS)), 'minute')
  if (aheadMs < LONGEST_IN_HOURS_MS) return format.format(Math.round(aheadMs / HOUR_MS), 'hour')
  const days = now.toPlainDate().until(at.toPlainDate()).days
  return format.format(Math.min(days, SNOOZE_MAX_DAYS), 'day')
}

export const joinAsChoice = (examples: readonly string[], locale: string): string =>
  new Intl.ListFormat(locale, { type: 'disjunction', style: 'short' }).format(examples)
