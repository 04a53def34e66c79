// Manages the user's own booking links, their hours and their bookings.

import { omitUndefined } from '#shared/read-fields.ts'
import type {
  SchedulingBooking,
  SchedulingBookingQuery,
  SchedulingCancellation,
  SchedulingEventType,
  SchedulingEventTypeInput,
  SchedulingLinkInfo,
  SchedulingSchedule,
  SchedulingScheduleInput,
  SchedulingVideoProviderOption,
  SchedulingWindow,
} from '#shared/types/scheduling.ts'
import { CalendarApiError } from '../api/errors.ts'
import { type CalendarApi, logCall } from '../api/transport.ts'
import {
  schedulingBookingsFromApi,
  schedulingEventTypeFromApi,
  schedulingEventTypeInputToApi,
  schedulingEventTypesFromApi,
  schedulingLinkInfoFromApi,
  schedulingSchedulesFromApi,
  schedulingVideoProvidersFromApi,
} from './records.ts'
import { createSchedulingRequest, pathOf, requireRecord } from './transport.ts'

/**
 * These are joined directly to pathOf(id), with nothing in between, so they must not end in a
 * slash.
 */
const EVENT_TYPES = '/event-types'
const SCHEDULES = '/schedules'

/**
 * Builds the calls around one request function made for the given api. Replies are turned into the
 * app's types by the readers in records.ts; input goes the other way through
 * schedulingEventTypeInputToApi or _scheduleBody.
 */
export const schedulingLinks = (api: CalendarApi) => {
  const _requestScheduling = createSchedulingRequest(api)

  // Shared by create and update, which differ only in method and path. The result is read from the
  // server's reply and not from the input, so callers get the values as the server reports them.
  const _mutateSchedulingEventType = async (
    method: 'POST' | 'PUT',
    path: string,
    input: SchedulingEventTypeInput,
  ): Promise<SchedulingEventType> => {
    const body = schedulingEventTypeInputToApi(input)
    const data = await _requestScheduling(method, path, 'mutateSchedulingEventType', body)
    const eventType = schedulingEventTypeFromApi(data)
    // The request has already been answered at this point. An error here means the reply could not
    // be read, not that the change was refused, so repeating a POST may create a second link.
    if (!eventType) throw new CalendarApiError('scheduling event type: invalid response')
    return eventType
  }

  const _mutateSchedulingSchedule = async (
    method: 'POST' | 'PUT',
    path: string,
    input: SchedulingScheduleInput,
  ): Promise<SchedulingSchedule> => {
    const body = _scheduleBody(input)
    const data = await _requestScheduling(method, path, 'mutateSchedulingSchedule', body)
    // The reader expects a list in an envelope and leaves out what it cannot read. Wrapping the
    // single reply reuses it, and an unreadable schedule shows up as an empty list, which makes
    // the first element undefined.
    const [schedule] = schedulingSchedulesFromApi({ schedules: [data] })
    if (!schedule) throw new CalendarApiError('scheduling schedule: invalid response')
    return schedule
  }

  return {
    async listSchedulingEventTypes(): Promise<readonly SchedulingEventType[]> {
      const data = await _requestScheduling('GET', EVENT_TYPES, 'listSchedulingEventTypes')
      return schedulingEventTypesFromApi(data)
    },

    async getSchedulingEventType(id: string): Promise<SchedulingEventType> {
      const data = await _requestScheduling('GET', EVENT_TYPES + pathOf(id), 'getSchedulingEventType')
      // In the list above an unreadable link is simply left out. Here the caller asked for this
      // one link, so the missing result is passed to requireRecord and not returned.
      return requireRecord(schedulingEventTypeFromApi(data), 'event type')
    },

    createSchedulingEventType: (input: SchedulingEventTypeInput) =>
      _mutateSchedulingEventType('POST', EVENT_TYPES, input),

    updateSchedulingEventType: (id: string, input: SchedulingEventTypeInput) =>
      _mutateSchedulingEventType('PUT', EVENT_TYPES + pathOf(id), input),

    async deleteSchedulingEventType(id: string): Promise<void> {
      await _requestScheduling('DELETE', EVENT_TYPES + pathOf(id), 'deleteSchedulingEventType')
    },

    async listSchedulingSchedules(): Promise<readonly SchedulingSchedule[]> {
      const data = await _requestScheduling('GET', SCHEDULES, 'listSchedulingSchedules')
      return schedulingSchedulesFromApi(data)
    },

    createSchedulingSchedule: (input: SchedulingScheduleInput) =>
      _mutateSchedulingSchedule('POST', SCHEDULES, input),

    updateSchedulingSchedule: (id: string, input: SchedulingScheduleInput) =>
      _mutateSchedulingSchedule('PUT', SCHEDULES + pathOf(id), input),

    async deleteSchedulingSchedule(id: string): Promise<void> {
      await _requestScheduling('DELETE', SCHEDULES + pathOf(id), 'deleteSchedulingSchedule')
    },

    async getSchedulingLinkInfo(): Promise<SchedulingLinkInfo> {
      const data = await _requestScheduling('GET', '/link-info', 'getSchedulingLinkInfo')
      // The web origin is needed because the server may send paths only; the reader resolves them
      // against it.
      const info = schedulingLinkInfoFromApi(data, api.transport.webOrigin())
      // The identifier may be an empty string, hence || and not ??. The links are logged as a
      // number only.
      logCall('info', 'scheduling_link_info', {
        handle: info.urlIdentifier || 'none',
        links: info.links.length,
        base_url: info.baseUrl,
      })
      return info
    },

    async listSchedulingBookings(query: SchedulingBookingQuery = {}): Promise<readonly SchedulingBooking[]> {
      const path = `/bookings${bookingQuery(query)}`
      const data = await _requestScheduling('GET', path, 'listSchedulingBookings')
      return schedulingBookingsFromApi(data)
    },

    /** The server does not pass the reason on: the guest gets the cancellation that the calendar sends. */
    async cancelSchedulingBooking(id: string, reason = ''): Promise<SchedulingCancellation> {
      // A reason of only spaces is trimmed to an empty string, which && then puts into the path,
      // so no query is added. ' ill today ' becomes ?reason=ill%20today.
      const words = reason.trim()
      const path = `/bookings${pathOf(id)}${words && `?reason=${encodeURIComponent(words)}`}`
      const data = await _requestScheduling('DELETE', path, 'cancelSchedulingBooking')
      // A failed calendar sync does not reject the promise: the call returns normally and reports
      // it in the result. Any value other than true counts as no failure.
      const calendarSyncFailed = data.calendar_sync_failed === true
      if (calendarSyncFailed)
        logCall('warn', 'cancelSchedulingBooking calendar_sync_failed', { booking_id: id })
      return { calendarSyncFailed }
    },

    /** Returns the providers of the account that the calendar belongs to. */
    async listSchedulingVideoProviders(
      calendarId?: string,
    ): Promise<readonly SchedulingVideoProviderOption[]> {
      const path = `/video-providers${calendarId ? `?calendar_id=${encodeURIComponent(calendarId)}` : ''}`
      const data = await _requestScheduling('GET', path, 'listSchedulingVideoProviders')
      return schedulingVideoProvidersFromApi(data)
    },
  }
}

/**
 * Empty texts are treated as no filter, but limit is compared with undefined, so a limit of 0 is
 * sent as ?limit=0. With no filter at all the result is empty and the path keeps no lone question
 * mark.
 */
const bookingQuery = ({ eventTypeId, status, startAfter, limit }: SchedulingBookingQuery): string => {
  const query = new URLSearchParams()
  if (eventTypeId) query.set('event_type_id', eventTypeId)
  if (status) query.set('status', status)
  if (startAfter) query.set('start_after', startAfter)
  if (limit !== undefined) query.set('limit', String(limit))
  return query.size > 0 ? `?${query}` : ''
}

const windowsForApi = (windows: readonly SchedulingWindow[]) =>
  windows.map(({ startTime, endTime }) => ({ start_time: startTime, end_time: endTime }))

/** Fields that are left out stay unchanged. `busyAccountIds` null means all accounts again. */
const _scheduleBody = (input: SchedulingScheduleInput): Record<string, unknown> => {
  const { name, timezone, isDefault, weeklyHours, dateOverrides, busyAccountIds } = input
  // When weeklyHours is undefined it stays undefined and is omitted below. An empty object is
  // different: it is sent as an empty set of hours.
  const weekly_hours =
    weeklyHours &&
    Object.fromEntries(
      Object.entries(weeklyHours).map(([day, { enabled, windows }]) => [
        day,
        { enabled, windows: windowsForApi(windows) },
      ]),
    )
  // Only undefined is removed. A null in busyAccountIds has to survive, since it carries its own
  // meaning.
  return omitUndefined({
    name,
    timezone,
    is_default: isDefault,
    weekly_hours,
    date_overrides: dateOverrides?.map(({ date, available, windows }) => ({
      date,
      available,
      windows: windowsForApi(windows),
    })),
    busy_account_ids: busyAccountIds,
  })
}
