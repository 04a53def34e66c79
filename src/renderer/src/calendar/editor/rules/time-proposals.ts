// Other times that guests have proposed. Accepting one moves the event at once, whatever else the card contains.

import { callMain } from '#renderer/core/bridge.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import type { AttendeeProposal } from '#shared/agent/calendar-action-file.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import { trackCard } from '../card-telemetry.ts'
import { calendarEventToQorcal } from '../seeds.ts'
import { actionOf, type Card, isModify, platformOf } from './card-mode.ts'
import { retryWithNewestVersion } from './newest-version.ts'

/**
 * The key holds the times as well as the guest, so a second proposal from the same guest with
 * other times still shows after the first was accepted.
 */
const keyOf = (card: Card, { email, proposedStart, proposedEnd }: AttendeeProposal): string =>
  [actionOf(card)?.eventId, email, proposedStart, proposedEnd].join('::')

export const openProposals = (card: Card): readonly AttendeeProposal[] =>
  isModify(card)
    ? (actionOf(card)?.attendeeProposals ?? []).filter(
        proposal => !card.state.acceptedProposals.has(keyOf(card, proposal)),
      )
    : []

export const acceptProposal = async (card: Card, proposal: AttendeeProposal): Promise<void> => {
  const { state, calendar } = card
  const action = actionOf(card)
  const [platform, zone] = [platformOf(card), calendar.referenceTz]
  const times = [proposal.proposedStart, proposal.proposedEnd].map(time => calendarTimeMs(time, zone))
  const [startMs, endMs] = times
  // Returns without a message when nothing can be sent or another acceptance is still running. A
  // time that cannot be read comes back from `calendarTimeMs` as null and stops here too, before
  // `new Date` could turn it into 1970.
  if (!action?.eventId || state.acceptingProposal || platform === 'ics' || !startMs || !endMs) return
  const { eventId, calendarId, accountEmail, timeZone } = action
  Object.assign(state, { acceptingProposal: proposal, errorText: '' })
  // Null becomes undefined here so that `omitUndefined` drops the field. Both times are sent as
  // UTC instants, so `timezone` is not the zone they were read in.
  const change = omitUndefined({
    eventId,
    platform,
    etag: state.etag ?? undefined,
    calendarId: calendarId ?? undefined,
    accountEmail: state.account?.email ?? accountEmail,
    startTime: new Date(startMs).toISOString(),
    endTime: new Date(endMs).toISOString(),
    timezone: 'UTC',
  })
  const answer = await retryWithNewestVersion(card, change, newest =>
    callMain(main => main.calendar?.updateEvent(newest)),
  )
  // Cleared for success and failure alike, since the check above turns away further acceptances
  // while it is set. A failed proposal gets no key and so stays in the list.
  state.acceptingProposal = null
  const use = { surface: 'edit_form', provider: platform }
  if (!answer.success) {
    state.errorText = i18n.global.t('calendar.popover.proposalAcceptFailedToast')
    trackCard('calendar_proposal_accept_failed', use)
    return
  }
  const { event } = answer.data
  // With the old `etag`, the next save would conflict with this change.
  state.etag = event?.etag ?? state.etag
  // The answer can lack the event. The action then keeps its old times, but the proposal still
  // counts as accepted.
  if (event) {
    calendar.mergeMutationEvent(event)
    // The form keeps its values, but the next save must treat the new time as the event's own.
    const { startTime, endTime, allDay } = calendarEventToQorcal(event, 'modify', timeZone ?? undefined)
    state.action = state.action && { ...state.action, startTime, endTime, allDay }
  }
  // This matches the key that `openProposals` builds, because the action replaced above kept its
  // `eventId`.
  state.acceptedProposals = new Set(state.acceptedProposals).add(keyOf(card, proposal))
  trackCard('calendar_proposal_accept_succeeded', use)
}
