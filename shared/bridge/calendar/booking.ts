/*
 * Types the requests with which a user manages booking links, the schedules for them, the bookings
 * made and the people who host together. Each entry holds just what `operation()` returns for a
 * tuple of arguments and a result type, so no request is carried out here. `calendarTable` spreads
 * this object before its other groups and its own entries: a later entry with the same name would
 * silently replace one from here. Changes to the hosts of an event type take that event type's id
 * first and then the person, while somebody invited answers by the invite's id.
 */
import type {
  SchedulingBooking,
  SchedulingBookingQuery,
  SchedulingCancellation,
  SchedulingCohostingItem,
  SchedulingCohostLeaveParams,
  SchedulingCohostLookup,
  SchedulingCohostScheduleParams,
  SchedulingEventType,
  SchedulingEventTypeInput,
  SchedulingGrantTransition,
  SchedulingHost,
  SchedulingHostInvite,
  SchedulingHostInviteAnswer,
  SchedulingHostRemoval,
  SchedulingHostRole,
  SchedulingLinkInfo,
  SchedulingSchedule,
  SchedulingScheduleInput,
  SchedulingVideoProviderOption,
} from '#shared/types/scheduling.ts'
import { operation } from '../table.ts'

/**
 * The address serves for the invitation alone: `updateSchedulingHostRole` names the same person by
 * `hostDorovId`, so a caller cannot reuse the email there. `role` is required, since no default is
 * declared for it.
 */
type HostInvitation = Readonly<{ email: string; role: SchedulingHostRole }>
/**
 * Has no `role`, unlike an invitation for a host. `check` may be left out here, and this table
 * does not say what then applies, whereas `setSchedulingCohostCheck` demands an explicit boolean.
 * Later calls about the co-host take a `hostKey` instead of the email.
 */
type CohostInvitation = Readonly<{ email: string; check?: boolean }>

/** Links at which others book a time with the user. */
export const bookingOperations = {
  schedulingLinkInfo: operation<[], SchedulingLinkInfo>(),
  listSchedulingEventTypes: operation<[], readonly SchedulingEventType[]>(),
  getSchedulingEventType: operation<[id: string], SchedulingEventType>(),
  createSchedulingEventType: operation<[eventType: SchedulingEventTypeInput], SchedulingEventType>(),
  updateSchedulingEventType: operation<
    [id: string, changes: SchedulingEventTypeInput],
    SchedulingEventType
  >(),
  deleteSchedulingEventType: operation<[id: string], true>(),
  /** Empty when the server cannot tell. Every provider can then be chosen. */
  listSchedulingVideoProviders: operation<[calendarId?: string], readonly SchedulingVideoProviderOption[]>(),

  listSchedulingSchedules: operation<[], readonly SchedulingSchedule[]>(),
  createSchedulingSchedule: operation<[schedule: SchedulingScheduleInput], SchedulingSchedule>(),
  updateSchedulingSchedule: operation<[id: string, changes: SchedulingScheduleInput], SchedulingSchedule>(),
  deleteSchedulingSchedule: operation<[id: string], true>(),

  listSchedulingBookings: operation<[query?: SchedulingBookingQuery], readonly SchedulingBooking[]>(),
  cancelSchedulingBooking: operation<[id: string, reason?: string], SchedulingCancellation>(),

  inviteSchedulingHost: operation<[eventTypeId: string, invitation: HostInvitation], SchedulingHostInvite>(),
  updateSchedulingHostRole: operation<
    [eventTypeId: string, hostDorovId: string, change: Readonly<{ role: SchedulingHostRole }>],
    SchedulingHostInvite
  >(),
  /** `host` is the person's `dorov_id`, or the `host_key` of a co-host. */
  removeSchedulingHost: operation<[eventTypeId: string, host: string], SchedulingHostRemoval>(),
  listSchedulingHostInvites: operation<[], readonly SchedulingHostInvite[]>(),
  respondSchedulingHostInvite: operation<
    [inviteId: string, answer: SchedulingHostInviteAnswer],
    SchedulingHostInvite
  >(),

  lookupSchedulingCohost: operation<[address: string], SchedulingCohostLookup>(),
  addSchedulingCohost: operation<[eventTypeId: string, invitation: CohostInvitation], SchedulingHost>(),
  setSchedulingCohostCheck: operation<
    [eventTypeId: string, hostKey: string, check: boolean],
    SchedulingHost
  >(),
  resendSchedulingCohostInvite: operation<[eventTypeId: string, hostKey: string], SchedulingHost>(),
  /** Returns a link that the user passes on: the server sends nothing. */
  getSchedulingCohostInviteLink: operation<
    [eventTypeId: string, hostKey: string],
    Readonly<{ url: string }>
  >(),

  listSchedulingCohosting: operation<[], readonly SchedulingCohostingItem[]>(),
  setSchedulingCohostSchedule: operation<
    [schedule: SchedulingCohostScheduleParams],
    Readonly<{ scheduleId: string | null }>
  >(),
  leaveSchedulingCohost: operation<[membership: SchedulingCohostLeaveParams], true>(),
  stopSchedulingSharing: operation<[ownerDorovId: string], SchedulingGrantTransition>(),
  reshareSchedulingAvailability: operation<[ownerDorovId: string], SchedulingGrantTransition>(),
} as const
