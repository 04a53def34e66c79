// Chooses the message shown after an answer to an invitation, and tells which events of a series the answer has
// reached.

import type { ToastTone } from '#renderer/core/toasts.ts'
import type { CalendarEvent, RsvpExceptionRef, RsvpResult } from '#shared/types/calendar-event.ts'
import type { AnsweredSeries } from '../store/pending-answers.ts'

export type RsvpToastChoice = Readonly<{
  tone: Extract<ToastTone, 'success' | 'warn'>
  key: string
  params?: Readonly<{ count: number; dates: string }>
}>

type GivenAnswer = Readonly<{
  /** The user has answered the whole series. */
  requestedAll: boolean
  hasNote: boolean
  result: RsvpResult | undefined
  /** Returns an empty text for an occurrence without a readable date. */
  formatOccurrence: (occurrence: RsvpExceptionRef) => string
}>

const DATES_MAX = 3

export const selectRsvpToast = ({
  requestedAll,
  hasNote,
  result,
  formatOccurrence,
}: GivenAnswer): RsvpToastChoice => {
  const { providerUpdated, appliedScope, exceptionsAnswered = [], exceptionsFailed = [] } = result ?? {}
  const isAppliedToAll = requestedAll && appliedScope === 'all'
  const missesSome = exceptionsFailed.length > 0 || result?.exceptionsComplete === false

  if (hasNote && providerUpdated === false)
    return { tone: 'warn', key: 'calendar.popover.rsvpNoteFailedToast' }
  if (requestedAll && appliedScope === 'single')
    return { tone: 'warn', key: 'calendar.popover.rsvpSingleFallbackToast' }
  if (isAppliedToAll && missesSome)
    return { tone: 'warn', key: 'calendar.popover.rsvpSeriesExceptionsWarnToast' }
  if (hasNote) return { tone: 'success', key: 'calendar.popover.rsvpNoteSuccessToast' }
  if (!isAppliedToAll) return { tone: 'success', key: 'calendar.popover.rsvpSuccessToast' }
  if (exceptionsAnswered.length === 0)
    return { tone: 'success', key: 'calendar.popover.rsvpSeriesSuccessToast' }

  const count = exceptionsAnswered.length
  const listed = exceptionsAnswered.map(formatOccurrence).filter(Boolean).slice(0, DATES_MAX)
  const dates = [...listed, ...(listed.length < count ? ['…'] : [])].join(', ')
  return { tone: 'success', key: 'calendar.popover.rsvpSeriesExceptionsToast', params: { count, dates } }
}

/** Which events of the series now have the answer. Undefined when only this event does. */
export const rsvpSeriesOverlay = (
  event: Pick<CalendarEvent, 'source' | 'recurringEventId'>,
  requestedAll: boolean,
  result: RsvpResult | undefined,
): AnsweredSeries | undefined => {
  const { recurringEventId: seriesId, source } = event
  if (!requestedAll || !seriesId || result?.appliedScope === 'single') return undefined
  return {
    seriesId,
    // Outlook leaves out occurrences that were changed individually, unless the server has answered them one by one.
    broad: source !== 'outlook' || result?.exceptionsComplete === true,
    alsoIds: result?.exceptionsAnswered?.map(({ id }) => id),
    excludeIds: result?.exceptionsFailed?.map(({ id }) => id),
  }
}
