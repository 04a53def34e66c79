// Rules for how the event of a card repeats.

import { type RuleProblem, ruleProblem, sameRule, weekdayCodeForDate } from '#shared/calendar/recurrence.ts'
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
  return recurrence && completeWeekday(recurrence, startLocal)
}

/** Some providers omit the weekday when it is that of the first occurrence. */
const completeWeekday = (rule: RecurrenceRule, startLocal: string): RecurrenceRule =>
  rule.frequency === 'weekly' && !rule.weekdays?.length
    ? { ...rule, weekdays: [weekdayCodeForDate(startLocal)] }
    : rule

const isKnownSingle = ({ action }: Card['state']): boolean => action?.recurring === false

/** Sets the rule. The event's own rule, or "does not repeat" for an event that never did, is no change. */
export const setRecurrence = ({ state }: Card, rule: RecurrenceRule | null): void => {
  const { edited, baseline } = state
  const own = baseline.recurrence
  const isOwn = own && sameRule(rule, completeWeekday(own, edited.startLocal))
  edited.recurrence = isOwn ? own : (rule ?? (isKnownSingle(state) ? undefined : null))
}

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
