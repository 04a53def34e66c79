// Computes the preset times until which a conversation can be snoozed, with the helpers that typed times use too. All
// times are in the time zone of `now`.

import { SNOOZE_MAX_DAYS } from '#shared/mail/limits.ts'

export type SnoozePreset = Readonly<{
  id: 'later_today' | 'tomorrow' | 'this_weekend' | 'next_week'
  labelKey: string
  /** ISO text in UTC. */
  atIso: string
  atLocal: Temporal.ZonedDateTime
}>

export type SnoozePick = Readonly<{
  /** ISO text in UTC. */
  atIso: string
  /** "typed" for a time from the text field, "custom" for one from the wheels. */
  presetId: SnoozePreset['id'] | 'typed' | 'custom'
}>

export type WallTime = Readonly<{ hour: number; minute: number }>

export const MORNING_HOUR = 8
export const EVENING_HOUR = 18
const LATER_TODAY_CUTOFF_HOUR = 18
const LATER_TODAY_OFFSET_HOURS = 3
const FRIDAY = 5
const SATURDAY = 6

export const snoozePresets = (now: Temporal.ZonedDateTime): readonly SnoozePreset[] => {
  const laterToday = toWholeMinute(now.add({ hours: LATER_TODAY_OFFSET_HOURS }))
  const morningIn = (days: number) => atLocal(now, days, { hour: MORNING_HOUR, minute: 0 })
  const saturday = morningIn(SATURDAY - now.dayOfWeek)
  return [
    ...(now.hour < LATER_TODAY_CUTOFF_HOUR
      ? [toPreset('later_today', 'mail.snooze.laterToday', laterToday)]
      : []),
    toPreset('tomorrow', 'mail.snooze.tomorrow', morningIn(1)),
    ...(now.dayOfWeek < FRIDAY ? [toPreset('this_weekend', 'mail.snooze.thisWeekend', saturday)] : []),
    toPreset('next_week', 'mail.snooze.nextWeek', morningIn(daysUntilMonday(now))),
  ]
}

const toPreset = (
  id: SnoozePreset['id'],
  labelKey: string,
  atLocal: Temporal.ZonedDateTime,
): SnoozePreset => ({ id, labelKey, atIso: toIsoText(atLocal), atLocal })

export const toIsoText = (at: Temporal.ZonedDateTime): string => new Date(at.epochMilliseconds).toISOString()

export const toWholeMinute = (at: Temporal.ZonedDateTime): Temporal.ZonedDateTime =>
  at.round({ smallestUnit: 'minute', roundingMode: 'floor' })

/** A time of day some calendar days from now, whatever their length. */
export const atLocal = (now: Temporal.ZonedDateTime, days: number, time: WallTime): Temporal.ZonedDateTime =>
  now
    .toPlainDate()
    .add({ days })
    .toZonedDateTime({ timeZone: now.timeZoneId, plainTime: Temporal.PlainTime.from(time) })

/** Like `atLocal`, but null when a clock change skips that time. */
export const atWall = (
  now: Temporal.ZonedDateTime,
  days: number,
  time: WallTime,
): Temporal.ZonedDateTime | null => {
  const at = atLocal(now, days, time)
  return at.hour === time.hour && at.minute === time.minute ? at : null
}

/** The days to the first Monday after today. */
export const daysUntilMonday = (now: Temporal.ZonedDateTime): number => 8 - now.dayOfWeek

export const isAfter = (at: Temporal.ZonedDateTime | null, now: Temporal.ZonedDateTime): boolean =>
  at !== null && Temporal.ZonedDateTime.compare(at, now) > 0

/** Returns the time, or null if the server would refuse it. */
export const withinWindow = (
  at: Temporal.ZonedDateTime | null,
  now: Temporal.ZonedDateTime,
): Temporal.ZonedDateTime | null => {
  const latest = now.add({ hours: 24 * SNOOZE_MAX_DAYS })
  return isAfter(at, now) && !isAfter(at, latest) ? at : null
}
