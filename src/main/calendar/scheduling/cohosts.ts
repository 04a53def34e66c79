// Manages who takes part in a booking link: the hosts that the user invites, and the links of others that the user is
// invited to.

import { filledText, finiteNumber, type WireRecord } from '#shared/read-fields.ts'
import type {
  SchedulingCohostingItem,
  SchedulingCohostLeaveParams,
  SchedulingCohostLookup,
  SchedulingCohostScheduleParams,
  SchedulingGrantTransition,
  SchedulingHost,
  SchedulingHostInvite,
  SchedulingHostInviteAnswer,
  SchedulingHostRemoval,
  SchedulingHostRole,
} from '#shared/types/scheduling.ts'
import { type CalendarApi, logCall } from '../api/transport.ts'
import {
  schedulingCohostFromApi,
  schedulingCohostingFromApi,
  schedulingCohostLookupFromApi,
  schedulingHostInviteFromApi,
  schedulingHostInvitesFromApi,
  schedulingHostRemovalFromApi,
} from './hosts.ts'
import { createSchedulingRequest, pathOf, requireRecord } from './transport.ts'

/**
 * Ends without a slash. Methods for a single host append the result of pathOf directly.
 */
const hostsOf = (eventTypeId: string): string => `${pathOf('event-types', eventTypeId)}/hosts`
/**
 * One path for both directions: POST shares the availability with this owner again, DELETE stops
 * it.
 */
const sharingPathOf = (ownerDorovId: string): string => `${pathOf('cohosting', 'owners', ownerDorovId)}/share`

/**
 * The methods share one pattern: build the path, send the request under the method's own name,
 * convert the answer, and pass the result through requireRecord with a label for what was
 * expected. Only leaveSchedulingCohost does without an answer. Nothing is kept between calls, so a
 * caller has to use the returned value or read again.
 */
export const schedulingCohosts = (api: CalendarApi) => {
  const _requestScheduling = createSchedulingRequest(api)

  return {
    /** The older way to add a host, who has to accept before the link can be booked again. */
    async inviteSchedulingHost(
      eventTypeId: string,
      { email, role }: Readonly<{ email: string; role: SchedulingHostRole }>,
    ): Promise<SchedulingHostInvite> {
      // Goes to the invitations of the link, not to its hosts, and is answered with an invitation.
      const path = `${pathOf('event-types', eventTypeId)}/host-invites`
      const data = await _requestScheduling('POST', path, 'inviteSchedulingHost', { email, role })
      return requireRecord(schedulingHostInviteFromApi(data), 'invitation')
    },

    async updateSchedulingHostRole(
      eventTypeId: string,
      hostDorovId: string,
      { role }: Readonly<{ role: SchedulingHostRole }>,
    ): Promise<SchedulingHostInvite> {
      const path = hostsOf(eventTypeId) + pathOf(hostDorovId)
      // The same method and kind of path as in setSchedulingCohostCheck. The body makes the
      // difference: a role here, `check_availability` there. The answer is read as an invitation,
      // not as a host.
      const data = await _requestScheduling('PUT', path, 'updateSchedulingHostRole', { role })
      return requireRecord(schedulingHostInviteFromApi(data), 'invitation')
    },

    /** `host` is the user id of a host, or the key of a co-host. */
    async removeSchedulingHost(eventTypeId: string, host: string): Promise<SchedulingHostRemoval> {
      const data = await _requestScheduling(
        'DELETE',
        hostsOf(eventTypeId) + pathOf(host),
        'removeSchedulingHost',
      )
      return requireRecord(schedulingHostRemovalFromApi(data), 'host removal')
    },

    // Adds to the hosts of the link itself, so the answer is a host and not an invitation as in
    // inviteSchedulingHost.
    async addSchedulingCohost(
      eventTypeId: string,
      { email, check }: Readonly<{ email: string; check?: boolean }>,
    ): Promise<SchedulingHost> {
      // An undefined check is left out of the body, while false is sent: `check: false` gives
      // `check_availability: false`. Testing for truth instead would lose that choice.
      const body = { invited_email: email, ...(check !== undefined && { check_availability: check }) }
      const data = await _requestScheduling('POST', hostsOf(eventTypeId), 'addSchedulingCohost', body)
      return requireRecord(schedulingCohostFromApi(data), 'co-host')
    },

    async setSchedulingCohostCheck(
      eventTypeId: string,
      hostKey: string,
      check: boolean,
    ): Promise<SchedulingHost> {
      const path = hostsOf(eventTypeId) + pathOf(hostKey)
      // The check is required here, so the field is sent whether it is true or false.
      const data = await _requestScheduling('PUT', path, 'setSchedulingCohostCheck', {
        check_availability: check,
      })
      return requireRecord(schedulingCohostFromApi(data), 'co-host')
    },

    async resendSchedulingCohostInvite(eventTypeId: string, hostKey: string): Promise<SchedulingHost> {
      const path = hostsOf(eventTypeId) + pathOf(hostKey, 'resend')
      // The path says everything, so the body is an empty object. The answer is the co-host as it
      // is after the resend.
      const data = await _requestScheduling('POST', path, 'resendSchedulingCohostInvite', {})
      return requireRecord(schedulingCohostFromApi(data), 'co-host')
    },

    /** Returns a link that the owner passes on. No mail is sent. */
    async getSchedulingCohostInviteLink(
      eventTypeId: string,
      hostKey: string,
    ): Promise<Readonly<{ url: string }>> {
      const path = hostsOf(eventTypeId) + pathOf(hostKey, 'invite-link')
      const { url } = await _requestScheduling('GET', path, 'getSchedulingCohostInviteLink')
      // A url that is missing or not filled text does not pass as a link.
      return { url: requireRecord(filledText(url), 'invite link') }
    },

    /** Sent as a POST, so that the address is in no log of requests. */
    async lookupSchedulingCohost(address: string): Promise<SchedulingCohostLookup> {
      const data = await _requestScheduling('POST', '/hosts/lookup', 'lookupSchedulingCohost', { address })
      return requireRecord(schedulingCohostLookupFromApi(data), 'host lookup')
    },

    async listSchedulingCohosting(): Promise<readonly SchedulingCohostingItem[]> {
      const data = await _requestScheduling('GET', '/cohosting', 'listSchedulingCohosting')
      // The list as a whole has to be readable, but a damaged item in it is only counted and left
      // out.
      const { items, dropped } = requireRecord(schedulingCohostingFromApi(data), 'co-hosting list')
      // The log gets numbers and no content. Of five items with two unreadable, three are returned
      // and the entry says count 2, kept 3.
      if (dropped > 0) logCall('warn', 'Co-hosting items dropped', { count: dropped, kept: items.length })
      return items
    },

    async setSchedulingCohostSchedule({
      eventTypeId,
      hostKey,
      ownerDorovId,
      scheduleId,
    }: SchedulingCohostScheduleParams): Promise<Readonly<{ scheduleId: string | null }>> {
      const path = hostsOf(eventTypeId) + pathOf(hostKey, 'schedule')
      // The owner is named in the body, because the path holds only the link and the co-host. A
      // null schedule is sent as null, not left out.
      const body = { owner_dorov_id: ownerDorovId, availability_schedule_id: scheduleId }
      const data = await _requestScheduling('PUT', path, 'setSchedulingCohostSchedule', body)
      // The answer has to repeat the schedule that was asked for. The comparison is strict: after
      // a request with null, an answer without the field is undefined and does not count as
      // stored.
      const isStored = data.availability_schedule_id === scheduleId
      // The schedule is wrapped in an object, so that a stored null is still a result and differs
      // from the undefined of a mismatch.
      return requireRecord(isStored ? { scheduleId } : undefined, 'schedule result')
    },

    /** `invitedAt` distinguishes the membership that ends from a newer one. */
    async leaveSchedulingCohost({
      ownerDorovId,
      eventTypeId,
      invitedAt,
    }: SchedulingCohostLeaveParams): Promise<void> {
      const body = { owner_dorov_id: ownerDorovId, event_type_id: eventTypeId, invited_at: invitedAt }
      // The answer is not read. The call succeeds when the request does.
      await _requestScheduling('POST', '/cohosting/leave', 'leaveSchedulingCohost', body)
    },

    // Goes through _grantTransition like its counterpart below, so both report in the same form
    // whether something changed.
    reshareSchedulingAvailability: async (ownerDorovId: string) =>
      _grantTransition(
        await _requestScheduling('POST', sharingPathOf(ownerDorovId), 'reshareSchedulingAvailability', {}),
        'sharing',
      ),

    // Uses the path of reshareSchedulingAvailability with DELETE, and sends no body.
    stopSchedulingSharing: async (ownerDorovId: string) =>
      _grantTransition(
        await _requestScheduling('DELETE', sharingPathOf(ownerDorovId), 'stopSchedulingSharing'),
        'stop sharing',
      ),

    async listSchedulingHostInvites(): Promise<readonly SchedulingHostInvite[]> {
      // The path names no link, so invitations to different links can arrive in one list.
      const data = await _requestScheduling('GET', '/host-invites', 'listSchedulingHostInvites')
      return requireRecord(schedulingHostInvitesFromApi(data), 'invitation inbox')
    },

    async respondSchedulingHostInvite(
      inviteId: string,
      answer: SchedulingHostInviteAnswer,
    ): Promise<SchedulingHostInvite> {
      // The invitation is addressed by its own id, without the link it belongs to. The choice
      // travels as `status`, and the answer is the invitation again.
      const path = pathOf('host-invites', inviteId, 'respond')
      const data = await _requestScheduling('POST', path, 'respondSchedulingHostInvite', { status: answer })
      return requireRecord(schedulingHostInviteFromApi(data), 'invitation')
    },
  }
}

/**
 * Defined after its users, which works because they call it only when a method runs, long after
 * the module has loaded.
 */
const _grantTransition = (data: WireRecord, label: string): SchedulingGrantTransition => {
  const { changed } = data
  const rowsUpdated = finiteNumber(data.rows_updated)
  // Both fields have to be present with the right type, but their values are not judged: `changed:
  // false` with 0 rows is a complete result. A test for truth would turn it into an error.
  const transition =
    typeof changed === 'boolean' && rowsUpdated !== undefined ? { changed, rowsUpdated } : undefined
  // The label completes the description of what was expected, as in 'stop sharing result'.
  return requireRecord(transition, `${label} result`)
}
