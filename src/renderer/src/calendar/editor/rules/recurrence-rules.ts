// How the card treats the repetition of its event.

import { type RuleProblem, ruleProblem, weekdayCodeForDate } from '#shared/calendar/recurrence.ts'
import type { RecurrenceRule } from '#shared/types/calendar-event.ts'
import type { EditedEvent } from '../card-state.ts'
import { isEditForm, isRecurrenceChanged } from '../confirm-request.ts'
import { moveWithStart } from '../recurrence/recurrence-builder.ts'
import { type Card, isCreate } from './card-mode.ts'

/** A proposal of the assistant does not know whether the event repeats. */
export const offersRecurrence = (card: Card): boolean =>
  (isCreate(card) || isEditForm(card.state)) && card.state.edited.startLocal !== ''

/** Absent while it is not known how a series repeats. */
export const shownRecurrence = ({ state }: Card): EditedEvent['recurrence'] => {
  const { recurrence, startLocal } = state.edited
  if (recurrence === undefined) return isKnownSingle(state) ? null : undefined
  // Some providers name no weekday where it is that of the first date.
  return recurrence?.frequency === 'weekly' && !recurrence.weekdays?.length
    ? { ...recurrence, weekdays: [weekdayCodeForDate(startLocal)] }
    : recurrence
}

const isKnownSingle = ({ action }: Card['state']): boolean => action?.recurring === false

/** "Does not repeat" takes nothing from an event that never did, so it is not sent. */
export const setRecurrence = ({ state }: Card, rule: RecurrenceRule | null): void =>
  void Object.assign(state.edited, { recurrence: rule ?? (isKnownSingle(state) ? undefined : null) })

/** Of a rule that the user has chosen. What the calendar has stays as it is when one date is moved. */
export const moveRecurrence = ({ state }: Card, startBefore: string): void => {
  const { recurrence, startLocal } = state.edited
  if (recurrence && startLocal && isRecurrenceChanged(state))
    state.edited.recurrence = moveWithStart(recurrence, startBefore, startLocal)
}

/** A rule that the provider has made can look unusual, and is none of the user's business. */
export const recurrenceProblem = ({ state }: Card): RuleProblem | null =>
  isRecurrenceChanged(state) ? ruleProblem(state.edited.recurrence, state.edited.startLocal) : null
