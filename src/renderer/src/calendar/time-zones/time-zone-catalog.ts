// The time zones that the pickers list first, and the names of all zones.

import { uiLocale } from '#renderer/core/i18n/i18n.ts'
import { canonicalTimeZoneId, timeZoneOffsetLabel } from '#shared/calendar/time-zone-ids.ts'
import { shortZoneAbbr } from '#shared/calendar/zoned-time.ts'

/**
 * Added to the start of a day. On a day of 23 hours this gives 13:00 instead of noon, which is
 * still well after a change of the clocks at night.
 */
const HALF_DAY_MS = 12 * 60 * 60_000

/**
 * One row of the catalogue. The lookups below rely on the exact form of the id and the country,
 * which the type itself doesn't enforce.
 */
type CatalogZone = Readonly<{
  /**
   * Must be the name that canonicalTimeZoneId returns. Under an outdated name the row would never
   * be found, because catalogEntry converts the id before it looks it up.
   */
  id: string
  /** Key of the message with the city's name. */
  cityKey: string
  /**
   * A region code of two capital letters. flagFor calculates with the letters, and
   * Intl.DisplayNames turns the code into the name that a search can find.
   */
  country: string
  /** Only an abbreviation that is valid in both summer and winter. */
  abbreviation?: string
}>

/** Sorted from west to east. */
export const TIMEZONE_CATALOG: readonly CatalogZone[] = [
  { id: 'Pacific/Honolulu', cityKey: 'calendar.city.honolulu', country: 'US', abbreviation: 'HST' },
  { id: 'America/Anchorage', cityKey: 'calendar.city.anchorage', country: 'US', abbreviation: 'AKT' },
  { id: 'America/Los_Angeles', cityKey: 'calendar.city.losAngeles', country: 'US', abbreviation: 'PT' },
  { id: 'America/Vancouver', cityKey: 'calendar.city.vancouver', country: 'CA', abbreviation: 'PT' },
  { id: 'America/Denver', cityKey: 'calendar.city.denver', country: 'US', abbreviation: 'MT' },
  { id: 'America/Phoenix', cityKey: 'calendar.city.phoenix', country: 'US', abbreviation: 'MST' },
  { id: 'America/Chicago', cityKey: 'calendar.city.chicago', country: 'US', abbreviation: 'CT' },
  { id: 'America/Mexico_City', cityKey: 'calendar.city.mexicoCity', country: 'MX' },
  { id: 'America/Bogota', cityKey: 'calendar.city.bogota', country: 'CO' },
  { id: 'America/Lima', cityKey: 'calendar.city.lima', country: 'PE' },
  { id: 'America/New_York', cityKey: 'calendar.city.newYork', country: 'US', abbreviation: 'ET' },
  { id: 'America/Toronto', cityKey: 'calendar.city.toronto', country: 'CA', abbreviation: 'ET' },
  { id: 'America/Halifax', cityKey: 'calendar.city.halifax', country: 'CA', abbreviation: 'AT' },
  { id: 'America/Santiago', cityKey: 'calendar.city.santiago', country: 'CL' },
  { id: 'America/Argentina/Buenos_Aires', cityKey: 'calendar.city.buenosAires', country: 'AR' },
  { id: 'America/Sao_Paulo', cityKey: 'calendar.city.saoPaulo', country: 'BR' },
  { id: 'Atlantic/Reykjavik', cityKey: 'calendar.city.reykjavik', country: 'IS', abbreviation: 'GMT' },
  { id: 'Europe/Dublin', cityKey: 'calendar.city.dublin', country: 'IE' },
  { id: 'Europe/Lisbon', cityKey: 'calendar.city.lisbon', country: 'PT' },
  { id: 'Europe/London', cityKey: 'calendar.city.london', country: 'GB' },
  { id: 'Africa/Lagos', cityKey: 'calendar.city.lagos', country: 'NG', abbreviation: 'WAT' },
  { id: 'Europe/Amsterdam', cityKey: 'calendar.city.amsterdam', country: 'NL' },
  { id: 'Europe/Berlin', cityKey: 'calendar.city.berlin', country: 'DE' },
  { id: 'Europe/Brussels', cityKey: 'calendar.city.brussels', country: 'BE' },
  { id: 'Europe/Copenhagen', cityKey: 'calendar.city.copenhagen', country: 'DK' },
  { id: 'Europe/Madrid', cityKey: 'calendar.city.madrid', country: 'ES' },
  { id: 'Europe/Oslo', cityKey: 'calendar.city.oslo', country: 'NO' },
  { id: 'Europe/Paris', cityKey: 'calendar.city.paris', country: 'FR' },
  { id: 'Europe/Prague', cityKey: 'calendar.city.prague', country: 'CZ' },
  { id: 'Europe/Rome', cityKey: 'calendar.city.rome', country: 'IT' },
  { id: 'Europe/Stockholm', cityKey: 'calendar.city.stockholm', country: 'SE' },
  { id: 'Europe/Vienna', cityKey: 'calendar.city.vienna', country: 'AT' },
  { id: 'Europe/Warsaw', cityKey: 'calendar.city.warsaw', country: 'PL' },
  { id: 'Europe/Zurich', cityKey: 'calendar.city.zurich', country: 'CH' },
  { id: 'Africa/Cairo', cityKey: 'calendar.city.cairo', country: 'EG' },
  { id: 'Africa/Johannesburg', cityKey: 'calendar.city.johannesburg', country: 'ZA', abbreviation: 'SAST' },
  { id: 'Asia/Jerusalem', cityKey: 'calendar.city.jerusalem', country: 'IL' },
  { id: 'Europe/Athens', cityKey: 'calendar.city.athens', country: 'GR' },
  { id: 'Europe/Bucharest', cityKey: 'calendar.city.bucharest', country: 'RO' },
  { id: 'Europe/Helsinki', cityKey: 'calendar.city.helsinki', country: 'FI' },
  { id: 'Europe/Kyiv', cityKey: 'calendar.city.kyiv', country: 'UA' },
  { id: 'Africa/Nairobi', cityKey: 'calendar.city.nairobi', country: 'KE', abbreviation: 'EAT' },
  { id: 'Asia/Riyadh', cityKey: 'calendar.city.riyadh', country: 'SA' },
  { id: 'Europe/Istanbul', cityKey: 'calendar.city.istanbul', country: 'TR' },
  { id: 'Europe/Moscow', cityKey: 'calendar.city.moscow', country: 'RU', abbreviation: 'MSK' },
  { id: 'Asia/Dubai', cityKey: 'calendar.city.dubai', country: 'AE', abbreviation: 'GST' },
  { id: 'Asia/Karachi', cityKey: 'calendar.city.karachi', country: 'PK', abbreviation: 'PKT' },
  { id: 'Asia/Kolkata', cityKey: 'calendar.city.kolkata', country: 'IN', abbreviation: 'IST' },
  { id: 'Asia/Dhaka', cityKey: 'calendar.city.dhaka', country: 'BD' },
  { id: 'Asia/Bangkok', cityKey: 'calendar.city.bangkok', country: 'TH' },
  { id: 'Asia/Ho_Chi_Minh', cityKey: 'calendar.city.hoChiMinhCity', country: 'VN' },
  { id: 'Asia/Jakarta', cityKey: 'calendar.city.jakarta', country: 'ID', abbreviation: 'WIB' },
  { id: 'Asia/Hong_Kong', cityKey: 'calendar.city.hongKong', country: 'HK', abbreviation: 'HKT' },
  { id: 'Asia/Manila', cityKey: 'calendar.city.manila', country: 'PH' },
  { id: 'Asia/Shanghai', cityKey: 'calendar.city.shanghai', country: 'CN' },
  { id: 'Asia/Singapore', cityKey: 'calendar.city.singapore', country: 'SG', abbreviation: 'SGT' },
  { id: 'Asia/Taipei', cityKey: 'calendar.city.taipei', country: 'TW' },
  { id: 'Australia/Perth', cityKey: 'calendar.city.perth', country: 'AU', abbreviation: 'AWST' },
  { id: 'Asia/Seoul', cityKey: 'calendar.city.seoul', country: 'KR', abbreviation: 'KST' },
  { id: 'Asia/Tokyo', cityKey: 'calendar.city.tokyo', country: 'JP', abbreviation: 'JST' },
  { id: 'Australia/Brisbane', cityKey: 'calendar.city.brisbane', country: 'AU', abbreviation: 'AEST' },
  { id: 'Australia/Sydney', cityKey: 'calendar.city.sydney', country: 'AU', abbreviation: 'AET' },
  { id: 'Pacific/Auckland', cityKey: 'calendar.city.auckland', country: 'NZ', abbreviation: 'NZT' },
]

/**
 * Built once, when the module loads. If two rows had the same id, the later one would win here,
 * while the list would still contain both.
 */
const byId: ReadonlyMap<string, CatalogZone> = new Map(TIMEZONE_CATALOG.map(zone => [zone.id, zone]))

/**
 * Converts the id first, so that "Asia/Calcutta" finds the row of "Asia/Kolkata". Gives undefined
 * for zones outside the catalogue, and the callers choose their own fallback: a globe, an empty
 * abbreviation, or no country names.
 */
export const catalogEntry = (id: string): CatalogZone | undefined => byId.get(canonicalTimeZoneId(id))

/** All zones of the system, under their present names. */
export const allZoneIds = (): readonly string[] => [
  ...new Set(Intl.supportedValuesOf('timeZone').map(canonicalTimeZoneId)),
]

/**
 * The city in a zone's id, such as "Buenos Aires" for "America/Argentina/Buenos_Aires". A zone without a place is
 * named by its offset.
 */
export const cityFromIana = (id: string): string =>
  placeIn(canonicalTimeZoneId(id)) || timeZoneOffsetLabel(id) || id || 'UTC'

/**
 * The text after the last slash, with spaces for underscores; hyphens stay, as in
 * "Port-au-Prince". The result is empty for an id without a slash, such as "UTC" or "CET", and for
 * ids that begin with "Etc/", whose last part is an offset with a reversed sign. Callers use the
 * empty result as the sign to show an offset instead. It doesn't convert outdated names, so
 * cityFromIana does that before the call.
 */
const placeIn = (id: string): string =>
  /^(?!Etc\/).*\//.test(id) ? id.slice(id.lastIndexOf('/') + 1).replaceAll('_', ' ') : ''

/**
 * The label of a zone: its city, or an offset such as "UTC+08:00" for a zone without a place. Empty without a zone.
 */
export const displayTimeZoneLabel = (id: string, cityLabel: (id: string) => string, at: Date): string =>
  placeIn(id) ? cityLabel(id) : timeZoneOffsetLabel(id, at)

/**
 * Unicode has 26 such symbols in a row, one for each letter from A to Z. Two of them side by side
 * are drawn as the flag of that region, where the font has one.
 */
const REGIONAL_INDICATOR_A = 0x1f1e6
/**
 * Shown for zones without a catalogue row, even if their id names a place.
 */
const GLOBE = '🌐'

export const flagFor = (id: string): string => {
  const country = catalogEntry(id)?.country
  if (!country) return GLOBE
  // Holds for capital letters only: a small "a" is 32 after "A" and would land beyond the last of
  // the 26 symbols.
  const letters = [...country].map(letter => REGIONAL_INDICATOR_A + letter.charCodeAt(0) - 'A'.charCodeAt(0))
  // These code points are above 0xFFFF, so String.fromCharCode would cut them off and give other
  // characters.
  return String.fromCodePoint(...letters)
}

/**
 * Gives an empty string, not undefined, for a zone without a row and for a row without an
 * abbreviation. abbrOnDay takes that as the signal to work out the abbreviation for the day.
 */
export const abbrFor = (id: string): string => catalogEntry(id)?.abbreviation ?? ''

/** The abbreviation at noon: clocks change at night, and most of the day then has the new offset. */
export const abbrOnDay = (id: string, dayStart: Date): string =>
  abbrFor(id) || shortZoneAbbr(new Date(dayStart.getTime() + HALF_DAY_MS), id)

/**
 * One formatter for each language, kept as long as the module lives. A search builds the text of
 * many zones, and each of them asks for the same one or two languages.
 */
const countryNames = new Map<string, Intl.DisplayNames>()

/**
 * Creates the formatter at the first use of a language. A malformed language tag throws in the
 * constructor, before anything is stored.
 */
const countryIn = (language: string, country: string): string | undefined => {
  const names = countryNames.get(language) ?? new Intl.DisplayNames(language, { type: 'region' })
  // Also runs when the formatter was already there; it then stores the same object again.
  countryNames.set(language, names)
  // For a well-formed code without a known name, Intl.DisplayNames gives back the code itself; a
  // malformed code throws a RangeError.
  return names.of(country)
}

/**
 * The text that a search looks through, in lower case. It includes the country, which people often know better than
 * the city that names the zone.
 */
export const idHaystack = (id: string, locale = uiLocale()): string => {
  const country = catalogEntry(id)?.country
  // English is included whatever the locale, so "germany" finds Berlin in a German interface too.
  // With an English locale the name appears twice, which makes no difference to a substring
  // search. Zones outside the catalogue get no names.
  const names = country ? ['en', locale].map(language => countryIn(language, country)) : []
  // Both spellings are kept, so that "america/new_york" and "new york" match alike.
  const words = [id, id.replace(/[/_]/g, ' '), ...names]
  // Empty parts are dropped, so they leave no extra spaces. The text is in lower case, so the
  // query has to be in lower case as well.
  return words.filter(Boolean).join(' ').toLowerCase()
}

/** Positive east of Greenwich. */
export const offsetMinutesAt = (id: string, at: Date): number =>
  Temporal.Instant.fromEpochMilliseconds(at.getTime()).toZonedDateTimeISO(id).offsetNanoseconds / 60e9
