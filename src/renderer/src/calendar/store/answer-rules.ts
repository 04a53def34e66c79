// Which answer to an invitation an event shows while the server's lists lag behind, and when they have caught up.

import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { AttendeeResponse, CalendarEvent } from '#shared/types/calendar-event.ts'
import { seriesKeyOf } from './series-key.ts'
import type { PendingAnswer, PendingChanges, PendingSeriesAnswer } from './state.ts'

type Answers = Readonly<Pick<PendingChanges, 'answers' | 'seriesAnswers'>>

/**
 * The user's answer that still waits to appear in the lists. An answer to the event itself wins, unless a later one to
 * its series has also changed this event.
 */
export const findPendingAnswer = (
  row: CalendarEvent,
  pending: Answers,
  now: number,
): AttendeeResponse | undefined => {
  const own = unexpired(pending.answers.get(calendarEventKey(row)), now)
  const ofSeries = unexpired(pending.seriesAnswers.get(seriesKeyOf(row) ?? ''), now)
  const series = ofSeries?.excluded.has(row.id) ? undefined : ofSeries
  if (series?.forced.has(row.id) && (!own || series.seq > own.seq)) return series.status
  if (own || !series || !row.myResponseStatus) return own?.status
  const follows = row.myResponseStatus === series.status || series.follows.has(row.myResponseStatus)
  return follows ? series.status : undefined
}

const unexpired = <Answer extends PendingAnswer>(
  answer: Answer | undefined,
  now: number,
): Answer | undefined => (answer && answer.expiresAt > now ? answer : undefined)

/**
 * The pending answers that remain after the server has sent these rows. `asked` holds the answers given before the
 * request, which the server can already know.
 */
export const selectOpenAnswers = (
  pending: Answers,
  asked: Answers,
  rows: readonly CalendarEvent[],
  now: number,
): Answers => {
  const rowsByKey = new Map(rows.map(row => [calendarEventKey(row), row]))
  const rowsBySeries = Map.groupBy(rows, seriesKeyOf)

  const isSeriesShown = (key: string, { moved }: PendingSeriesAnswer): boolean => {
    const occurrences = new Map(rowsBySeries.get(key)?.map(row => [row.id, row]))
    return [...moved].every(id => {
      const row = occurrences.get(id)
      return row !== undefined && findPendingAnswer(row, pending, now) === row.myResponseStatus
    })
  }
  const seriesAnswers = new Map(
    [...pending.seriesAnswers].filter(([key, answer]) => {
      const isKnown = asked.seriesAnswers.get(key) === answer && answer.moved.size > 0
      return unexpired(answer, now) && !(isKnown && isSeriesShown(key, answer))
    }),
  )

  const answers = new Map(
    [...pending.answers].filter(([key, answer]) => {
      const row = rowsByKey.get(key)
      const isShown = asked.answers.get(key) === answer && row?.myResponseStatus === answer.status
      // Without this answer, an earlier one to the series would show again.
      const isNeeded = row !== undefined && seriesAnswers.has(seriesKeyOf(row) ?? '')
      return unexpired(answer, now) && (!isShown || isNeeded)
    }),
  )
  return { answers, seriesAnswers }
}
