/** No request waits longer than this: during maintenance a server may ask for hours. */
export const LONGEST_BACK_OFF_MS = 30_000
/** All three forms of RFC 9110; the oldest names no zone. `Date.parse` alone finds a date in "in 5". */
const HTTP_DATE = /^(Mon|Tue|Wed|Thu|Fri|Sat|Sun).* \d\d:\d\d:\d\d (GMT|\d{4})$/

/** Before the given retry, counted from 1: a random part of a doubling span, but as long as the server asked for. */
export const retryWaitMs = (retry: number, baseMs: number, advisedMs: number): number =>
  Math.max(Math.random() * Math.min(baseMs * 2 ** (retry - 1), LONGEST_BACK_OFF_MS), advisedMs)

/** A Retry-After header, seconds or a date, in milliseconds from now. Null when there is none that can be read. */
export const parseRetryAfterMs = (header: string | null | undefined): number | null => {
  const text = header?.trim()
  if (!text) return null
  if (/^-?\d+(\.\d+)?$/.test(text)) return Math.max(0, Math.round(Number(text) * 1000))
  if (!HTTP_DATE.test(text)) return null
  const date = Date.parse(text.endsWith(' GMT') ? text : `${text} GMT`)
  return Number.isNaN(date) ? null : Math.max(0, date - Date.now())
}
