// Names of time zones. Places are renamed, and some platforms still list the old name.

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

/** Whether a platform knows a name is slow to find out. */
const settledNames = new Map<string, string>()

/** The present name, where the platform knows it. */
export const canonicalTimeZoneId = (id: string): string => {
  const present = LEGACY_TIMEZONE_ALIASES.get(id)
  if (!present) return id
  const settled = settledNames.get(id) ?? (isValidTimeZone(present) ? present : id)
  settledNames.set(id, settled)
  return settled
}

/** Such as "UTC+05:30"; empty for a zone that nobody knows. */
export const timeZoneOffsetLabel = (id: string, at = new Date()): string => {
  try {
    // A picker asks for hundreds at each key, and a formatter of `Intl` for each would take half a second.
    const { offset } = Temporal.Instant.fromEpochMilliseconds(at.getTime()).toZonedDateTimeISO(id)
    return offset === '+00:00' ? 'UTC' : `UTC${offset}`
  } catch {
    return ''
  }
}

/** Offsets reach as far as the islands that are the first to see a new day. */
const LARGEST_OFFSET_HOURS = 14

/** A zone that `Intl` knows for what an event or an assistant calls one, such as "GMT+8"; empty when there is none. */
export const normalizeTimeZoneId = (raw: string | null | undefined): string => {
  const text = raw?.trim() ?? ''
  if (!text || isValidTimeZone(text)) return text
  const [, sign, hourText, minuteText] = /^(?:UTC|GMT) *([+-]) *(\d{1,2})(?::?(\d\d))?$/i.exec(text) ?? []
  const hours = Number(hourText)
  if (!sign || hours > LARGEST_OFFSET_HOURS || Number(minuteText ?? 0) !== 0) return ''
  // The sign in these names is the wrong way round.
  const id = hours === 0 ? 'UTC' : `Etc/GMT${sign === '+' ? '-' : '+'}${hours}`
  return isValidTimeZone(id) ? id : ''
}
