// Decides what the card offers and what its request may contain.

import type { ConfirmRules } from '../confirm-request.ts'
import { isEditForm } from '../confirm-request.ts'
import { actionOf, type Card, isCreate, platformOf, verbOf } from './card-mode.ts'
import { asksToNotify, offersCancelNote } from './delete-choices.ts'
import { newGuestsOf, offeredPermissions } from './guest-rules.ts'
import { effectiveLocation } from './location-field.ts'
import { canDecline, isOutOfOffice } from './out-of-office.ts'
import { scopeOf } from './scopes.ts'

/** Only the calendars of Google and Outlook support online meetings. */
export const canAddMeeting = (card: Card): boolean =>
  ['google', 'outlook'].includes(platformOf(card)) && !isOutOfOffice(card)

/** Hidden for a proposal of the assistant, which does not know whether the event has a meeting. */
export const showsMeetingSwitch = (card: Card): boolean =>
  canAddMeeting(card) && (isCreate(card) || isEditForm(card.state))

export const offersViriroroCall = (card: Card): boolean =>
  isCreate(card) && canAddMeeting(card) && card.state.isViriroroCallEnabled

/** Only events of Google and Outlook have colours of their own. */
export const showsColors = (card: Card): boolean => {
  const { account, action } = card.state
  const accountId = account?.id ?? action?.account ?? ''
  return showsMeetingSwitch(card) && card.calendar.eventColorCapability(accountId) === 'ok'
}

/** The rules for the card's request. Null for a card that cannot be confirmed. */
export const confirmRulesOf = (card: Card): ConfirmRules | null => {
  const { state } = card
  const [verb, action] = [verbOf(card), actionOf(card)]
  if (!verb || !action) return null
  return {
    verb,
    action,
    platform: platformOf(card),
    outOfOffice: isOutOfOffice(card) ? { canDecline: canDecline(card) } : undefined,
    scope: scopeOf(card),
    location: effectiveLocation(state),
    targetCalendarId: state.targetCalendarId,
    newGuests: action.attendeeForward ? newGuestsOf(card) : undefined,
    offeredPermissions: offeredPermissions(card),
    isViriroroCallOffered: offersViriroroCall(card),
    notifyAttendees: asksToNotify(card) ? state.notifyAttendees : undefined,
    cancelNote: offersCancelNote(card) ? state.cancelNote : undefined,
  }
}
