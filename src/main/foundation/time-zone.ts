import { isValidTimeZone } from '#shared/calendar/zoned-time.ts'

const LOOK_INTERVAL_MS = 60_000

let lookedAtMs = 0

/**
 * Makes Node read the system's time zone again, which it does only once by itself. Otherwise a travelling computer
 * would keep its old zone until the next start.
 */
const rereadSystemZone = (): void => {
  const now = Date.now()
  // A zone that was set for this process is kept.
  if (process.env.TZ !== undefined || Math.abs(now - lookedAtMs) < LOOK_INTERVAL_MS) return
  lookedAtMs = now
  // Any change of this variable makes Node read the zone again, even deleting a variable that does not exist.
  Reflect.deleteProperty(process.env, 'TZ')
}

/** Returns the IANA name of the system's time zone. Undefined if the machine has none configured. */
export const resolveUserTimeZone = (): string | undefined => {
  rereadSystemZone()
  // `Temporal` is fast, but calls an unknown zone "UTC". `Intl` knows better, but first loads the formats of a whole
  // locale.
  const name = Temporal.Now.timeZoneId()
  return name === 'UTC' ? Intl.DateTimeFormat().resolvedOptions().timeZone || undefined : name
}

/**
 * Replaces a time zone that has no name. The browser gets the same variables but knows zones only by name: if `TZ` is a
 * file, as in ":/etc/localtime", or an offset, as in "JST-9", a page could not format any date.
 */
export const replaceUnnamedZone = (): void => {
  const given = process.env.TZ
  if (given === undefined || isValidTimeZone(given)) return
  // Now the system's own zone applies. It is usually the intended one, and has a better name.
  Reflect.deleteProperty(process.env, 'TZ')
  const name = given.replace(/^:?(.*\/zoneinfo\/)?((posix|right)\/)?/, '')
  const hoursWest = Number(/^[a-z]+([+-]?\d+)$/i.exec(given)?.[1] ?? Number.NaN)
  if (isValidTimeZone(name)) process.env.TZ = name
  else if (Math.abs(hoursWest) <= 12 && new Date().getTimezoneOffset() !== hoursWest * 60)
    process.env.TZ = `Etc/GMT${hoursWest < 0 ? '' : '+'}${hoursWest}`
}
