// Rules for how the event of a card repeats.

import { type RuleProblem, ruleProblem, weekdayCodeForDate } from '#shared/calendar/recurrence.ts'
import type { RecurrenceRule } from '#shared/types/calendar-event.ts'
import type { EditedEvent } from '../card-state.ts'
import { isEditForm, isRecurrenceChanged } from '../confirm-request.ts'
import { moveWithStart } from '../recurrence/recurrence-builder.ts'
import { type Card, isCreate } from './card-mode.ts'

/** False for a proposal of the assistant, which does not know whether the event repeats. */
export const offersRecurrence = (card: Card): boolean =>
  (isCreate(card) || isEditForm(card.state)) && card.state.edited.startLocal !== ''

/** The rule to show in the editor. Undefined while the rule of a series is not known. */
export const shownRecurrence = ({ state }: Card): EditedEvent['recurrence'] => {
  const { recurrence, startLocal } = state.edited
  if (recurrence === undefined) return isKnownSingle(state) ? null : undefined
  // Some providers omit the weekday when it is that of the first occurrence.
  return recurrence?.frequency === 'weekly' && !recurrence.weekdays?.length
    ? { ...recurrence, weekdays: [weekdayCodeForDate(startLocal)] }
    : recurrence
}

const isKnownSingle = ({ action }: Card['state']): boolean => action?.recurring === false

/** Sets the rule. "Does not repeat" is not sent for an event that never did. */
export const setRecurrence = ({ state }: Card, rule: RecurrenceRule | null): void =>
  void Object.assign(state.edited, { recurrence: rule ?? (isKnownSingle(state) ? undefined : null) })

/**
 * Adapts a rule that the user has chosen when the event moves. The calendar's own rule stays, since only one
 * occurrence is moved.
 */
export const moveRecurrence = ({ state }: Card, startBefore: string): void => {
  const { recurrence, startLocal } = state.edited
  if (recurrence && startLocal && isRecurrenceChanged(state))
    state.edited.recurrence = moveWithStart(recurrence, startBefore, startLocal)
}

/** The problem with the user's rule, if any. The provider's own rule is never reported, even if it looks unusual. */
export const recurrenceProblem = ({ state }: Card): RuleProblem | null =>
  isRecurrenceChanged(state) ? ruleProblem(state.edited.recurrence, state.edited.startLocal) : null
