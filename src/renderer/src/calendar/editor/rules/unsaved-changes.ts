import type { CardState } from '../card-state.ts'
import { isReminderChanged } from '../confirm/reminder-save.ts'
import { areTimesChanged, isEditForm, isRecurrenceChanged } from '../confirm-request.ts'
import type { Card } from './card-mode.ts'
import { effectiveLocation } from './location-field.ts'
import { hasTitleOfItsType } from './out-of-office.ts'
import { untouchedState } from './seeding.ts'

/** Only an event that is being edited can lose something when a newer version takes its place. */
export const hasUnsavedChanges = (card: Card, isHalfTyped: boolean): boolean => {
  const { state } = card
  if (state.phase === 'done' || !isEditForm(state)) return false
  if (state.review || state.pendingDraft) return true
  const { edited, baseline, response, action, optionalAttendees } = state
  const { edited: untouched, optionalAttendees: untouchedOptional } = untouchedState(state)
  const isFieldChanged = (
    [
      'summary',
      'attendees',
      'description',
      'addOnlineMeeting',
      'eventColorId',
      'oooDeclineOn',
      'oooMode',
      'oooDeclineMessage',
    ] as const
  ).some(field => edited[field] !== untouched[field])
  return (
    isFieldChanged ||
    isHalfTyped ||
    effectiveLocation(state) !== baseline.wholeLocation ||
    optionalAttendees.symmetricDifference(untouchedOptional).size > 0 ||
    JSON.stringify(state.guestPermissions) !== JSON.stringify(baseline.guestPermissions) ||
    areTimesChanged(state) ||
    isRecurrenceChanged(state) ||
    isReminderChanged(card) ||
    (response !== null && response !== action?.response)
  )
}

/** What closing the form would lose. The time of an event that does not exist yet is soon chosen again. */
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
      (state.edited.summary !== untouched.summary && !hasTitleOfItsType(state.edited)))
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
