// Manages the group chat of a meeting. It is identified by the iCalendar UID, which is the same for every guest, while
// Outlook gives the event another id in each account.

import { firstOfEach } from '#shared/first-of-each.ts'
import { isRecord } from '#shared/outside-values.ts'
import {
  finiteNumber,
  omitUndefined,
  recordOf,
  trimmedText,
  type WireRecord,
  wireList,
} from '#shared/read-fields.ts'
import type { GroupInviteOutcome, GroupMeeting, MeetingGroup } from '#shared/types/meeting-group.ts'
import { checkHttpStatus } from '../http-status.ts'
import type { DezarudContext } from './dezarud-context.ts'

type FailedInvite = GroupInviteOutcome['failed'][number]
type Server = Readonly<{ id: string; slug?: string | undefined }>

const SERVERS_PATH = '/api/digital-employee/servers'
/**
 * One invitation at a time would take a minute for a large meeting, and all at once would exceed the server's limit.
 */
const INVITES_AT_ONCE = 4

/**
 * The first two operations leave refusals to the shared requests, which throw. The third uses
 * clients of its own, because it turns each refusal into a reason for one address.
 */
export const meetingGroupOperations = ({ requests }: DezarudContext) => ({
  /** Returns the group of the meeting, or the server on which one can be created. */
  async getCalendarGroup(icalUid: string): Promise<MeetingGroup> {
    const uid = icalUid.trim()
    if (!uid) return { available: false }
    const answer = await requests.get(SERVERS_PATH)
    // An entry without an id stays in the list as undefined. The loop skips it, but it keeps its
    // place, which decides what the first server is further down.
    const servers = wireList(answer.servers).map(parseServer)
    for (const server of servers) {
      if (!server) continue
      // Null stands for a 404 and moves the search to the next server. Other refusals throw, so
      // that a failure does not look like a meeting without a group, for which a second one might
      // then be created.
      const found = await requests.getOptional(groupsPath(server.id), { ical_uid: uid })
      const group = found && parseGroup(found, server)
      // parseGroup reports available: true whatever record it is given, so the channel id is what
      // shows that a group exists.
      if (group?.channelId) return group
    }
    const [first] = servers
    if (!first) return { available: false }
    return omitUndefined({ available: true, serverId: first.id, workspaceSlug: first.slug })
  },

  /** Creates the group with its guests and a greeting, in one request. */
  async createCalendarGroup(serverId: string, event: GroupMeeting): Promise<MeetingGroup> {
    // The UID is trimmed as in getCalendarGroup, so ' planning ' is created and found under
    // 'planning'.
    const [id, icalUid] = [serverId.trim(), event.icalUid.trim()]
    if (!id || !icalUid) throw new Error('Calendar group identity is required')
    const created = await requests.post(groupsPath(id), {
      ical_uid: icalUid,
      event_id: event.eventId,
      platform: event.source,
      account_id: event.accountId,
      title: event.title,
      start_time: event.startTime,
      end_time: event.endTime,
      organizer_email: event.organizerEmail,
      attendee_emails: event.attendeeEmails,
    })
    const group = parseGroup(created, { id })
    // The fallback has no slug here, so the answer itself must bring one. When this throws, the
    // server may already have created the group.
    if (!group.channelId || !group.workspaceSlug)
      throw new Error('Dezarud calendar group response is incomplete')
    return group
  },

  /** Invites people by e-mail. The server decides about each address, and a refused one does not affect the others. */
  async inviteCalendarGroupAttendees(
    serverId: string,
    channelId: string,
    emails: readonly string[],
  ): Promise<GroupInviteOutcome> {
    const [server, channel] = [serverId.trim(), channelId.trim()]
    if (!server || !channel) throw new Error('Dezarud calendar invite target is required')
    const address = requests.addressOf(`${SERVERS_PATH}/${encodeURIComponent(server)}/invites`)
    const invited: string[] = []
    const failed: FailedInvite[] = []

    const invite = async (email: string): Promise<FailedInvite['reason'] | undefined> => {
      // Status and body are read from the client, so invitations that run at the same time need
      // one each.
      const client = requests.clientWith()
      try {
        await client.post(address, { email, channel_id: channel })
        if (!client.ok) return reasonOf(client.status, client.dataAsText)
        checkHttpStatus(client, 'POST', address)
        return undefined
      } catch {
        // A lost answer ends here too, so 'failed' does not prove that the server has done
        // nothing.
        return 'failed'
      }
    }
    // One iterator is shared by all workers, and each takes the next address when it is free. With
    // nine addresses, four start at once and the other five follow as answers arrive. An array
    // here would make every worker invite everybody.
    const waiting = removeRepeated(emails).values()
    const work = async (): Promise<void> => {
      for (const email of waiting) {
        const reason = await invite(email)
        if (reason) failed.push({ email, reason })
        else invited.push(email)
      }
    }
    await Promise.all(Array.from({ length: INVITES_AT_ONCE }, work))
    return {
      invited: invited.toSorted((one, other) => one.localeCompare(other)),
      failed: failed.toSorted((one, other) => one.email.localeCompare(other.email)),
    }
  },
})

const groupsPath = (serverId: string): string =>
  `${SERVERS_PATH}/${encodeURIComponent(serverId)}/calendar-channels`

const parseServer = (value: unknown): Server | undefined => {
  const { id, slug } = recordOf(value)
  const serverId = trimmedText(id)
  return serverId ? { id: serverId, slug: trimmedText(slug) } : undefined
}

/**
 * Prefers the nested fields, then the flat ones, then what the caller already knows. An answer
 * with workspace_slug 'studio' and channel_id 'c' and a fallback with the id 's' give server 's',
 * slug 'studio' and channel 'c'.
 */
const parseGroup = (answer: WireRecord, fallback: Server): MeetingGroup => {
  const server = recordOf(answer.workspace ?? answer.server)
  return omitUndefined({
    available: true,
    serverId: trimmedText(server.id) ?? trimmedText(answer.server_id) ?? fallback.id,
    workspaceSlug: trimmedText(server.slug) ?? trimmedText(answer.workspace_slug) ?? fallback.slug,
    channelId: trimmedText(recordOf(answer.channel).id) ?? trimmedText(answer.channel_id),
    created: answer.created === true,
    attendeeCount: finiteNumber(answer.attendee_count),
    addedCount: finiteNumber(answer.added_count),
    unresolvedAttendees: wireList(answer.unresolved_attendees).flatMap(
      guest => trimmedText(isRecord(guest) ? guest.email : guest) ?? [],
    ),
  })
}

/** Removes repeated addresses, and keeps the first spelling of each. */
const removeRepeated = (emails: readonly string[]): readonly string[] =>
  firstOfEach(emails.map(text => text.trim()).filter(Boolean), email => email.toLowerCase())

/**
 * The order of the checks decides, and a recognised text outweighs a status that is checked
 * further down. A 400 with 'Too many invitations' is 'rate_limited', not 'invalid', and a 404 with
 * 'OUTSIDE your team' is 'org_boundary'. Without a status or a known word the result is 'failed'.
 */
const reasonOf = (status: number | undefined, body: string): FailedInvite['reason'] => {
  const text = body.toLowerCase()
  const mentions = (...words: readonly string[]): boolean => words.some(word => text.includes(word))
  if (status === 429 || mentions('rate limit', 'too many')) return 'rate_limited'
  if (status === 409 || mentions('cooldown', 'recently invited')) return 'cooldown'
  if (status === 403 || mentions('organization', 'outside', 'boundary', 'domain')) return 'org_boundary'
  return status === 400 || status === 404 || status === 422 ? 'invalid' : 'failed'
}
