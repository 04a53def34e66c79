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
 * The browser gets the same variables, but knows a zone only by its name. Where `TZ` is a file, as in ":/etc/localtime",
 * or a distance, as in "JST-9", a page could write no date at all.
 */
export const nameGivenZone = (): void => {
  const given = process.env.TZ
  if (given === undefined || isValidTimeZone(given)) return
  // Now the system's own zone counts. It is mostly the one that was meant, and has the better name.
  Reflect.deleteProperty(process.env, 'TZ')
  const name = given.replace(/^:?(.*\/zoneinfo\/)?((posix|right)\/)?/, '')
  const hoursWest = Number(/^[a-z]+([+-]?\d+)$/i.exec(given)?.[1] ?? Number.NaN)
  if (isValidTimeZone(name)) process.env.TZ = name
  else if (Math.abs(hoursWest) <= 12 && new Date().getTimezoneOffset() !== hoursWest * 60)
    process.env.TZ = `Etc/GMT${hoursWest < 0 ? '' : '+'}${hoursWest}`
}
