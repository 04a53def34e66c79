// The user's answers to invitations, until the server's lists show them or a minute has gone by.

import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { AttendeeResponse, CalendarEvent } from '#shared/types/calendar-event.ts'
import type { CalendarContext } from './context.ts'
import { seriesKeyOf } from './series-key.ts'
import type { PendingAnswer, PendingChanges, PendingSeriesAnswer } from './state.ts'

type Answers = Readonly<Pick<PendingChanges, 'answers' | 'seriesAnswers'>>

/** How far an answer to a series has reached. */
export type AnsweredSeries = Readonly<{
  seriesId: string
  /** Also the occurrences that had no answer or the same one. */
  broad: boolean
  /** Further occurrences that have the answer now, and those that could not get it. */
  alsoIds?: readonly string[]
  excludeIds?: readonly string[]
}>

const PENDING_RSVP_TTL_MS = 60_000

export const pendingAnswers = (store: CalendarContext<'forgetConfirmedEvents' | 'showPendingChanges'>) => {
  const { user, state, pending, window, actions } = store

  const createAnswer = (status: AttendeeResponse): PendingAnswer => ({
    status,
    expiresAt: Date.now() + PENDING_RSVP_TTL_MS,
    seq: ++window.answerSeq,
  })

  const createSeriesAnswer = (
    status: AttendeeResponse,
    eventId: string,
    answerBefore: AttendeeResponse | undefined,
    seriesKey: string,
    { broad, alsoIds = [], excludeIds = [] }: AnsweredSeries,
  ): PendingSeriesAnswer => {
    const follows = new Set(broad ? (['needsAction', answerBefore ?? 'needsAction'] as const) : [])
    const forced = new Set([eventId, ...alsoIds])
    const excluded = new Set(excludeIds)
    const following = state.events.filter(row => {
      const current = row.myResponseStatus
      return seriesKeyOf(row) === seriesKey && current && current !== status && follows.has(current)
    })
    const moved = new Set([...forced, ...following.map(row => row.id)]).difference(excluded)
    return { ...createAnswer(status), follows, forced, excluded, moved }
  }

  /** Then the row shows the server's answer again, also when no list is loaded. */
  const endLater = (answer: PendingAnswer): void => {
    const isOther = ([, other]: readonly [string, PendingAnswer]): boolean => other !== answer
    user.setTimeout(() => {
      pending.answers = new Map([...pending.answers].filter(isOther))
      pending.seriesAnswers = new Map([...pending.seriesAnswers].filter(isOther))
      actions.showPendingChanges()
    }, PENDING_RSVP_TTL_MS)
  }

  const answerEvent = (status: AttendeeResponse, event: CalendarEvent): void => {
    const key = calendarEventKey(event)
    const answer = createAnswer(status)
    pending.answers = new Map(pending.answers).set(key, answer)
    actions.forgetConfirmedEvents(confirmed => calendarEventKey(confirmed) === key)
    endLater(answer)
  }

  const answerSeries = (
    status: AttendeeResponse,
    event: CalendarEvent,
    answerBefore: AttendeeResponse | undefined,
    series: AnsweredSeries,
  ): void => {
    const seriesKey = seriesKeyOf({ ...event, recurringEventId: series.seriesId })
    if (!seriesKey) return
    const answer = createSeriesAnswer(status, event.id, answerBefore, seriesKey, series)
    const answers = new Map(pending.answers)
    answers.delete(calendarEventKey(event))
    pending.answers = answers
    pending.seriesAnswers = new Map(pending.seriesAnswers).set(seriesKey, answer)
    actions.forgetConfirmedEvents(confirmed => seriesKeyOf(confirmed) === seriesKey)
    endLater(answer)
  }

  return {
    /** Once the server has the answer. `identity` tells which of several events with that id is meant. */
    patchEventResponseStatus(
      eventId: string,
      next: AttendeeResponse,
      identity?: CalendarEvent,
      series?: AnsweredSeries,
    ): void {
      const wantedKey = identity && calendarEventKey(identity)
      const row = state.events.find(
        event => event.id === eventId && (!wantedKey || calendarEventKey(event) === wantedKey),
      )
      const event = row ?? identity
      if (!event) return
      const answerBefore = row && (pendingAnswerOf(row, pending, Date.now()) ?? row.myResponseStatus)
      if (series) answerSeries(next, event, answerBefore, series)
      else answerEvent(next, event)
      actions.showPendingChanges()
    },

    pendingResponseStatus: (row: CalendarEvent): AttendeeResponse | undefined =>
      pendingAnswerOf(row, pending, Date.now()),
  }
}

/** An answer to the event itself wins, unless a later one to its series has reached this very event. */
export const pendingAnswerOf = (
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

/** What is left once the server has sent these rows. `asked` are the answers that it can have known. */
export const answersLeft = (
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
      return row !== undefined && pendingAnswerOf(row, pending, now) === row.myResponseStatus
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
      // Without it, an earlier answer to the series would show again.
      const isNeeded = row !== undefined && seriesAnswers.has(seriesKeyOf(row) ?? '')
      return unexpired(answer, now) && (!isShown || isNeeded)
    }),
  )
  return { answers, seriesAnswers }
}
