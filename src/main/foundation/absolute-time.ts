import { filledText } from '#shared/read-fields.ts'

const HAS_TIME = /\d[T ]\d/i
/**
 * Matches a zone at the end of a time: an offset, or a letter as in "Z" and "GMT". Mail headers often repeat the zone
 * in brackets.
 */
const HAS_ZONE = /([a-z]|[+-]\d{2}(:?\d{2})?)(\s*\([^()]*\))?$/i

const lacksZone = (text: string): boolean => HAS_TIME.test(text) && !HAS_ZONE.test(text)

/**
 * Returns the instant as ISO text in UTC. A time without a zone counts as UTC, never as local time. Null when the text
 * is no time.
 */
export const asAbsoluteIso = (time: string | null | undefined): string | null => {
  const text = time?.trim() ?? ''
  const instant = new Date(lacksZone(text) ? `${text}Z` : text)
  return Number.isNaN(instant.getTime()) ? null : instant.toISOString()
}

/** Adds a zone to a time that has none, which would otherwise mean something else in each reader's zone. */
export const withZone = (time: string): string => (lacksZone(time.trim()) && asAbsoluteIso(time)) || time

/** Reads a time from the backend's JSON. Undefined when it is not a text. */
export const wireTime = (value: unknown): string | undefined => {
  const time = filledText(value)
  return time && withZone(time)
}
