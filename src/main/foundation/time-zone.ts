import { isValidTimeZone } from '#shared/calendar/zoned-time.ts'

const LOOK_INTERVAL_MS = 60_000

let lookedAtMs = 0

/** Node reads the system's zone once. Without this, a computer that travels would stay at home until the next start. */
const noticeTravel = (): void => {
  const now = Date.now()
  // A zone that somebody has given this process is there to stay.
  if (process.env.TZ !== undefined || Math.abs(now - lookedAtMs) < LOOK_INTERVAL_MS) return
  lookedAtMs = now
  // Any change of this variable makes Node look again, also one from nothing to nothing.
  Reflect.deleteProperty(process.env, 'TZ')
}

/** The IANA name of the system's time zone, or nothing on a machine that has none configured. */
export const resolveUserTimeZone = (): string | undefined => {
  noticeTravel()
  // `Temporal` answers at once, but calls an unknown zone "UTC". `Intl` first loads the formats of a whole locale.
  const name = Temporal.Now.timeZoneId()
  return name === 'UTC' ? Intl.DateTimeFormat().resolvedOptions().timeZone || undefined : name
}

/**
 * On many a computer `TZ` is a file, such as ":/etc/localtime". The browser, which gets the same variables, knows no zone
 * of that name, and a page can then write no date at all.
 */
export const nameZoneOfFile = (): void => {
  const file = process.env.TZ
  if (file === undefined || !/^:?(\/|$)/.test(file)) return
  const [, zone = ''] = /\/zoneinfo\/(.+)/.exec(file) ?? []
  if (isValidTimeZone(zone)) process.env.TZ = zone
  // Without the variable the system's own zone counts.
  else Reflect.deleteProperty(process.env, 'TZ')
}
