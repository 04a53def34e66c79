// Sends every request about booking links. The screens react to the code of a failure, so every failure gets a code
// that they know.

import { type WireRecord, wireText, wordOf } from '#shared/read-fields.ts'
import { CalendarApiError } from '../api/errors.ts'
import { _envelopeData, _unwrap, type CalendarApi, codeOf, isDeletedBefore } from '../api/transport.ts'

const PATH = '/api/ai-calendar/scheduling'
const CAPABILITIES = { 'X-Scheduling-Capabilities': 'cohost-v2' }

/** Codes of the server that are passed on unchanged. The screens know no others. */
const SERVER_CODES = [
  'scheduling_api_unavailable',
  'scheduling_conflict',
  'scheduling_not_found',
  'scheduling_owner_immutable',
  'scheduling_projection_failed',
  'scheduling_storage_unavailable',
  'scheduling_configuration_incomplete',
  'scheduling_consent_not_ready',
  'scheduling_hosts_present',
  'scheduling_invite_ineligible',
  'scheduling_invite_not_pending',
  'scheduling_invite_cap_exceeded',
  'scheduling_grant_not_applicable',
  'scheduling_cohost_v2_disabled',
] as const

/** The codes for failures that some servers describe only in words. */
const CODES_BY_MESSAGE: Readonly<Record<string, string>> = {
  'Invitation could not be sent to this address': 'scheduling_invite_ineligible',
  'Invitation is no longer pending; ask the owner to invite you again': 'scheduling_invite_not_pending',
}

/** The actions about hosts. Their failures never show the server's own words. */
const HOST_ACTIONS = [
  'getSchedulingEventType',
  'inviteSchedulingHost',
  'updateSchedulingHostRole',
  'removeSchedulingHost',
  'addSchedulingCohost',
  'setSchedulingCohostCheck',
  'resendSchedulingCohostInvite',
  'getSchedulingCohostInviteLink',
  'lookupSchedulingCohost',
  'listSchedulingCohosting',
  'reshareSchedulingAvailability',
  'stopSchedulingSharing',
  'leaveSchedulingCohost',
  'setSchedulingCohostSchedule',
  'listSchedulingHostInvites',
  'respondSchedulingHostInvite',
] as const

export type SchedulingAction =
  | (typeof HOST_ACTIONS)[number]
  | 'listSchedulingEventTypes'
  | 'mutateSchedulingEventType'
  | 'deleteSchedulingEventType'
  | 'listSchedulingSchedules'
  | 'mutateSchedulingSchedule'
  | 'deleteSchedulingSchedule'
  | 'listSchedulingBookings'
  | 'cancelSchedulingBooking'
  | 'getSchedulingLinkInfo'
  | 'listSchedulingVideoProviders'

const isAboutHosts = (action: SchedulingAction): boolean =>
  HOST_ACTIONS.some(hostAction => hostAction === action)

type Method = 'GET' | 'POST' | 'PUT' | 'DELETE'
type Body = Readonly<Record<string, unknown>>

/** Creates the function that sends a request and returns its data. */
export const createSchedulingRequest = ({ transport }: CalendarApi) => {
  const options = { headers: CAPABILITIES }
  const send = (method: Method, path: string, action: string, body?: Body) => {
    switch (method) {
      case 'GET':
        return transport.get(action, path, undefined, options)
      case 'DELETE':
        return transport.delete(action, path, undefined, options)
      case 'POST':
        return transport.post(action, path, { body }, options)
      case 'PUT':
        return transport.put(action, path, { body }, options)
    }
  }

  return async function _requestScheduling(
    method: Method,
    path: string,
    action: SchedulingAction,
    body?: Body,
  ): Promise<WireRecord> {
    let httpStatus = 0
    try {
      const client = await send(method, PATH + path, action, body)
      httpStatus = client.status
      // For hosts, the caller reads the link again instead.
      if (method === 'DELETE' && !isAboutHosts(action) && isDeletedBefore(client)) return {}
      const envelope = _unwrap(client.data, action)
      if (client.ok) return _envelopeData(envelope)
      const message = wireText(envelope.message) || 'Scheduling request failed'
      throw new CalendarApiError(message, httpStatus, codeOf(envelope))
    } catch (error) {
      throw recode(error, action, httpStatus)
    }
  }
}

/** `httpStatus` is 0 when no answer came. */
const recode = (error: unknown, action: SchedulingAction, httpStatus: number): unknown => {
  const failure = error instanceof CalendarApiError ? error : undefined
  const status = httpStatus >= 400 ? httpStatus : (failure?.status ?? -1)
  const code = wordOf(SERVER_CODES, failure?.code)

  if (!isAboutHosts(action)) {
    if (!failure?.code) return error
    const message = failure.message || `${action} failed`
    return new CalendarApiError(message, status, code ?? 'scheduling_request_failed', error)
  }

  const codeOfMessage = failure && !failure.code && CODES_BY_MESSAGE[failure.message]
  if (codeOfMessage) return new CalendarApiError(failure.message, status, codeOfMessage, error)
  const isUnavailable = httpStatus === 0 || status === 404 || status === 405 || status >= 500
  if (!code && isUnavailable)
    return new CalendarApiError(
      'Scheduling is temporarily unavailable',
      status,
      'scheduling_api_unavailable',
      error,
    )
  return new CalendarApiError('Scheduling request failed', status, code ?? 'scheduling_request_failed', error)
}

/** Throws when an answer does not contain the expected record. */
export const requireRecord = <Value>(value: Value | undefined, what: string): Value => {
  if (value === undefined)
    throw new CalendarApiError(`Scheduling returned an invalid ${what}`, -1, 'scheduling_invalid_response')
  return value
}

/** Builds a path below that of the booking links. Every part becomes one segment, whatever it contains. */
export const pathOf = (...segments: readonly string[]): string =>
  segments.map(segment => `/${encodeURIComponent(segment)}`).join('')
