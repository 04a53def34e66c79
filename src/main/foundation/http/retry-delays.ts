/** The longest wait before a retry: during maintenance, a server may ask for hours. */
export const LONGEST_BACK_OFF_MS = 30_000
/**
 * Matches the three date forms of RFC 9110, the oldest of which has no zone. `Date.parse` alone would also read "in 5"
 * as a date.
 */
const HTTP_DATE = /^(Mon|Tue|Wed|Thu|Fri|Sat|Sun).* \d\d:\d\d:\d\d (GMT|\d{4})$/

/**
 * Returns the wait before a retry, counted from 1: a random part of a time that doubles, but at least what the server
 * has asked for.
 */
export const retryWaitMs = (retry: number, baseMs: number, advisedMs: number): number =>
  Math.max(Math.random() * Math.min(baseMs * 2 ** (retry - 1), LONGEST_BACK_OFF_MS), advisedMs)

/**
 * Reads a Retry-After header, in seconds or as a date, as milliseconds from now. Null when it is missing or unreadable.
 */
export const parseRetryAfterMs = (header: string | null | undefined): number | null => {
  const text = header?.trim()
  if (!text) return null
  if (/^-?\d+(\.\d+)?$/.test(text)) return Math.max(0, Math.round(Number(text) * 1000))
  if (!HTTP_DATE.test(text)) return null
  const date = Date.parse(text.endsWith(' GMT') ? text : `${text} GMT`)
  return Number.isNaN(date) ? null : Math.max(0, date - Date.now())
}
