// Groups past conversations under headings such as "today". Days follow the clock of this device, and weeks begin on Sunday
// in every language.

import type { AgentRecent } from '#shared/types/agent-home.ts'

export type DateGroup = 'today' | 'yesterday' | 'thisWeek' | 'lastWeek' | 'thisMonth' | 'earlier'

export type HistoryItem =
  | Readonly<{ kind: 'heading'; key: string; group: DateGroup }>
  | Readonly<{ kind: 'row'; key: string; recent: AgentRecent }>

/** `now` also provides the time zone. */
export const dateGroupOf = (updateTime: string | null, now: Temporal.ZonedDateTime): DateGroup => {
  const updatedMs = Date.parse(updateTime ?? '')
  if (Number.isNaN(updatedMs)) return 'earlier'
  const today = now.toPlainDate()
  const day = Temporal.Instant.fromEpochMilliseconds(updatedMs)
    .toZonedDateTimeISO(now.timeZoneId)
    .toPlainDate()
  const daysAgo = day.until(today).days
  /** Temporal counts Sunday as day 7. */
  const daysOfThisWeek = today.dayOfWeek % 7
  if (daysAgo <= 0) return 'today'
  if (daysAgo === 1) return 'yesterday'
  if (daysAgo <= daysOfThisWeek) return 'thisWeek'
  if (daysAgo <= daysOfThisWeek + 7) return 'lastWeek'
  return day.toPlainYearMonth().equals(today.toPlainYearMonth()) ? 'thisMonth' : 'earlier'
}

/** Inserts the headings. `recents` must be sorted by time, so that each heading appears only once. */
export const insertDateHeadings = (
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
