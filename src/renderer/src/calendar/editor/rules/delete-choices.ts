// The choices that the user has when deleting an event.

import { actionOf, type Card, platformOf } from './card-mode.ts'

export const isCancelForAll = (card: Card): boolean => {
  const action = actionOf(card)
  return action?.action === 'delete' && action.deleteMode === 'cancel-for-all'
}

export const deleteWarningKey = (card: Card): string => {
  if (isCancelForAll(card)) return 'agent.qorcal.deleteCancelForAll'
  return actionOf(card)?.deleteMode === 'remove-from-mine'
    ? 'agent.qorcal.deleteRemoveFromMine'
    : 'agent.qorcal.deleteIrreversible'
}

export const asksToNotify = (card: Card): boolean =>
  isCancelForAll(card) && actionOf(card)?.canNotifyAttendees === true

/** Only Outlook sends a note with the cancellation. */
export const offersCancelNote = (card: Card): boolean =>
  isCancelForAll(card) &&
  platformOf(card) === 'outlook' &&
  (!asksToNotify(card) || card.state.notifyAttendees)
