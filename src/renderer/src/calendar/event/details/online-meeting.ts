// Adds the provider's video meeting to an event, or removes it.

import { type ComputedRef, computed } from 'vue'
import { useI18n } from 'vue-i18n'
import { isOAuthCalendarSource } from '#shared/calendar/constants.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent, RecurringScope } from '#shared/types/calendar-event.ts'
import { selectConfirmFailureMessage } from '../../editor/confirm-errors.ts'
import { useCalendar } from '../../store/use-calendar.ts'
import { onlineMeetingKey, useEventMemories } from '../event-memories.ts'
import { useEventNotices } from '../event-notices.ts'
import { resolveEditScopes, resolveEventPermissions } from '../event-permissions.ts'
import { detailsTelemetry } from './details-telemetry.ts'

/**
 * hasMeeting and canChange follow the event shown at the moment, whereas apply keeps to the event
 * it was called for.
 */
type OnlineMeeting = Readonly<{
  hasMeeting: ComputedRef<boolean>
  canChange: ComputedRef<boolean>
  isRunning: ComputedRef<boolean>
  /** The parts of a series that can be changed. Empty for a single event. */
  scopes: ComputedRef<readonly RecurringScope[]>
  apply(adds: boolean, scope?: RecurringScope): Promise<void>
}>

export const useOnlineMeeting = (event: () => CalendarEvent): OnlineMeeting => {
  const { t } = useI18n()
  const calendar = useCalendar()
  const memories = useEventMemories()
  const notices = useEventNotices()

  // The etag is part of the key, so what is remembered for one version of an event no longer
  // applies once the event arrives with another etag.
  const keyOf = (target: CalendarEvent): string => onlineMeetingKey(calendarEventKey(target), target.etag)
  const running = memories.onlineMeetingChanges

  // The server's lists may lag behind the change.
  const applied = computed(() => memories.onlineMeetings.get(keyOf(event())))
  // A remembered false must win too, hence `??`: after a removal, a stale list may still say true,
  // yet the result is false.
  const hasMeeting = computed(() => applied.value ?? event().meetingInfo?.isOnlineMeeting === true)
  const canChange = computed(() => {
    const { source, eventType, meetingInfo } = event()
    if (!isOAuthCalendarSource(source) || eventType === 'out_of_office') return false
    // A link in the event's text is not a meeting that the provider could remove.
    const isProviderMeeting = applied.value !== undefined || meetingInfo?.meetingInfoSource === 'structured'
    // Adding needs only edit rights, but removing also needs a meeting that the provider holds, or
    // one changed here for this same version.
    return resolveEventPermissions(event()).canEdit && (!hasMeeting.value || isProviderMeeting)
  })
  const scopes = computed(() => {
    const { recurring, source, capabilities } = event()
    return recurring ? resolveEditScopes(source, capabilities?.supportedEditScopes) : []
  })

  const apply = async (adds: boolean, scope: RecurringScope = 'single'): Promise<void> => {
    const target = event()
    const key = keyOf(target)
    const isScopeAllowed = !target.recurring || scopes.value.includes(scope)
    // The scope check runs before anything is sent: a series on Outlook refuses "following"
    // because resolveEditScopes leaves it out. A second call for the same version also stops here
    // while the first is waiting.
    if (!canChange.value || !isScopeAllowed || running.get(key)) return
    const editScope = target.recurring ? scope : undefined
    // Guests are only notified for Google events that have some. In other cases the field below
    // becomes undefined rather than false.
    const hasGuestsToTell = target.source === 'google' && (target.attendees ?? []).length > 0
    // Both this check and the failure notice are obtained before the wait, while the user who
    // asked is still the current one.
    const isSameUser = notices.fence()
    const tellFailure = notices.prepareFailure()
    running.set(key, true)
    detailsTelemetry.onlineMeetingToggled(adds, editScope)
    const answer = await calendar.writeEvent(target, {
      etag: target.etag,
      addOnlineMeeting: adds,
      editScope,
      notifyAttendees: hasGuestsToTell || undefined,
    })
    running.delete(key)
    // After a change of user, nothing of the answer may reach the calendar, the memories or the
    // toasts.
    if (!isSameUser()) return
    if (!answer.success) {
      const text = selectConfirmFailureMessage(answer.error, t)
      tellFailure('agent.qorcal.confirmFailed', text)
      return
    }
    calendar.mergeMutationEvent(answer.data.event)
    // The key was made before the write and holds the old etag, so the note covers lists that
    // still return the old version.
    memories.onlineMeetings.set(key, adds)
    const logKey = 'calendar.popover.actionSuccessToast'
    notices.showToast({ tone: 'success', text: t(logKey), logKey })
    void calendar.refresh()
  }

  return {
    hasMeeting,
    canChange,
    isRunning: computed(() => running.get(keyOf(event())) ?? false),
    scopes,
    apply,
  }
}
