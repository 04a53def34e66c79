/** The IANA name of the system's time zone, or nothing on a machine that has none configured. */
export const resolveUserTimeZone = (): string | undefined => {
  // `Temporal` answers at once, but calls an unknown zone "UTC". `Intl` first loads the formats of a whole locale.
  const name = Temporal.Now.timeZoneId()
  return name === 'UTC' ? Intl.DateTimeFormat().resolvedOptions().timeZone || undefined : name
}
