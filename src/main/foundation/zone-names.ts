import { findIana } from 'windows-iana'
import { normalizeTimeZoneId, timeZoneOffsetLabel } from '#shared/calendar/time-zone-ids.ts'
import { isValidTimeZone } from '#shared/calendar/zoned-time.ts'

/** The zones that were looked up before, because a look-up takes as long as reading a whole event. */
const places = new Map<string, string>()

/**
 * The zones for offsets that are no whole hours, for which there are no fixed zones. These places never change their
 * clocks.
 */
const PLACES_OF_OFFSETS: ReadonlyMap<string, string> = new Map([
  ['+3:30', 'Asia/Tehran'],
  ['+4:30', 'Asia/Kabul'],
  ['+5:30', 'Asia/Kolkata'],
  ['+5:45', 'Asia/Kathmandu'],
  ['+6:30', 'Asia/Yangon'],
  ['+9:30', 'Australia/Darwin'],
])

/** Titles in Outlook's list of zones that are neither a city nor the name of a zone. */
const PLACES_OF_TITLES: ReadonlyMap<string, string> = new Map([
  ['Alaska', 'America/Anchorage'],
  ['Aleutian Islands', 'America/Adak'],
  ['Baja California', 'America/Tijuana'],
  ['Indiana (East)', 'America/Indiana/Indianapolis'],
  ['Lord Howe Island', 'Australia/Lord_Howe'],
  ['Marquesas Islands', 'Pacific/Marquesas'],
  ['Norfolk Island', 'Pacific/Norfolk'],
  ['Saint Pierre and Miquelon', 'America/Miquelon'],
  ['Turks and Caicos', 'America/Grand_Turk'],
])

const placeOfOffset = (name: string): string | undefined => {
  const [, sign, hours, minutes] = /^(?:UTC|GMT) *([+-]) *0?(\d):?(\d\d)$/i.exec(name) ?? []
  return PLACES_OF_OFFSETS.get(`${sign}${hours}:${minutes}`)
}

/**
 * Reads a title from Outlook's list of zones, such as "(UTC+01:00) Amsterdam, Berlin" or "(UTC-05:00) Eastern Time (US
 * & Canada)".
 */
const placeOfTitle = (name: string): string | undefined => {
  const [, offset = '', title] = /^\((?:UTC|GMT)([+-]\d\d:\d\d)?\) *(.+)$/.exec(name) ?? []
  if (!title) return undefined
  const cities = title.split(/[,/]/).map(city => `/${city.trim().replaceAll(' ', '_')}`)
  const zones = Intl.supportedValuesOf('timeZone').filter(zone => cities.some(city => zone.endsWith(city)))
  return (
    PLACES_OF_TITLES.get(title) ??
    // There is a La Paz in Mexico and one in Bolivia. In summer the offset of a city's zone can differ from its title.
    zones.find(zone => timeZoneOffsetLabel(zone) === `UTC${offset}`) ??
    zones[0] ??
    findIana(title.replace(/( Time .*)?$/, ' Standard Time'))[0] ??
    placeOfOffset(`UTC${offset}`) ??
    normalizeTimeZoneId(`UTC${offset}`)
  )
}

/** Finds a zone after a path that another program has added, such as "/calendar.example/2021/Europe/Berlin". */
const placeAtEnd = (name: string): string | undefined => {
  const parts = name.split('/')
  return [3, 2, 1].map(count => parts.slice(-count).join('/')).find(isValidTimeZone)
}

/**
 * Returns the zone by a name that `Intl` knows. Other programs write "W. Europe Standard Time", as Outlook does, or
 * "GMT+8".
 */
export const commonZoneName = (name: string): string => {
  if (/^\w+\/[\w+/-]+$/.test(name) || name === 'UTC') return name
  const place =
    places.get(name) ??
    findIana(name)[0] ??
    placeOfOffset(name) ??
    placeOfTitle(name) ??
    placeAtEnd(name) ??
    normalizeTimeZoneId(name)
  if (place) places.set(name, place)
  return place || name
}
