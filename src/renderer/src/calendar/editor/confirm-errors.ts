import { CONFIRM_ERROR_FALLBACK_KEY } from '#renderer/core/ports/calendar-agent-port.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'

/** Message keys by the code with which a change of an event was refused. */
export const CONFIRM_ERROR_KEYS: ReadonlyMap<string, string> = new Map([
  ['not_organizer', 'agent.qorcal.confirmError.notOrganizer'],
  ['scope_unsupported', 'agent.qorcal.confirmError.scopeUnsupported'],
  ['read_only_calendar', 'agent.qorcal.confirmError.readOnlyCalendar'],
  ['cancelled', 'agent.qorcal.confirmError.cancelled'],
  ['unknown_identity', 'agent.qorcal.confirmError.unknownIdentity'],
  ['provider_unsupported', 'agent.qorcal.confirmError.providerUnsupported'],
  ['missing_scope', 'agent.qorcal.confirmError.missingScope'],
  ['conflict', 'agent.qorcal.confirmError.conflict'],
  ['calendar_conflict', 'agent.qorcal.confirmError.conflict'],
  ['attendee_state_unavailable', 'agent.qorcal.confirmError.calendarUnavailable'],
  ['attendee_changes_required', 'agent.qorcal.confirmError.attendeeChangesRequired'],
  ['attendee_changes_unsupported', 'agent.qorcal.confirmError.attendeeChangesUnsupported'],
  ['calendar_time_intent_required', 'agent.qorcal.confirmError.calendarTimeIntentRequired'],
  ['auth_failed', 'agent.qorcal.confirmError.calendarAuthFailed'],
  ['forbidden', 'agent.qorcal.confirmError.readOnlyCalendar'],
  ['read_only', 'agent.qorcal.confirmError.readOnlyCalendar'],
  ['not_found', 'agent.qorcal.confirmError.eventUnavailable'],
  ['invalid_event', 'agent.qorcal.confirmError.invalidEvent'],
  ['limit_exceeded', 'agent.qorcal.confirmError.limitExceeded'],
  ['timeout', 'agent.qorcal.confirmError.calendarUnavailable'],
  ['unreachable', 'agent.qorcal.confirmError.calendarUnavailable'],
  ['credential_store_unavailable', 'agent.qorcal.confirmError.calendarUnavailable'],
  ['internal', 'agent.qorcal.confirmError.calendarUnavailable'],
  ['online_meeting_not_attached', 'agent.qorcal.confirmError.onlineMeetingNotAttached'],
  ['forward_not_allowed', 'agent.qorcal.confirmError.forwardNotAllowed'],
  ['event_not_found', 'agent.qorcal.confirmError.eventUnavailable'],
  ['guest_permission_unsupported', 'agent.qorcal.confirmError.guestPermissionUnsupported'],
  ['guest_permission_conflict', 'agent.qorcal.confirmError.guestPermissionConflict'],
])

/** The message for the user when the calendar has refused a change. */
export const selectConfirmFailureMessage = (
  error: Pick<IpcError, 'code'> | null | undefined,
  t: (key: string) => string,
): string => t(CONFIRM_ERROR_KEYS.get(error?.code ?? '') ?? CONFIRM_ERROR_FALLBACK_KEY)

/** Whether the event has changed since it was read, even if only a guest has answered. */
export const isConflict = (answer: IpcResult<unknown>): boolean =>
  !answer.success && /(^|_)conflict$/.test(answer.error.code ?? '')
