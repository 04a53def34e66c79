import { getDateTimeFormat } from '#renderer/core/i18n/i18n.ts'
import { isValidTimeZone } from '#shared/calendar/zoned-time.ts'
import type { SkillSchedule } from '#shared/types/agent-home.ts'

const HAS_ZONE = /Z|[+-]\d\d:\d\d$/

/** Writes the time of the next run in the schedule's own zone, with the name of the zone. Empty when there is none. */
export const formatNextRun = (
  { nextRunAt, timeZoneCity, timeZone }: SkillSchedule,
  locale: string,
): string => {
  // The server may leave out that its times are those of UTC.
  const instantMs = nextRunAt
    ? Date.parse(HAS_ZONE.test(nextRunAt) ? nextRunAt : `${nextRunAt}Z`)
    : Number.NaN
  if (Number.isNaN(instantMs)) return ''
  const zone = timeZoneCity || timeZone
  return getDateTimeFormat(locale, {
    weekday: 'short',
    month: 'short',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
    timeZoneName: 'short',
    ...(isNamedZone(zone) && isValidTimeZone(zone) && { timeZone: zone }),
  }).format(instantMs)
}

/** Whether a zone has a name. Some schedules only have an offset from UTC, such as "+08:00". */
export const isNamedZone = (zone: string): boolean => /^[^+-]/.test(zone)
