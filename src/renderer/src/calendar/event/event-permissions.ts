// What the user may do with an event. The server's statements win; where it says nothing, the user's role decides.

import { RECURRING_SCOPES } from '#shared/calendar/constants.ts'
import { isSameMailbox } from '#shared/mail/addresses.ts'
import type {
  CalendarEvent,
  CalendarSource,
  EventCapabilities,
  EventReadOnlyReason,
  EventRole,
  RecurringScope,
} from '#shared/types/calendar-event.ts'

export type DeletePlan = Readonly<{
  /**
   * Whether deleting cancels the meeting for everybody, removes an invitation from the user's own calendar, or simply
   * deletes the event.
   */
  mode: 'cancel-for-all' | 'remove-from-mine' | 'personal'
  /** Whether the user can choose to tell the guests. */
  canNotifyAttendees: boolean
}>

export type EventPermissions = Readonly<{
  canEdit: boolean
  canDelete: boolean
  deletePlan: DeletePlan
  canRecolor: boolean
  canRsvp: boolean
  canProposeNewTime: boolean
  canCancelForAll: boolean
  /** Why nothing can be done with the event. Null if something can, or if the reason is not known. */
  readOnlyReason: EventReadOnlyReason | null
  role: EventRole
  fromServerCapabilities: boolean
}>

const PLAIN_DELETE: DeletePlan = { mode: 'personal', canNotifyAttendees: false }

const DENIED: EventPermissions = {
  canEdit: false,
  canDelete: false,
  deletePlan: PLAIN_DELETE,
  canRecolor: false,
  canRsvp: false,
  canProposeNewTime: false,
  canCancelForAll: false,
  readOnlyReason: null,
  role: 'unknown',
  fromServerCapabilities: false,
}

export const resolveEventPermissions = (event: CalendarEvent | null | undefined): EventPermissions => {
  if (!event) return DENIED
  const { source, status, readOnly, capabilities } = event
  const denied = { ...DENIED, role: resolveEventRole(event) }
  if (status === 'cancelled') return { ...denied, readOnlyReason: 'cancelled' }
  if (readOnly) return { ...denied, readOnlyReason: capabilities?.readOnlyReason ?? null }
  if (source === 'ics') return { ...denied, readOnlyReason: 'read_only_calendar' }
  return source === 'caldav' ? permissionsOfCaldav(event) : permissionsOfProvider(event)
}

/** On a CalDAV server the user may do what the server grants, and nothing else. */
const permissionsOfCaldav = (event: CalendarEvent): EventPermissions => {
  const { capabilities = {} } = event
  const [canEdit, canRsvp] = [capabilities.canEdit === true, capabilities.canRsvp === true]
  const canDelete = deleteFlagsOf(capabilities).includes(true)
  return {
    ...DENIED,
    canEdit,
    canDelete,
    deletePlan: resolveDeleteMode(event),
    canRsvp,
    canCancelForAll: capabilities.canCancelForAll === true,
    readOnlyReason:
      canEdit || canDelete || canRsvp ? null : (capabilities.readOnlyReason ?? 'read_only_calendar'),
    role: resolveEventRole(event),
    fromServerCapabilities: event.capabilities !== undefined,
  }
}

const permissionsOfProvider = (event: CalendarEvent): EventPermissions => {
  const { capabilities = {} } = event
  const role = resolveEventRole(event)
  // Only guests can answer: providers refuse an organiser's answer to their own meeting.
  const isGuest = role === 'invitee'
  const { canEdit = !isGuest, canRsvp = isGuest, canProposeNewTime = isGuest } = capabilities
  const deleteFlags = deleteFlagsOf(capabilities)
  return {
    canEdit,
    // Guests may remove an event that somebody else owns from their own calendar.
    canDelete: deleteFlags.length > 0 ? deleteFlags.includes(true) : !isGuest && canEdit,
    deletePlan: resolveDeleteMode(event),
    canRecolor: capabilities.canRecolor ?? canEdit,
    canRsvp,
    canProposeNewTime,
    canCancelForAll: capabilities.canCancelForAll === true,
    readOnlyReason: null,
    role,
    fromServerCapabilities: PERMISSION_FLAGS.some(flag => capabilities[flag] !== undefined),
  }
}

const DELETE_FLAGS = ['canDeletePersonal', 'canCancelForAll', 'canRemoveFromMyCalendar'] as const
const PERMISSION_FLAGS = [
  ...DELETE_FLAGS,
  'canEdit',
  'canRsvp',
  'canProposeNewTime',
  'canRecolor',
] as const satisfies readonly (keyof EventCapabilities)[]

const deleteFlagsOf = (capabilities: EventCapabilities): readonly boolean[] =>
  DELETE_FLAGS.flatMap(flag => capabilities[flag] ?? [])

export const resolveEventRole = (event: CalendarEvent): EventRole => {
  const { organizerEmail, accountEmail, attendees = [] } = event
  const stated = event.capabilities?.role ?? event.role
  if (stated) return stated
  if (event.isOrganizer) return attendees.length > 0 ? 'organizer' : 'personal'
  if (organizerEmail?.trim() && accountEmail?.trim())
    return isSameMailbox(organizerEmail, accountEmail) ? 'organizer' : 'invitee'
  return organizerEmail?.trim() || attendees.length > 0 ? 'unknown' : 'personal'
}

export const resolveDeleteMode = ({
  source,
  capabilities,
}: Pick<CalendarEvent, 'source' | 'capabilities'>): DeletePlan => {
  if (capabilities?.canCancelForAll)
    return { mode: 'cancel-for-all', canNotifyAttendees: source === 'google' }
  return capabilities?.canRemoveFromMyCalendar
    ? { mode: 'remove-from-mine', canNotifyAttendees: false }
    : PLAIN_DELETE
}

/** The parts of a series that a change of this event can apply to. */
export const resolveEditScopes = (
  source: CalendarSource,
  stated: readonly RecurringScope[] = [],
): readonly RecurringScope[] => {
  if (source === 'ics' || (source === 'caldav' && stated.length === 0)) return []
  const offered =
    stated.length > 0 ? RECURRING_SCOPES.filter(scope => stated.includes(scope)) : RECURRING_SCOPES
  if (source !== 'outlook') return offered
  const withoutFollowing = offered.filter(scope => scope !== 'following')
  return withoutFollowing.length > 0 ? withoutFollowing : ['single', 'all']
}
