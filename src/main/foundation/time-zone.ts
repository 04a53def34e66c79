/** The IANA name of the system's time zone, or nothing on a machine that has none configured. */
export const resolveUserTimeZone = (): string | undefined =>
  Intl.DateTimeFormat().resolvedOptions().timeZone || undefined
