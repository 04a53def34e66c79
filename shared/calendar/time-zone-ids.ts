// Names of time zones. Places are renamed, and some systems still list the old name.

import { isValidTimeZone } from './zoned-time.ts'

const LEGACY_TIMEZONE_ALIASES: ReadonlyMap<string, string> = new Map([
  ['Africa/Asmera', 'Africa/Asmara'],
  ['America/Buenos_Aires', 'America/Argentina/Buenos_Aires'],
  ['America/Catamarca', 'America/Argentina/Catamarca'],
  ['America/Coral_Harbour', 'America/Atikokan'],
  ['America/Cordoba', 'America/Argentina/Cordoba'],
  ['America/Godthab', 'America/Nuuk'],
  ['America/Indianapolis', 'America/Indiana/Indianapolis'],
  ['America/Jujuy', 'America/Argentina/Jujuy'],
  ['America/Louisville', 'America/Kentucky/Louisville'],
  ['America/Mendoza', 'America/Argentina/Mendoza'],
  ['Asia/Calcutta', 'Asia/Kolkata'],
  ['Asia/Katmandu', 'Asia/Kathmandu'],
  ['Asia/Rangoon', 'Asia/Yangon'],
  ['Asia/Saigon', 'Asia/Ho_Chi_Minh'],
  ['Atlantic/Faeroe', 'Atlantic/Faroe'],
  ['Europe/Kiev', 'Europe/Kyiv'],
  ['Pacific/Enderbury', 'Pacific/Kanton'],
  ['Pacific/Ponape', 'Pacific/Pohnpei'],
  ['Pacific/Truk', 'Pacific/Chuuk'],
])

/** Caches which name the system knows, since that is slow to find out. */
const settledNames = new Map<string, string>()

/** Returns the present name of a zone, where the system knows it. */
export const canonicalTimeZoneId = (id: string): string => {
  const present = LEGACY_TIMEZONE_ALIASES.get(id)
  if (!present) return id
  const settled = settledNames.get(id) ?? (isValidTimeZone(present) ? present : id)
  settledNames.set(id, settled)
  return settled
}

/** Returns an offset such as "UTC+05:30", or an empty text for an unknown zone. */
export const timeZoneOffsetLabel = (id: string, at = new Date()): string => {
  try {
    // Does without a formatter of `Intl`: a picker asks for hundreds of zones at each key, which would take
    // half a second.
    const { offset } = Temporal.Instant.fromEpochMilliseconds(at.getTime()).toZonedDateTimeISO(id)
    return offset === '+00:00' ? 'UTC' : `UTC${offset}`
  } catch {
    return ''
  }
}

/** The largest offset there is: that of the islands that are the first to see a new day. */
const LARGEST_OFFSET_HOURS = 14

/**
 * Turns the name that an event or an assistant gives a zone, such as "GMT+8", into one that `Intl` knows.
 * Empty when there is none.
 */
export const normalizeTimeZoneId = (raw: string | null | undefined): string => {
  const text = raw?.trim() ?? ''
  if (!text || isValidTimeZone(text)) return text
  const [, sign, hourText, minuteText] = /^(?:UTC|GMT) *([+-]) *(\d{1,2})(?::?(\d\d))?$/i.exec(text) ?? []
  const hours = Number(hourText)
  if (!sign || hours > LARGEST_OFFSET_HOURS || Number(minuteText ?? 0) !== 0) return ''
  // These names have the sign the wrong way round: "Etc/GMT-8" is UTC+8.
  const id = hours === 0 ? 'UTC' : `Etc/GMT${sign === '+' ? '-' : '+'}${hours}`
  return isValidTimeZone(id) ? id : ''
}
