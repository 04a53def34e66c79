import type { QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import type { CardState } from '../card-state.ts'
import { isReminderChanged } from '../confirm/reminder-save.ts'
import { buildConfirmPayload, isEditForm } from '../confirm-request.ts'
import { calendarEditIntent, hasCalendarChanges } from '../edit-intent.ts'
import type { Card } from './card-mode.ts'
import { confirmRulesOf } from './confirm-rules.ts'
import { hasDefaultTitle } from './out-of-office.ts'
import { untouchedState } from './seeding.ts'

/** The request that a confirmation would send. Null when nothing has changed. */
export const createRequest = (card: Card): QorcalConfirmPayload | null => {
  const { state } = card
  const rules = confirmRulesOf(card)
  if (!rules) return null
  const request = buildConfirmPayload(state, rules)
  if (!isEditForm(state)) return request
  const untouched = buildConfirmPayload(untouchedState(state), {
    ...rules,
    location: state.baseline.wholeLocation,
  })
  const intent = calendarEditIntent(request, untouched, state.explicitRoles)
  return hasCalendarChanges(intent) ? intent : null
}

/** Whether a newer version would replace unsaved changes. That can only happen while an event is being edited. */
export const hasUnsavedChanges = (card: Card, isHalfTyped: boolean): boolean => {
  const { state } = card
  if (state.phase === 'done' || !isEditForm(state)) return false
  return (
    isHalfTyped ||
    state.review !== null ||
    state.pendingDraft !== null ||
    createRequest(card) !== null ||
    isReminderChanged(card)
  )
}

/**
 * Whether closing the form would lose the user's input. The time of a new event does not count, since it is quickly
 * chosen again.
 */
export const hasWritten = (card: Card, hasHalfTypedGuest: boolean): boolean => {
  const { state } = card
  if (isEditForm(state)) return hasUnsavedChanges(card, hasHalfTypedGuest)
  const { edited: untouched } = untouchedState(state)
  const fields = ['attendees', 'description', 'location', 'meetingLink'] as const
  return (
    state.phase !== 'done' &&
    (hasHalfTypedGuest ||
      state.cancelNote.trim() !== '' ||
      fields.some(field => state.edited[field] !== untouched[field]) ||
      (state.edited.summary !== untouched.summary && !hasDefaultTitle(state.edited)))
  )
}

/** Whether the user has changed anything in a proposal of the assistant. */
export const isProposalEdited = (state: CardState): boolean =>
  JSON.stringify(state.edited) !== JSON.stringify(untouchedState(state).edited) ||
  state.response !== (state.action?.response ?? null) ||
  state.cancelNote !== '' ||
  !state.notifyAttendees ||
  state.isScopeEdited ||
  state.isTargetPicked ||
  state.explicitRoles.size > 0 ||
  state.reminder.isTouched ||
  state.areGuestPermissionsTouched
