// The headings of the list of conversations. Its days are those of this device's clock, and its weeks begin on Sunday in
// every language.

import type { AgentRecent } from '#shared/types/agent-home.ts'

export type DateGroup = 'today' | 'yesterday' | 'thisWeek' | 'lastWeek' | 'thisMonth' | 'earlier'

export type HistoryItem =
  | Readonly<{ kind: 'heading'; key: string; group: DateGroup }>
  | Readonly<{ kind: 'row'; key: string; recent: AgentRecent }>

/** `now` also names the time zone. */
export const dateGroupOf = (updateTime: string | null, now: Temporal.ZonedDateTime): DateGroup => {
  const updatedMs = Date.parse(updateTime ?? '')
  if (Number.isNaN(updatedMs)) return 'earlier'
  const today = now.toPlainDate()
  const day = Temporal.Instant.fromEpochMilliseconds(updatedMs)
    .toZonedDateTimeISO(now.timeZoneId)
    .toPlainDate()
  const daysAgo = day.until(today).days
  /** Sunday is the seventh day of Temporal's week. */
  const daysOfThisWeek = today.dayOfWeek % 7
  if (daysAgo <= 0) return 'today'
  if (daysAgo === 1) return 'yesterday'
  if (daysAgo <= daysOfThisWeek) return 'thisWeek'
  if (daysAgo <= daysOfThisWeek + 7) return 'lastWeek'
  return day.toPlainYearMonth().equals(today.toPlainYearMonth()) ? 'thisMonth' : 'earlier'
}

/** They come sorted by their time, so each heading comes once. */
export const withHeadings = (
  recents: readonly AgentRecent[],
  now: Temporal.ZonedDateTime,
): readonly HistoryItem[] => {
  let last: DateGroup | undefined
  return recents.flatMap((recent): HistoryItem[] => {
    const group = dateGroupOf(recent.updateTime, now)
    const row = { kind: 'row', key: recent.id, recent } as const
    if (group === last) return [row]
    last = group
    return [{ kind: 'heading', key: `h:${group}`, group }, row]
  })
}
