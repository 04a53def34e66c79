const HAS_TIME = /\d[T ]\d/i
const HAS_ZONE = /(z|[+-]\d{2}(:?\d{2})?)$/i

/** The instant as ISO text in UTC. A time without a zone is one of UTC, never of this machine. Null for no time. */
export const asAbsoluteIso = (time: string | null | undefined): string | null => {
  const text = time?.trim() ?? ''
  const instant = new Date(HAS_TIME.test(text) && !HAS_ZONE.test(text) ? `${text}Z` : text)
  return Number.isNaN(instant.getTime()) ? null : instant.toISOString()
}
