// Puts the assistant's proposals into the form of an event that is being edited. Changes of the user and guests that
// would be removed are kept until the user accepts the proposal.

import { watch } from 'vue'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { CalendarDraft } from '#renderer/core/ports/calendar-agent-port.ts'
import { parseQorcalFile, type QorcalAction } from '#shared/agent/calendar-action-file.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import { type Proposal, readProposals, readUserValue } from './agent-proposals.ts'
import type { CardState } from './card-state.ts'
import { trackCard } from './card-telemetry.ts'
import { isEditForm } from './confirm-request.ts'
import { normalizeAttendeeEmail, splitGuests } from './guests.ts'
import type { ReviewChange, ReviewField } from './review-change.ts'
import { isChangedByUser, isSameValue, readValue, showsProposedValue, writeValue } from './review-fields.ts'
import { type Card, calendarPlatformOf, platformOf } from './rules/card-mode.ts'
import { showsMeetingSwitch } from './rules/confirm-rules.ts'
import { readSeriesMeeting } from './rules/event-details.ts'
import { asksScope, offeredScopes } from './rules/scopes.ts'

type Options = Readonly<{
  calendarEvent: () => CalendarEvent | null | undefined
  /** Turns unfinished text in the guest field into guests. */
  commitTypedGuests: () => void
}>

export const useAgentReview = (card: Card, { calendarEvent, commitTypedGuests }: Options) => {
  const { state } = card

  const wait = (draft: CalendarDraft): true => {
    state.pendingDraft = draft
    return true
  }
  /** Shows why the proposal cannot be used. The form stays as it is. */
  const refuse = (key: string): true => {
    Object.assign(state, { pendingDraft: null, reviewErrorText: i18n.global.t(key) })
    return true
  }

  /** Shows a proposal in the form. Returns false when the card cannot take one now. */
  const preview = (draft: CalendarDraft, { readsSeries = true } = {}): boolean => {
    if (!isEditForm(state) || ['confirming', 'done'].includes(state.phase) || state.isAttachmentBusy)
      return false
    const file = parseQorcalFile(draft.content)
    const needsSeries = file !== null && concernsSeriesMeeting(card, file)
    if (state.isDescriptionLoading || (needsSeries && state.isSeriesMeetingLoading)) return wait(draft)
    if (!file || !concernsEvent(card, file, calendarEvent()))
      return refuse('agent.qorcal.aiReview.wrongEvent')
    if (file.confirmedAt) return refuse('agent.qorcal.aiReview.alreadySaved')
    if (needsSeries && state.seriesMeeting === null) {
      if (!readsSeries) return refuse('calendar.others.loadFailed')
      void readSeriesMeeting(card, { refreshProvider: true })
      return wait(draft)
    }
    if (!isSupported(card, file)) return refuse('agent.qorcal.confirmError.providerUnsupported')
    commitTypedGuests()
    const proposals = readProposals(card, file, draft.content)
    if (!proposals) return refuse('agent.qorcal.timeInvalid')
    dismissReview(state)
    fillIn(card, draft, proposals)
    return true
  }

  const isSettled = (): boolean =>
    !state.isDescriptionLoading && !state.isAttachmentBusy && !state.isSeriesMeetingLoading
  watch(
    () => isSettled() && state.pendingDraft,
    draft => draft && preview(draft, { readsSeries: false }),
  )

  return { preview }
}

/** Whether the proposal changes the online meeting of a whole series, while the card shows a single occurrence. */
const concernsSeriesMeeting = (card: Card, { onlineMeeting, scope }: QorcalAction): boolean => {
  const { state } = card
  const { recurring, recurringEventId } = state.action ?? {}
  return (
    onlineMeeting !== null &&
    (scope ?? readUserValue(state, 'scope')) === 'all' &&
    recurring === true &&
    Boolean(recurringEventId) &&
    showsMeetingSwitch(card)
  )
}

/** Whether the proposal belongs to the open event. The same id can stand for another event in another account. */
const concernsEvent = (card: Card, file: QorcalAction, event: CalendarEvent | null | undefined): boolean => {
  const { action } = card.state
  const isOneOf = (stated: string | null, known: readonly (string | null | undefined)[]): boolean =>
    !stated || known.some(value => value?.toLowerCase() === stated.toLowerCase())
  return (
    file.action === 'modify' &&
    file.eventId === action?.eventId &&
    isOneOf(calendarPlatformOf(file.provider), [platformOf(card)]) &&
    // An event that was read singly can name its calendar differently than the list does.
    isOneOf(file.calendarId, [action?.calendarId, event?.calendarId]) &&
    isOneOf(file.account, [action?.account, action?.accountEmail, event?.accountId, event?.accountEmail])
  )
}

const isSupported = (card: Card, { scope, onlineMeeting }: QorcalAction): boolean => {
  // For a single event the scope means nothing, and its calendar may offer none.
  const isScopeOffered =
    scope === undefined || !asksScope(card) || (scope !== null && offeredScopes(card).includes(scope))
  const isMeetingSwitched =
    onlineMeeting !== null && onlineMeeting !== readUserValue(card.state, 'onlineMeeting')
  return isScopeOffered && (!isMeetingSwitched || showsMeetingSwitch(card))
}

const fillIn = (card: Card, draft: CalendarDraft, proposals: readonly Proposal[]): void => {
  const { state } = card
  const wasMeetingSwitched = isChangedByUser(state, 'onlineMeeting')
  state.review = { draft, changes: [] }
  // The scope goes first, because it decides which of the user's values the others are compared with.
  const inOrder = [...proposals].sort(
    (one, other) => Number(other.field === 'scope') - Number(one.field === 'scope'),
  )
  for (const { field, value: after } of inOrder) {
    const before = readValue(state, field)
    if (isSameValue(before, after)) continue
    const isUserChange = (field === 'onlineMeeting' && wasMeetingSwitched) || isChangedByUser(state, field)
    const change = { field, before, after, selected: false, preserveMeeting: wasMeetingSwitched }
    state.review = { draft, changes: [...state.review.changes, change] }
    if (!isUserChange && !dropsGuest(change)) applyProposal(state, field)
  }
  const { changes } = state.review
  const applied = changes.filter(({ selected }) => selected).length
  trackCard('calendar_ai_draft_previewed', {
    provider: platformOf(card),
    applied,
    kept: changes.length - applied,
    fields: changes.map(({ field }) => field).join(','),
  })
}

const dropsGuest = ({ field, before, after }: ReviewChange): boolean => {
  if (field !== 'attendees') return false
  const addressesOf = (value: ReviewChange['after']) =>
    new Set(
      splitGuests((value as ReviewChange<'attendees'>['after']).attendees).map(
        guest => normalizeAttendeeEmail(guest) || guest,
      ),
    )
  return !addressesOf(before).isSubsetOf(addressesOf(after))
}

/** Applies a proposal to the form, even one that was held back. */
export const applyProposal = (state: CardState, field: ReviewField): void => {
  const { review } = state
  if (!review) return
  const changes = review.changes.map(change =>
    change.field === field ? { ...change, before: readValue(state, field), selected: true } : change,
  )
  const change = changes.find(candidate => candidate.field === field)
  if (change) writeValue(state, change, change.after)
  state.review = { ...review, changes }
}

/** Removes the proposals from the form. Fields that the user has changed since stay as they are. */
const dismissReview = (state: CardState): void => {
  for (const change of (state.review?.changes ?? []).toReversed())
    if (showsProposedValue(state, change)) writeValue(state, change, change.before)
  Object.assign(state, { review: null, reviewErrorText: '', pendingDraft: null })
}

export const undoReview = (card: Card): void => {
  const changes = card.state.review?.changes.filter(({ selected }) => selected) ?? []
  trackCard('calendar_ai_draft_undone', { provider: platformOf(card), applied: changes.length })
  dismissReview(card.state)
}
