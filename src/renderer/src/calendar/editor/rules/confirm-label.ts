/*
 * Chooses the translation key for the confirm button through a chain of checks in which the first
 * match wins. A running request comes first, then absences, then the ordinary verbs; cancelling a
 * meeting for everyone is worded by its scope.
 */
import { type Card, isModify, verbOf } from './card-mode.ts'
import { isCancelForAll } from './delete-choices.ts'
import { isOutOfOffice } from './out-of-office.ts'
import { scopeOf } from './scopes.ts'

/** Key of the label on the button that carries out the action. */
export const confirmLabelKey = (card: Card): string => {
  const { phase, action } = card.state
  const verb = verbOf(card)
  if (phase === 'confirming') return 'agent.qorcal.confirming'
  // Has to precede the general check for absences, which knows only creating and saving and would
  // label a deletion as saving.
  if (verb === 'delete' && action?.eventType === 'out_of_office') return 'agent.qorcal.ooo.submitDelete'
  if (isOutOfOffice(card)) return `agent.qorcal.ooo.${verb === 'create' ? 'submitCreate' : 'submitSave'}`
  if (verb === 'create') return 'agent.qorcal.submitCreate'
  if (isModify(card)) return 'agent.qorcal.submitModify'
  if (verb === 'respond') return 'agent.qorcal.submitRespond'
  if (verb !== 'delete') return 'common.confirm'
  return isCancelForAll(card) ? cancelLabelKey(card) : 'agent.qorcal.submitDelete'
}

const cancelLabelKey = (card: Card): string => {
  const scope = scopeOf(card)
  if (!scope) return 'agent.qorcal.submitCancelMeeting'
  if (scope === 'all') return 'agent.qorcal.submitCancelSeries'
  return scope === 'following'
    ? 'agent.qorcal.submitCancelThisAndFollowing'
    : 'agent.qorcal.submitCancelThisEvent'
}
