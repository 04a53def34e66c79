// Carries out the card's action. Only a failure of the request itself counts as a failed confirmation: after that, the
// calendar has the change.

import { nextTick } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { getLogger } from '#renderer/core/logger.ts'
import { CONFIRM_ERROR_FALLBACK_KEY } from '#renderer/core/ports/calendar-agent-port.ts'
import type { QorcalActionName } from '#shared/agent/calendar-action-file.ts'
import type { CalendarConfirmResult, QorcalConfirmPayload } from '#shared/types/calendar-confirm.ts'
import type { CalendarEvent, InvitationAnswer, RecurringScope } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { findLoadedEvent } from '../../store/loaded-event.ts'
import { selectConfirmFailureMessage } from '../confirm-errors.ts'
import { isEditForm } from '../confirm-request.ts'
import { type Card, isCreate, isModify, platformOf, verbOf } from '../rules/card-mode.ts'
import { confirmRulesOf } from '../rules/confirm-rules.ts'
import { isTargetAvailable } from '../rules/create-targets.ts'
import { lacksNamedEvent, needsAgentScopeDetail } from '../rules/event-details.ts'
import { hasUnreachableGuest, recipientsOf } from '../rules/guest-rules.ts'
import { retryWithNewestVersion } from '../rules/newest-version.ts'
import { isOutOfOffice } from '../rules/out-of-office.ts'
import { recurrenceProblem } from '../rules/recurrence-rules.ts'
import { asksScope, chosenScope, offeredScopes, scopeOf } from '../rules/scopes.ts'
import { createRequest } from '../rules/unsaved-changes.ts'
import { confirmTelemetry } from './confirm-telemetry.ts'
import { isReminderChanged, sendReminderOnly } from './reminder-save.ts'

export type ForwardToast = Readonly<{ key: string; params: Readonly<Record<string, string | number>> }>

/** What the card's host learns about the action that was carried out. */
export type CardSuccess = Readonly<{
  /**
   * Taken from the result or else from the action. Empty if neither has one.
   */
  eventId: string
  /** The provider's page for the event. Empty when there is none. */
  htmlLink: string
  action: QorcalActionName
  /**
   * True when the card's state holds a review at the moment of success.
   */
  agentDraftConfirmed: boolean
  response?: InvitationAnswer
  scope?: RecurringScope
  forwardToast?: ForwardToast
}>

/** The guest field, which can hold an unfinished entry. */
export type GuestInput = Readonly<{ flush: () => void; hasPendingUnlockedEmail: boolean }>

const log = getLogger('QorcalCard')

/**
 * Checks without changing anything. `confirmCard` calls it twice: first with the guest field, so
 * that an unfinished address can count as a recipient, then with null, when only the guests in the
 * state count.
 */
export const canConfirm = (card: Card, guestInput: GuestInput | null): boolean => {
  const { state } = card
  const { action, edited, response, account, targetCalendarId } = state
  const verb = verbOf(card)
  if (!action || !verb || platformOf(card) === 'ics' || state.pendingDraft) return false
  if (state.isNamedEventLoading || lacksNamedEvent(card)) return false
  // Stands before the shortcuts for answers and deletions, because these also need an available
  // target and a settled scope.
  if (!isTargetAvailable(card) || !isScopeSettled(card)) return false
  if (verb === 'respond') return response !== null
  if (verb === 'delete') return true
  // Guests are not checked for an absence, whose request never takes them from the form.
  const hasBadGuest = !isOutOfOffice(card) && hasUnreachableGuest(state)
  if (hasBadGuest || recurrenceProblem(card)) return false
  // One of the two is enough: an account without a chosen calendar means the account's main
  // calendar.
  if (verb === 'create') return Boolean(edited.startLocal && edited.endLocal && (account || targetCalendarId))
  // A forward to nobody would otherwise count as done.
  return verb !== 'forward' || recipientsOf(card).length > 0 || guestInput?.hasPendingUnlockedEmail === true
}

/**
 * Settled means that the scope was named by the action or chosen by the user, that the details it
 * depends on have arrived, and that the chosen scope is among those offered.
 */
const isScopeSettled = (card: Card): boolean => {
  const { state } = card
  const { action, agentScopeDetail, isAgentScopeDetailLoading, isScopeEdited } = state
  // The action names no scope and the user has not picked one. Without this line, a preselected
  // scope could be carried out unasked.
  if (action?.scope === null && !isScopeEdited && asksScope(card)) return false
  if (isAgentScopeDetailLoading) return false
  if (needsAgentScopeDetail(card) && !agentScopeDetail) return false
  // A modification also needs the loaded details to say that the event can be edited. Absent
  // capabilities count as no.
  if (needsAgentScopeDetail(card) && isModify(card) && !agentScopeDetail?.capabilities?.canEdit) return false
  return !asksScope(card) || offeredScopes(card).includes(chosenScope(card))
}

/** Whether to ask before removing the online meeting of a whole series, which breaks the link that everybody has. */
const asksMeetingRemoval = (card: Card): boolean => {
  const { state } = card
  const { edited, baseline, seriesMeeting, isMeetingRemovalApproved } = state
  // Only an explicit false skips the question. While it is unknown whether the series has a
  // meeting, the user is asked.
  const isRemoved = baseline.addOnlineMeeting && !edited.addOnlineMeeting && seriesMeeting !== false
  return isEditForm(state) && scopeOf(card) === 'all' && isRemoved && !isMeetingRemovalApproved
}

const asksDecline = (card: Card): boolean => {
  const { isOutOfOfficeApproved, edited } = card.state
  // Without rules there is no question either, since the comparison demands an explicit true.
  const rules = confirmRulesOf(card)
  return rules?.outOfOffice?.canDecline === true && edited.oooDeclineOn && !isOutOfOfficeApproved
}

type Outcome = Pick<CalendarConfirmResult, 'eventId' | 'htmlLink' | 'forwardEffect'>

/** The question that the user has to answer first. */
export type ConfirmQuestion = 'meeting-removal' | 'decline'

/** Returns a question for the user, the result of the action, or null when nothing was done. */
export const confirmCard = async (
  card: Card,
  guestInput: GuestInput | null,
): Promise<ConfirmQuestion | CardSuccess | null> => {
  const { state } = card
  // A card that is being confirmed or is done ignores further calls. One in the 'error' phase
  // passes, so the user can try again.
  if (state.isAttachmentBusy || !state.action || state.phase === 'confirming' || state.phase === 'done')
    return null
  if (!verbOf(card)) return fail(card, i18n.global.t(CONFIRM_ERROR_FALLBACK_KEY))
  if (!canConfirm(card, guestInput)) return null
  // Flushing comes before the request is built, so that an address still being typed can reach it.
  // The tick lets dependent updates settle before the second check. A forward that still has no
  // recipient then stops there.
  guestInput?.flush()
  await nextTick()
  if (!canConfirm(card, null)) return null
  // Both questions are returned before the phase changes, so the card stays as it was. The
  // matching approval must be set in the state before the next call, or the same question comes
  // back.
  if (asksMeetingRemoval(card)) return 'meeting-removal'
  // With nothing to send there is nothing to decline, so the question is dropped.
  if (asksDecline(card) && createRequest(card)) return 'decline'
  // An approval holds for one attempt. If this one fails, the next asks again.
  Object.assign(state, { isMeetingRemovalApproved: false, isOutOfOfficeApproved: false })

  Object.assign(state, { phase: 'confirming', errorText: '' })
  confirmTelemetry.started(card)
  // The reminder goes first, and its failure stops the event's request. Clearing `isTouched` after
  // the save matters when the request then fails: a retry does not save the same reminder again.
  if (isReminderChanged(card)) {
    if (!(await sendReminderOnly(card))) return fail(card, i18n.global.t('agent.qorcal.reminder.saveFailed'))
    confirmTelemetry.reminderSet(card)
    state.reminder.isTouched = false
  }
  const request = createRequest(card)
  // Null means that the event itself is unchanged, for instance when only the reminder was edited.
  // The card still finishes as done, with the event's own id and no link.
  if (!request) return finish(card, { eventId: state.action.eventId ?? '', htmlLink: '' }, null)
  return send(card, request)
}

const send = async (card: Card, request: QorcalConfirmPayload): Promise<CardSuccess | null> => {
  const { calendar } = card
  // Started before the request is queued, so the reported duration includes the wait for earlier
  // changes and any retry.
  const forward = confirmTelemetry.forwardStarted(card)
  const answer = await requestInOrder(card, request)
  if (answer.success) {
    const { data } = answer
    forward.succeeded(data.forwardEffect)
    calendar.mergeMutationEvent(data.event)
    if (data.event && isCreate(card)) calendar.showCalendarOf(data.event)
    showInViews(card, request)
    return finish(card, data, request)
  }
  const { error } = answer
  forward.failed(error.code ?? 'unknown')
  log.warn(`[QorcalCard] qorcal confirm failed code:${error.code ?? 'unknown'} reason:${error.message}`)
  // The calendar may know more than the card: a newer version, or even this change if only the answer was lost.
  void calendar.fetchEvents({ quiet: true })
  return fail(card, selectConfirmFailureMessage(error, i18n.global.t))
}

const findRow = (
  { calendar }: Card,
  { eventId: id = null, platform: source, account, calendarId }: QorcalConfirmPayload,
): CalendarEvent | undefined =>
  findLoadedEvent(calendar.events, { id, source, accountEmail: account ?? undefined, calendarId })

/** Shows the change at once, since the provider's lists can take a while. */
const showInViews = (card: Card, request: QorcalConfirmPayload): void => {
  const { calendar } = card
  const { action, response, scope = 'single' } = request
  const row = findRow(card, request)
  if (!row) return
  // Only the deletion of a single event takes its row out here. A request without a scope counts
  // as 'single'; for a wider scope this function leaves the rows alone.
  if (action === 'delete' && scope === 'single') calendar.removeEvent(row.source, row.id)
  if (action === 'respond' && response) calendar.patchEventResponseStatus(row.id, response, row)
}

/** Waits for earlier changes of the event, such as a move that the server has not answered yet. */
const requestInOrder = (
  card: Card,
  request: QorcalConfirmPayload,
): Promise<IpcResult<CalendarConfirmResult>> => {
  const confirm = (asked: QorcalConfirmPayload) =>
    retryWithNewestVersion(card, asked, newest => callMain(main => main.nativeAgent?.calendarConfirm(newest)))
  const row = findRow(card, request)
  if (!row) return confirm(request)
  // Id and version are read when the turn comes, not when the request was built, because an
  // earlier change in the queue may have replaced them.
  const send = (now: CalendarEvent) => confirm({ ...request, eventId: now.id, etag: now.etag })
  // The row goes into the queue with the card's version instead of the listed one, so that a
  // change made elsewhere since the card was loaded can still be noticed.
  return card.calendar.changeInOrder({ ...row, etag: request.etag ?? undefined }, request, send)
}

/**
 * Returns null so that callers can set the error and leave in one statement.
 */
const fail = ({ state }: Card, errorText: string): null => {
  Object.assign(state, { phase: 'error', errorText })
  return null
}

/** `request` is null when the calendar had nothing to change. */
const finish = (card: Card, outcome: Outcome, request: QorcalConfirmPayload | null): CardSuccess | null => {
  const { state } = card
  const [verb, scope] = [verbOf(card), scopeOf(card)]
  if (!state.action || !verb) return null
  confirmTelemetry.succeeded(card, request)
  // An empty id in the outcome also falls back: '' with an action id of 'a1' gives 'a1'.
  const eventId = outcome.eventId || state.action.eventId || ''
  Object.assign(state, { phase: 'done', confirmedEventId: eventId, confirmedLink: outcome.htmlLink })
  const forwardToast = forwardToastOf(card, outcome.forwardEffect)
  return {
    eventId,
    htmlLink: outcome.htmlLink,
    action: verb,
    agentDraftConfirmed: state.review !== null,
    ...(verb === 'respond' && state.response && { response: state.response }),
    ...(scope && { scope }),
    ...(forwardToast && { forwardToast }),
  }
}

const forwardToastOf = (card: Card, effect: Outcome['forwardEffect']): ForwardToast | null => {
  const { action } = card.state
  // Checked before the action's name, because a forward by copy is carried out as the creation of
  // a new event.
  if (action?.forwardRoute === 'copy' && isCreate(card))
    return { key: 'agent.qorcal.forwardToast.copied', params: {} }
  if (action?.action !== 'forward') return null
  const count = recipientsOf(card).length
  if (effect === 'already_invited') return { key: 'agent.qorcal.forwardToast.alreadyInvited', params: {} }
  // Every other effect, including none at all, reads as 'sent'. Two recipients and no effect give
  // the 'sent' text with count 2.
  const key = effect === 'attendees_added' ? 'added' : 'sent'
  return { key: `agent.qorcal.forwardToast.${key}`, params: { count } }
}
