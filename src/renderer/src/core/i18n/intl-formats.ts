const dateFormats = new Map<string, Intl.DateTimeFormat>()
const numberFormats = new Map<string, Intl.NumberFormat>()

const getOrCreateFormat = <Format>(
  formats: Map<string, Format>,
  args: readonly [string, object],
  create: () => Format,
): Format => {
  const key = JSON.stringify(args)
  const format = formats.get(key) ?? create()
  formats.set(key, format)
  return format
}

/**
 * Made once for equal arguments: making one takes far longer than using it. It keeps its zone for ever, so a computer
 * that travels needs new ones.
 */
export const getDateTimeFormat = (
  locale: string,
  options: Intl.DateTimeFormatOptions = {},
): Intl.DateTimeFormat => {
  const zoned = { timeZone: Temporal.Now.timeZoneId(), ...options }
  return getOrCreateFormat(dateFormats, [locale, zoned], () => new Intl.DateTimeFormat(locale, zoned))
}

export const getNumberFormat = (locale: string, options: Intl.NumberFormatOptions = {}): Intl.NumberFormat =>
  getOrCreateFormat(numberFormats, [locale, options], () => new Intl.NumberFormat(locale, options))
