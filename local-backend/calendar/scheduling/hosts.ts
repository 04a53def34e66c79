// The other hosts of the user's booking links.

import { randomUUID } from 'node:crypto'
import { sameEmail } from '#shared/mail/addresses.ts'
import { calendarRefusal } from '../calendar-refusal.ts'
import { nameOf } from '../event-input.ts'
import { applyStep, type HostStep } from './host-steps.ts'
import { getLink, notFound } from './links.ts'
import type { HostRow, Link, SchedulingContext } from './records.ts'

/**
 * Counts the stored co-host rows whatever their status, but not the owner, who is not stored among
 * them.
 */
const MAX_COHOSTS = 10

const notPending = () =>
  calendarRefusal(409, 'scheduling_invite_not_pending', 'There is no such invitation any more')

/**
 * Hosts live inside their link, so each change writes a new link to `links`. Most methods go
 * through `getHost` to find the row and `saveHost` to store it.
 */
export const hosts = (context: SchedulingContext) => {
  const { store, calendars, links } = context

  /** Finds a host by user id or by key. */
  const getHost = (eventTypeId: string, host: string) => {
    const link = getLink(context, eventTypeId)
    // The owner's row is built when a link is read and is not stored in `cohosts`. It is therefore
    // caught here, under both names it can have, and gets a clear refusal in place of a 404.
    if (host === store.user.id || host === `owner-${link.id}`)
      throw calendarRefusal(409, 'scheduling_owner_immutable', 'The owner of a link stays as they are')
    const row = link.cohosts.find(({ dorov_id, host_key }) => [dorov_id, host_key].includes(host))
    if (!row) throw notFound()
    return { link, row }
  }

  // Replaces the row with the same `host_key` in its place, or appends a new one, so the order of
  // hosts is stable. The whole link is written, including other changed fields in `link`. It must
  // therefore be freshly read, or newer changes would be lost.
  const saveHost = (link: Link, row: HostRow): HostRow => {
    const isNew = link.cohosts.every(({ host_key }) => host_key !== row.host_key)
    const cohosts = isNew
      ? [...link.cohosts, row]
      : link.cohosts.map(host => (host.host_key === row.host_key ? row : host))
    links.set(link.id, { ...link, cohosts })
    return row
  }

  // The user's own addresses are tested first, since they would otherwise pass as a colleague. A
  // colleague needs two things: a known name, and the domain of one of the user's Outlook
  // mailboxes. A known contact elsewhere, or an unknown address at the same domain, gives "other".
  const lookUp = (text: string) => {
    const address = text.trim().toLowerCase()
    if (calendars.mailboxes.some(mailbox => calendars.isOwn(mailbox, address)))
      return { address, result: 'self' } as const
    const name = nameOf(store, address)
    const domain = address.split('@')[1]
    const isColleague = calendars.mailboxes.some(
      ({ provider, owner }) => provider === 'outlook' && owner.address.endsWith(`@${domain}`),
    )
    if (!name || !isColleague) return { address, result: 'other' } as const
    return { address, result: 'same_org', display_name: name } as const
  }

  // Common path of `addHost` and `inviteHost`. All refusals come before the first write, so a
  // refused invitation leaves the link unchanged.
  const enterHost = (
    eventTypeId: string,
    invitedEmail: string,
    { joinsAtOnce, check, role }: Readonly<{ joinsAtOnce: boolean; check: boolean; role: HostRow['role'] }>,
  ): HostRow => {
    const link = getLink(context, eventTypeId)
    const person = lookUp(invitedEmail)
    // The pattern asks for exactly one "@" with text on both sides and no spaces. `lookUp` itself
    // does not check this and answers "other" for malformed text.
    if (person.result === 'self' || !/^[^@\s]+@[^@\s]+$/.test(person.address))
      throw calendarRefusal(
        400,
        'scheduling_invite_ineligible',
        'Invitation could not be sent to this address',
      )
    const isSame = (host: HostRow): boolean => sameEmail(host.invited_email, person.address)
    // Only somebody who declined can be entered again. The steps "expire" and "bounce" leave
    // `status` as it was, so an invitation that ran out while pending still counts here.
    // `resendInvitation` is the way to renew it.
    if (link.cohosts.some(host => isSame(host) && host.status !== 'declined'))
      throw calendarRefusal(409, 'scheduling_conflict', 'This person is invited already')
    if (link.cohosts.length >= MAX_COHOSTS)
      throw calendarRefusal(429, 'scheduling_invite_cap_exceeded', 'There are too many invitations')

    const isColleague = person.result === 'same_org'
    // Nothing is shared or checked until the person accepts. The user id is formed from the
    // address, and `getHost` accepts it as well as the random key.
    const invited: HostRow = {
      dorov_id: `email:${person.address}`,
      calendar_id: person.address,
      display_name: isColleague ? person.display_name : person.address,
      role,
      status: 'pending',
      invited_at: new Date().toISOString(),
      responded_at: null,
      host_key: randomUUID(),
      invited_email: person.address,
      cohost_status: 'invited',
      check_availability: false,
      shares_availability: false,
      relationship: isColleague ? 'same_org' : 'external',
      availability_schedule_id: null,
    }
    // "accept" turns on both sharing and checking, so the caller's `check` has to be set after it.
    // People from outside stay pending even when `joinsAtOnce` is true.
    const row =
      isColleague && joinsAtOnce ? { ...applyStep(invited, 'accept'), check_availability: check } : invited
    // A declined row of the same person is dropped first. The new row has a new key, so `saveHost`
    // would otherwise append it next to the old one.
    const cohosts = link.cohosts.filter(host => !isSame(host))
    // A link with co-hosts must not stay in "single" mode, because `saveLink` refuses that
    // combination at the next change.
    return saveHost({ ...link, cohosts, assignment_mode: 'collective' }, row)
  }

  const invitationRecord = ({ id, name }: Link, row: HostRow) => ({
    id: row.host_key,
    dorov_id: row.dorov_id,
    event_type_id: id,
    owner_dorov_id: store.user.id,
    event_type_name: name,
    owner_display_name: store.user.name,
    role: row.role,
    status: row.status,
    invited_at: row.invited_at,
    responded_at: row.responded_at,
  })

  return {
    lookUpHost: lookUp,

    /** Adds a host. Colleagues join at once, and everybody else has to accept. */
    addHost: (eventTypeId: string, email: string, { check = true }: Readonly<{ check?: boolean }> = {}) =>
      enterHost(eventTypeId, email, { joinsAtOnce: true, check, role: 'optional' }),

    /** Invites a host in the older way, where everybody has to accept. */
    inviteHost(eventTypeId: string, email: string, role: HostRow['role']) {
      // The link is read again, since `enterHost` has replaced it.
      const row = enterHost(eventTypeId, email, { joinsAtOnce: false, check: false, role })
      return invitationRecord(getLink(context, eventTypeId), row)
    },

    changeHostRole(eventTypeId: string, host: string, role: HostRow['role']) {
      const { link, row } = getHost(eventTypeId, host)
      return invitationRecord(link, saveHost(link, { ...row, role }))
    },

    setHostCheck(eventTypeId: string, host: string, check: boolean): HostRow {
      const { link, row } = getHost(eventTypeId, host)
      // Without sharing, the setting cannot be changed in either direction, so switching the check
      // off is refused too.
      if (!row.shares_availability)
        throw calendarRefusal(
          409,
          'scheduling_consent_not_ready',
          'This person does not share their calendar',
        )
      return saveHost(link, { ...row, check_availability: check })
    },

    removeHost(eventTypeId: string, host: string) {
      const { link, row } = getHost(eventTypeId, host)
      // Only the co-hosts change. The assignment mode stays "collective" even after the last one
      // has gone.
      links.set(link.id, {
        ...link,
        cohosts: link.cohosts.filter(({ host_key }) => host_key !== row.host_key),
      })
      return {
        event_type_id: eventTypeId,
        host_dorov_id: row.dorov_id,
        host_key: row.host_key,
        had_grant: row.shares_availability,
      }
    },

    // Searches all links, because an invited person has only the key. An answered or expired
    // invitation gives the same refusal as an unknown key.
    getOpenInvitation(hostKey: string) {
      for (const link of links.values()) {
        const row = link.cohosts.find(({ host_key }) => host_key === hostKey)
        if (row?.cohost_status === 'invited') return { link, row, owner: store.user.name }
      }
      throw notPending()
    },

    readInvitationKey(eventTypeId: string, host: string): string {
      const { row } = getHost(eventTypeId, host)
      if (row.cohost_status !== 'invited') throw notPending()
      return row.host_key
    },

    resendInvitation(eventTypeId: string, host: string): HostRow {
      const { link, row } = getHost(eventTypeId, host)
      // A declined invitation can be sent again too, since "decline" sets `cohost_status` to
      // "expired". Joined and undeliverable hosts are refused.
      if (row.cohost_status !== 'invited' && row.cohost_status !== 'expired') throw notPending()
      // The row keeps its `host_key`, so a key handed out before works again. The new `invited_at`
      // marks the renewed invitation.
      return saveHost(link, {
        ...row,
        status: 'pending',
        cohost_status: 'invited',
        invited_at: new Date().toISOString(),
        responded_at: null,
      })
    },

    /** Lets another host accept, decline and so on. For tests and sample data. */
    takeHostStep(hostKey: string, step: HostStep): HostRow {
      // The step is applied whatever the current status is, so the caller has to choose a sensible
      // order.
      const link = [...links.values()].find(({ cohosts }) =>
        cohosts.some(({ host_key }) => host_key === hostKey),
      )
      const row = link?.cohosts.find(({ host_key }) => host_key === hostKey)
      if (!link || !row) throw notFound()
      return saveHost(link, applyStep(row, step))
    },
  }
}
