// Who else takes part in the user's links, and in which links of others the user does.

import { randomUUID } from 'node:crypto'
import { sameEmail } from '#shared/mail/addresses.ts'
import { calendarRefusal } from '../calendar-refusal.ts'
import { nameOf } from '../event-input.ts'
import { getLink, notFound } from './links.ts'
import type { HostRow, Link, OthersLink, SchedulingContext } from './records.ts'

const MAX_COHOSTS = 10

type Membership = Readonly<{ owner_dorov_id: string; event_type_id: string; invited_at: string }>

const conflict = () => calendarRefusal(409, 'scheduling_conflict', 'The link has changed in the meantime')

export const hosts = (context: SchedulingContext) => {
  const { store, calendars, links, schedules, othersLinks } = context

  /** `host` is a user id or a key. */
  const getHost = (eventTypeId: string, host: string) => {
    const link = getLink(context, eventTypeId)
    if (host === store.user.id || host === `owner-${link.id}`)
      throw calendarRefusal(409, 'scheduling_owner_immutable', 'The owner of a link stays as they are')
    const row = link.cohosts.find(({ dorov_id, host_key }) => [dorov_id, host_key].includes(host))
    if (!row) throw notFound()
    return { link, row }
  }

  const saveHost = (link: Link, row: HostRow): HostRow => {
    const isNew = link.cohosts.every(({ host_key }) => host_key !== row.host_key)
    const cohosts = isNew
      ? [...link.cohosts, row]
      : link.cohosts.map(host => (host.host_key === row.host_key ? row : host))
    links.set(link.id, { ...link, cohosts })
    return row
  }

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

  /** Colleagues take part at once; everybody else has to agree. */
  const addHost = (
    eventTypeId: string,
    invitedEmail: string,
    { check = true, role = 'optional' }: Readonly<{ check?: boolean; role?: HostRow['role'] }>,
  ): HostRow => {
    const link = getLink(context, eventTypeId)
    const person = lookUp(invitedEmail)
    if (person.result === 'self' || !/^[^@\s]+@[^@\s]+$/.test(person.address))
      throw calendarRefusal(
        400,
        'scheduling_invite_ineligible',
        'Invitation could not be sent to this address',
      )
    if (link.cohosts.some(host => sameEmail(host.invited_email, person.address))) throw conflict()
    if (link.cohosts.length >= MAX_COHOSTS)
      throw calendarRefusal(429, 'scheduling_invite_cap_exceeded', 'There are too many invitations')
    const isColleague = person.result === 'same_org'
    const now = new Date().toISOString()
    return saveHost(
      { ...link, assignment_mode: 'collective' },
      {
        dorov_id: `email:${person.address}`,
        calendar_id: person.address,
        display_name: isColleague ? person.display_name : person.address,
        role,
        status: isColleague ? 'accepted' : 'pending',
        invited_at: now,
        responded_at: isColleague ? now : null,
        host_key: randomUUID(),
        invited_email: person.address,
        cohost_status: isColleague ? 'joined' : 'invited',
        check_availability: isColleague && check,
        shares_availability: isColleague,
        relationship: isColleague ? 'same_org' : 'external',
        availability_schedule_id: null,
      },
    )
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

  const ownInvitationRecord = ({ event_type_id, name, owner, my_row: row }: OthersLink) => ({
    id: `invitation-${event_type_id}`,
    dorov_id: row.dorov_id,
    event_type_id,
    owner_dorov_id: owner.dorov_id,
    event_type_name: name,
    owner_display_name: owner.display_name,
    role: row.role,
    status: row.status,
    invited_at: row.invited_at,
    responded_at: row.responded_at,
  })

  /** What people of other organisations see of the user is the user's to decide. */
  const setSharing = (ownerId: string, isShared: boolean) => {
    const concerned = [...othersLinks.values()].filter(
      ({ owner, my_row: row }) =>
        owner.dorov_id === ownerId && row.cohost_status === 'joined' && row.relationship === 'external',
    )
    if (concerned.length === 0)
      throw calendarRefusal(409, 'scheduling_grant_not_applicable', 'There is nothing to share')
    const changed = concerned.filter(({ my_row: row }) => row.shares_availability !== isShared)
    for (const link of changed) {
      const my_row = { ...link.my_row, shares_availability: isShared, check_availability: isShared }
      othersLinks.set(link.event_type_id, { ...link, my_row })
    }
    return { changed: changed.length > 0, rows_updated: changed.length }
  }

  return {
    lookUpHost: lookUp,
    addHost,

    inviteHost(eventTypeId: string, email: string, role: HostRow['role']) {
      const row = addHost(eventTypeId, email, { role })
      return invitationRecord(getLink(context, eventTypeId), row)
    },

    changeHostRole(eventTypeId: string, host: string, role: HostRow['role']) {
      const { link, row } = getHost(eventTypeId, host)
      return invitationRecord(link, saveHost(link, { ...row, role }))
    },

    setHostCheck(eventTypeId: string, host: string, check: boolean): HostRow {
      const { link, row } = getHost(eventTypeId, host)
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

    getOpenInvitation(hostKey: string) {
      for (const link of links.values()) {
        const row = link.cohosts.find(({ host_key }) => host_key === hostKey)
        if (row?.cohost_status === 'invited') return { link, row, owner: store.user.name }
      }
      throw calendarRefusal(409, 'scheduling_invite_not_pending', 'There is no such invitation')
    },

    resendInvitation(eventTypeId: string, host: string): HostRow {
      const { link, row } = getHost(eventTypeId, host)
      if (row.cohost_status !== 'invited')
        throw calendarRefusal(409, 'scheduling_invite_not_pending', 'This person takes part already')
      return saveHost(link, { ...row, invited_at: new Date().toISOString() })
    },

    acceptInvitation(link: Link, row: HostRow): void {
      saveHost(link, {
        ...row,
        status: 'accepted',
        responded_at: new Date().toISOString(),
        cohost_status: 'joined',
        shares_availability: true,
        check_availability: true,
      })
    },

    listCohosting: () =>
      [...othersLinks.values()].map(link => ({
        ...link,
        relationship: link.my_row.relationship,
        shares_availability: link.my_row.shares_availability,
        owner_cohost_v2: true,
        owner_link_active: true,
        my_calendar_unreadable: calendars.mailboxes.length === 0,
        my_schedule_no_calendar: false,
      })),

    listInvitations: () => [...othersLinks.values()].map(ownInvitationRecord),

    answerInvitation(id: string, answer: 'accepted' | 'declined' | 'revoked') {
      const link = [...othersLinks.values()].find(candidate => ownInvitationRecord(candidate).id === id)
      if (!link) throw notFound()
      const { my_row: row } = link
      if ((row.status === 'pending') === (answer === 'revoked'))
        throw calendarRefusal(
          409,
          'scheduling_invite_not_pending',
          'Invitation is no longer pending; ask the owner to invite you again',
        )
      const responded_at = new Date().toISOString()
      if (answer !== 'accepted') {
        othersLinks.delete(link.event_type_id)
        return { ...ownInvitationRecord(link), status: answer, responded_at }
      }
      const joined = {
        ...link,
        my_row: {
          ...row,
          status: answer,
          responded_at,
          cohost_status: 'joined',
          shares_availability: true,
          check_availability: true,
        },
      } as const
      othersLinks.set(link.event_type_id, joined)
      return ownInvitationRecord(joined)
    },

    leaveLink({ owner_dorov_id, event_type_id, invited_at }: Membership): void {
      const link = othersLinks.get(event_type_id)
      if (link?.owner.dorov_id !== owner_dorov_id) throw notFound()
      if (link.my_row.invited_at !== invited_at) throw conflict()
      othersLinks.delete(event_type_id)
    },

    /** Which of the user's schedules counts for somebody else's link. */
    chooseSchedule(eventTypeId: string, hostKey: string, scheduleId: string | null) {
      const link = othersLinks.get(eventTypeId)
      if (link?.my_row.host_key !== hostKey || (scheduleId && !schedules.has(scheduleId))) throw notFound()
      const my_row = { ...link.my_row, availability_schedule_id: scheduleId }
      othersLinks.set(eventTypeId, { ...link, my_row })
      return { availability_schedule_id: scheduleId }
    },

    shareAgain: (ownerId: string) => setSharing(ownerId, true),
    stopSharing: (ownerId: string) => setSharing(ownerId, false),
  }
}
