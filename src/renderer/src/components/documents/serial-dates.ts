// Reads dates as a workbook stores them: as days since its first day.

const MS_PER_DAY = 86_400_000
const EPOCH_1900_MS = Date.UTC(1899, 11, 30)
const EPOCH_1904_MS = Date.UTC(1904, 0, 1)

/** The formats for dates and times that every workbook has, those of East Asian languages included. */
const BUILTIN_DATE_FORMAT_IDS: ReadonlySet<number> = new Set(
  [
    [14, 22],
    [27, 36],
    [45, 47],
    [50, 58],
  ].flatMap(([first = 0, last = 0]) => Array.from({ length: last - first + 1 }, (_, index) => first + index)),
)

/** Whether a number format shows a date or time. A format of the workbook's own also replaces a common one. */
export const isDateFormat = (formatId: number, customCode?: string): boolean => {
  if (customCode === undefined) return BUILTIN_DATE_FORMAT_IDS.has(formatId)
  const signs = customCode
    .replace(/"[^"]*"/g, '')
    .replace(/\[[^\]]*\]/g, '')
    .replace(/\\./gs, '')
    .replace(/[_*]./gs, '')
  return !/general/i.test(signs) && /[dmyhs]/i.test(signs)
}

/** Writes year, month and day, with the time unless it is midnight. A serial below 1 is a time alone. */
export const formatSerialDate = (serial: number, is1904: boolean): string => {
  const ms = Math.round(serial * MS_PER_DAY)
  const instant = new Date((is1904 ? EPOCH_1904_MS : EPOCH_1900_MS) + ms)
  if (Number.isNaN(instant.getTime())) return String(serial)
  const parts = [instant.getUTCHours(), instant.getUTCMinutes(), instant.getUTCSeconds()].map(twoDigits)
  const time = parts.slice(0, instant.getUTCSeconds() === 0 ? 2 : 3).join(':')
  if (serial >= 0 && serial < 1) return time
  const date = [
    instant.getUTCFullYear(),
    twoDigits(instant.getUTCMonth() + 1),
    twoDigits(instant.getUTCDate()),
  ].join('-')
  return ms % MS_PER_DAY === 0 ? date : `${date} ${time}`
}

const twoDigits = (part: number): string => String(part).padStart(2, '0')
