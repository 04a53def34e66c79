// Shows the user's answers to invitations until the server's lists have them, for at most a minute.

import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { AttendeeResponse, CalendarEvent } from '#shared/types/calendar-event.ts'
import { findPendingAnswer } from './answer-rules.ts'
import type { CalendarContext } from './context.ts'
import type { pendingChanges } from './pending-changes.ts'
import { seriesKeyOf } from './series-key.ts'
import type { PendingAnswer, PendingSeriesAnswer } from './state.ts'

/** How many events of a series an answer has reached. */
export type AnsweredSeries = Readonly<{
  seriesId: string
  /** The answer also applies to the occurrences that had no answer or the same one. */
  broad: boolean
  /** Further occurrences that now have the answer (`alsoIds`), and those that could not get it (`excludeIds`). */
  alsoIds?: readonly string[]
  excludeIds?: readonly string[]
}>

const PENDING_RSVP_TTL_MS = 60_000

export const pendingAnswers = (store: CalendarContext<typeof pendingChanges>) => {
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

  /**
   * Ends a pending answer after its minute, even if no list is loaded: the row then shows the server's answer again.
   */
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
    /**
     * Shows an answer that the server has accepted. `identity` tells which of several events with that id is meant.
     */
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
      const answerBefore = row && (findPendingAnswer(row, pending, Date.now()) ?? row.myResponseStatus)
      if (series) answerSeries(next, event, answerBefore, series)
      else answerEvent(next, event)
      actions.showPendingChanges()
    },

    pendingResponseStatus: (row: CalendarEvent): AttendeeResponse | undefined =>
      findPendingAnswer(row, pending, Date.now()),
  }
}
