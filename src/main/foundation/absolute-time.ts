import { filledText } from '#shared/read-fields.ts'

const HAS_TIME = /\d[T ]\d/i
/** An offset, or a letter as in "Z" and "GMT". Mail headers like to repeat the zone in brackets. */
const HAS_ZONE = /([a-z]|[+-]\d{2}(:?\d{2})?)(\s*\([^()]*\))?$/i

const lacksZone = (text: string): boolean => HAS_TIME.test(text) && !HAS_ZONE.test(text)

/** The instant as ISO text in UTC. A time without a zone is one of UTC, never of this machine. Null for no time. */
export const asAbsoluteIso = (time: string | null | undefined): string | null => {
  const text = time?.trim() ?? ''
  const instant = new Date(lacksZone(text) ? `${text}Z` : text)
  return Number.isNaN(instant.getTime()) ? null : instant.toISOString()
}

/** The text as it is, unless the zone of whoever reads it would decide what it means. */
export const withZone = (time: string): string => (lacksZone(time.trim()) && asAbsoluteIso(time)) || time

/** A time of the backend's JSON. Absent when it sends no text. */
export const wireTime = (value: unknown): string | undefined => {
  const time = filledText(value)
  return time && withZone(time)
}
