const HAS_TIME = /\d[T ]\d/i
/** An offset, or a letter as in "Z" and "GMT". Mail headers like to repeat the zone in brackets. */
const HAS_ZONE = /([a-z]|[+-]\d{2}(:?\d{2})?)(\s*\([^)]*\))?$/i

/** The instant as ISO text in UTC. A time without a zone is one of UTC, never of this machine. Null for no time. */
export const asAbsoluteIso = (time: string | null | undefined): string | null => {
  const text = time?.trim() ?? ''
  const instant = new Date(HAS_TIME.test(text) && !HAS_ZONE.test(text) ? `${text}Z` : text)
  return Number.isNaN(instant.getTime()) ? null : instant.toISOString()
}
