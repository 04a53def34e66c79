// Other times proposed for a meeting: by the user to its organiser, or by guests of the user's own meeting.

import { computed, ref, shallowRef, watch } from 'vue'
import { useI18n } from 'vue-i18n'
import { whenServersAnswerAgain } from '#renderer/composables/network-status.ts'
import { callMain } from '#renderer/core/bridge.ts'
import { useDateFormat } from '#renderer/core/i18n/date-locale.ts'
import { useTracking } from '#renderer/core/telemetry/use-tracking.ts'
import { isCalendarWriteSource, isOAuthCalendarSource } from '#shared/calendar/constants.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { isSameMailbox } from '#shared/mail/addresses.ts'
import { personLabel } from '#shared/mail/recipients.ts'
import type { CalendarEvent, CalendarProposal } from '#shared/types/calendar-event.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import { useEventNotices } from '../event-notices.ts'
import { resolveEventPermissions } from '../event-permissions.ts'
import { formatProposalTime } from '../proposal-when.ts'

type Time = string | null | undefined

export type AttendeeProposal = Readonly<{
  key: string
  email: string
  name: string
  proposedStart: string
  proposedEnd: string
}>

export const useTimeProposals = (event: () => CalendarEvent) => {
  const { t, locale } = useI18n()
  const { dateLocale } = useDateFormat(locale)
  const { track } = useTracking()
  const calendar = useCalendar()
  const notices = useEventNotices()

  // Gives null for a missing time as well as for an unreadable one.
  const readMs = (time: Time): number | null => (time ? calendarTimeMs(time, calendar.referenceTz) : null)

  const formatProposalWhen = (start: Time, end: Time): string =>
    formatProposalTime(start, end, calendar.referenceTz, dateLocale.value)

  const ownProposals = shallowRef<readonly CalendarProposal[]>([])
  // Number of the newest request. Say request 1 is for one event and request 2 for the next: if
  // answer 1 comes last, 1 no longer equals 2 and it is dropped.
  let latestRequest = 0
  /** Loads the user's proposals. If that fails, the rest of the details still shows. */
  const loadProposals = async ({ id: eventId, source: platform }: CalendarEvent): Promise<void> => {
    // Counted before the source is checked, so that moving to an event whose source is not asked
    // for proposals also invalidates the request still running for the previous event.
    const request = ++latestRequest
    if (!isOAuthCalendarSource(platform)) return
    const answer = await callMain(main => main.calendar?.listProposals({ eventId, platform }))
    // A failed reload leaves the list as it is, so proposals already shown remain.
    if (request !== latestRequest || !answer.success) return
    // A proposal without a status counts as pending.
    ownProposals.value = answer.data.filter(({ status = 'pending' }) => status === 'pending')
  }
  watch(
    () => calendarEventKey(event()),
    () => {
      // Emptied at once, or the previous event's proposals would show under the new one until the
      // answer arrives.
      ownProposals.value = []
      void loadProposals(event())
    },
    { immediate: true },
  )
  // A proposal whose sending seemed to fail may have arrived.
  whenServersAnswerAgain(() => void loadProposals(event()))
  /** Adds a proposal that was just sent. A list requested earlier would not have it yet, so its answer is ignored. */
  const addOwnProposal = (proposal: CalendarProposal): void => {
    latestRequest++
    ownProposals.value = [proposal, ...ownProposals.value]
  }

  const proposalReplacesDifferentTime = (proposal: CalendarProposal): boolean => {
    // If either original time is missing or unreadable, there is nothing to compare and the result
    // is false. Otherwise one differing time is enough: 10:00 to 11:00 replaced by 10:00 to 12:00
    // gives true.
    const originals = [readMs(proposal.originalStart), readMs(proposal.originalEnd)]
    const proposed = [readMs(proposal.proposedStart), readMs(proposal.proposedEnd)]
    return !originals.includes(null) && originals.some((timeMs, index) => timeMs !== proposed[index])
  }

  /** The key of the proposal that is being accepted. */
  const accepting = ref<string>()
  // Proposals accepted here. They are hidden through this set even if the guest list still
  // contains them.
  const appliedKeys = ref<ReadonlySet<string>>(new Set())
  const attendeeProposals = computed((): readonly AttendeeProposal[] => {
    const { attendees = [], accountEmail, startTime, endTime } = event()
    return attendees.flatMap(({ email, name, proposedStart, proposedEnd }) => {
      // Skips guests without a complete proposal, and the account's own entry.
      if (!proposedStart || !proposedEnd || isSameMailbox(email, accountEmail)) return []
      // The times are part of the key, so a guest who later proposes a different time gets a new
      // entry, even if an earlier proposal was accepted.
      const key = JSON.stringify([calendarEventKey(event()), email, proposedStart, proposedEnd])
      // The server still lists a proposal after the meeting has moved to that time.
      const isMet = readMs(proposedStart) === readMs(startTime) && readMs(proposedEnd) === readMs(endTime)
      // The proposal being accepted stays listed even if the event already has the new time, so
      // its entry does not vanish before the outcome is known.
      return appliedKeys.value.has(key) || (isMet && accepting.value !== key)
        ? []
        : [{ key, email, name: personLabel(name, email), proposedStart, proposedEnd }]
    })
  })
  const canAccept = computed(() => resolveEventPermissions(event()).canEdit)

  /** Moves an event that no view shows at present. */
  const moveEventOffGrid = async (moved: CalendarEvent, startTime: string, endTime: string) => {
    if (!isCalendarWriteSource(moved.source) || !resolveEventPermissions(moved).canEdit) return 'denied'
    const isSameUser = notices.fence()
    // The caller passes ISO texts in UTC, and the zone given here has to match them.
    const change = { startTime, endTime, timezone: 'UTC', etag: moved.etag }
    const answer = await calendar.writeEvent(moved, change)
    // The outcome is returned even when the user has changed. Only the merge is left out, which
    // would put one user's event into another's calendar.
    if (answer.success && isSameUser()) calendar.mergeMutationEvent(answer.data.event)
    return answer.success ? 'ok' : 'failed'
  }

  const acceptProposal = async ({ key, proposedStart, proposedEnd }: AttendeeProposal): Promise<void> => {
    const moved = event()
    const [startMs, endMs] = [readMs(proposedStart), readMs(proposedEnd)]
    // One acceptance runs at a time, whichever proposal it is for. Unreadable times stop it before
    // anything is marked or tracked.
    if (accepting.value || startMs === null || endMs === null) return
    accepting.value = key
    const isSameUser = notices.fence()
    const [startTime, endTime] = [new Date(startMs).toISOString(), new Date(endMs).toISOString()]
    const move = { event: moved, startTime, endTime }
    const tellFailure = notices.prepareFailure()
    const startedAt = performance.now()
    const use = { surface: 'event_details', provider: moved.source }
    track('calendar_proposal_accept_started', use)

    // Id and source must both match. The result decides whether the calendar's own rescheduling
    // can be used or the event is written directly.
    const isLoaded = calendar.events.some(({ id, source }) => id === moved.id && source === moved.source)
    const outcome = isLoaded
      ? await calendar.rescheduleEvent(move)
      : await moveEventOffGrid(moved, startTime, endTime)
    // Released before the user check. After an early return it would otherwise stay set and block
    // further acceptances.
    accepting.value = undefined
    if (!isSameUser()) return

    // With "noop" there was nothing to move, which counts as success here: the proposal is hidden
    // and the toast shown.
    if (outcome === 'ok' || outcome === 'noop') {
      appliedKeys.value = new Set(appliedKeys.value).add(key)
      const duration_ms = Math.round(performance.now() - startedAt)
      track('calendar_proposal_accept_succeeded', { ...use, duration_ms })
      notices.showToast({ tone: 'success', text: t('calendar.popover.proposalAcceptedToast') })
    } else {
      // The outcome, such as "denied" or "failed", is tracked as the reason, while the user gets
      // the same message for each.
      track('calendar_proposal_accept_failed', { ...use, reason: outcome })
      tellFailure('calendar.popover.proposalAcceptFailedToast')
    }
  }

  return {
    ownProposals,
    addOwnProposal,
    attendeeProposals,
    canAccept,
    accepting,
    acceptProposal,
    formatProposalWhen,
    proposalReplacesDifferentTime,
  }
}
