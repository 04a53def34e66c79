import { findIana } from 'windows-iana'
import { normalizeTimeZoneId } from '#shared/calendar/time-zone-ids.ts'

/** A name takes as long to look up as an event to read. */
const places = new Map<string, string>()

/** Fixed zones have names for whole hours only. These places never change their clocks. */
const PLACES_OF_OFFSETS: ReadonlyMap<string, string> = new Map([
  ['+3:30', 'Asia/Tehran'],
  ['+4:30', 'Asia/Kabul'],
  ['+5:30', 'Asia/Kolkata'],
  ['+5:45', 'Asia/Kathmandu'],
  ['+6:30', 'Asia/Yangon'],
  ['+9:30', 'Australia/Darwin'],
])

const placeOfOffset = (name: string): string | undefined => {
  const [, sign, hours, minutes] = /^(?:UTC|GMT) *([+-]) *0?(\d):?(\d\d)$/i.exec(name) ?? []
  return PLACES_OF_OFFSETS.get(`${sign}${hours}:${minutes}`)
}

/** The zone by a name that `Intl` knows. Others write "W. Europe Standard Time", as Outlook does, or "GMT+8". */
export const commonZoneName = (name: string): string => {
  if (name.includes('/') || name === 'UTC') return name
  const place = places.get(name) ?? findIana(name)[0] ?? placeOfOffset(name) ?? normalizeTimeZoneId(name)
  if (place) places.set(name, place)
  return place || name
}
