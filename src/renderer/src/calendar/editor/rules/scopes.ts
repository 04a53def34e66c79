// Rules for the scope of an action: which part of a series it applies to.

import { isCalendarWriteSource, RECURRING_SCOPES } from '#shared/calendar/constants.ts'
import type { CalendarSource, RecurringScope } from '#shared/types/calendar-event.ts'
import { resolveEditScopes } from '../../event/event-permissions.ts'
import type { CardState } from '../card-state.ts'
import { isEditForm, isRecurrenceChanged } from '../confirm-request.ts'
import { actionOf, type Card, isModify, platformOf } from './card-mode.ts'

export const asksScope = (card: Card): boolean => {
  const action = actionOf(card)
  if (!action) return false
  const { action: name, recurring, deleteMode, attendeeForward, forwardInPlace } = action
  if (attendeeForward) return forwardInPlace === true && recurring === true
  const isOwnPart = name === 'respond' || name === 'delete'
  const reachesOthers =
    isModify(card) ||
    (name === 'delete' && deleteMode !== 'remove-from-mine') ||
    (isOwnPart && platformOf(card) === 'caldav')
  // A proposal does not know whether its event repeats; this is known once the event has been read.
  const { namedEvent, isNamedEventLoading } = card.state
  const mayRepeat = recurring ?? namedEvent?.recurring ?? !isNamedEventLoading
  return reachesOthers && mayRepeat
}

export const offeredScopes = (card: Card): readonly RecurringScope[] => {
  const { state } = card
  const action = actionOf(card)
  if (!action) return []
  if (action.attendeeForward) return ['single', 'all']
  let scopes = statedScopes(card)
  const without = (dropped: RecurringScope): readonly RecurringScope[] => {
    const left = scopes.filter(scope => scope !== dropped)
    return left.length > 0 ? left : scopes
  }
  if (action.forwardRoute === 'edit-add-guests') scopes = without('following')
  if (isRecurrenceChanged(state)) return without('single')
  return isEditForm(state) ? scopes.filter(scope => scope !== 'following') : scopes
}

const statedScopes = (card: Card): readonly RecurringScope[] => {
  const { supportedActionScopes: stated, supportedEditScopes } = actionOf(card) ?? {}
  const platform = platformOf(card)
  if (stated)
    return RECURRING_SCOPES.filter(
      scope => stated.includes(scope) && !(scope === 'following' && platform === 'outlook' && isModify(card)),
    )
  if (isModify(card))
    return isCalendarWriteSource(platform)
      ? resolveEditScopes(platform as CalendarSource, supportedEditScopes)
      : RECURRING_SCOPES
  return platform === 'caldav' ? ['all'] : RECURRING_SCOPES
}

type ScopeChange = Readonly<{ keepsMeeting?: boolean }>

/**
 * Sets the scope. An occurrence can have an online meeting while its series has none, so the switch follows the scope
 * unless somebody has set it.
 */
export const setScope = (
  state: CardState,
  scope: RecurringScope,
  { keepsMeeting = false }: ScopeChange = {},
): void => {
  Object.assign(state, { scope, isScopeEdited: true })
  if (!isEditForm(state)) return
  const { edited, baseline, seriesMeeting, review } = state
  const isSwitchSet =
    keepsMeeting ||
    edited.addOnlineMeeting !== baseline.addOnlineMeeting ||
    review?.changes.some(
      ({ field, selected, after }) =>
        field === 'onlineMeeting' && selected && after === edited.addOnlineMeeting,
    )
  const ofDate = state.action?.onlineMeeting === true
  const addOnlineMeeting = scope === 'all' ? (seriesMeeting ?? ofDate) : ofDate
  state.baseline = { ...baseline, addOnlineMeeting }
  if (!isSwitchSet) edited.addOnlineMeeting = addOnlineMeeting
}

/**
 * The scope to use. A new recurrence rule cannot apply to one occurrence only, and in a form only a new rule can apply
 * to the following ones. When the chosen scope is no longer offered for that reason, the smallest possible one is used.
 */
export const chosenScope = (card: Card): RecurringScope => {
  const { state } = card
  const { scope } = state
  const offered = offeredScopes(card)
  const dependsOnRule = isRecurrenceChanged(state) || (isEditForm(state) && scope === 'following')
  return dependsOnRule && !offered.includes(scope) ? (offered[0] ?? scope) : scope
}

/** Undefined where no scope is asked for. */
export const scopeOf = (card: Card): RecurringScope | undefined =>
  asksScope(card) ? chosenScope(card) : undefined
