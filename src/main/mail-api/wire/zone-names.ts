import { findIana } from 'windows-iana'
import { normalizeTimeZoneId } from '#shared/calendar/time-zone-ids.ts'

/** A name takes as long to look up as an event to read. */
const places = new Map<string, string>()

/** The zone by a name that `Intl` knows. Others write "W. Europe Standard Time", as Outlook does, or "GMT+8". */
export const commonZoneName = (name: string): string => {
  if (name.includes('/') || name === 'UTC') return name
  const place = places.get(name) ?? findIana(name)[0] ?? normalizeTimeZoneId(name)
  if (place) places.set(name, place)
  return place || name
}
