// Other people's booking links on which the user is a host.

import { calendarRefusal } from '../calendar-refusal.ts'
import { applyStep, type HostStep } from './host-steps.ts'
import { notFound, slugOf } from './links.ts'
import type { HostRow, OthersLink, SchedulingContext } from './records.ts'

/**
 * Names one particular invitation. `invited_at` tells it apart from a later invitation to the same
 * link.
 */
type Membership = Readonly<{ owner_dorov_id: string; event_type_id: string; invited_at: string }>

/**
 * `minutes` defaults to 30. `isColleague` decides the relationship, and with it whether
 * `setSharing` applies to the link.
 */
type OwnerInvitation = Readonly<{
  owner: Readonly<{ name: string; address: string }>
  name: string
  minutes?: number
  isColleague?: boolean
}>

const DAY_MS = 86_400_000

/**
 * Works on `othersLinks`, which holds one entry per foreign link with the user's own host row
 * inside. Changes replace the entry with a copy, so a link read earlier keeps its old values.
 */
export const cohosting = (context: SchedulingContext) => {
  const { store, calendars, schedules, othersLinks } = context

  const getOthersLink = (eventTypeId: string): OthersLink => {
    const link = othersLinks.get(eventTypeId)
    if (!link) throw notFound()
    return link
  }

  // Callers that go on working need the returned link, since the one passed in still has the old
  // row.
  const saveOwnRow = (link: OthersLink, my_row: HostRow): OthersLink => {
    const changed = { ...link, my_row }
    othersLinks.set(link.event_type_id, changed)
    return changed
  }

  // Uses the schedule chosen for the link, or the default one if none is chosen or the chosen one
  // no longer exists. Only an empty account list means that no calendar counts. `null`, or having
  // no schedule at all, gives false.
  const countsNoCalendar = ({ my_row: row }: OthersLink): boolean => {
    const all = [...schedules.values()]
    const schedule =
      schedules.get(row.availability_schedule_id ?? '') ?? all.find(({ is_default }) => is_default)
    return schedule?.busy_account_ids?.length === 0
  }

  // The id is derived from the link and not stored: link "team-sync" gives "invitation-team-sync".
  // `answerInvitation` finds the link by building the same id again.
  const invitationRecord = ({ event_type_id, name, owner, my_row: row }: OthersLink) => ({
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

  /** Shares the user's free times with an owner from another organisation, or stops sharing them. */
  const setSharing = (ownerId: string, isShared: boolean) => {
    // Only joined links of this owner with an external relationship qualify. Colleagues' links and
    // open invitations are left alone.
    const concerned = [...othersLinks.values()].filter(
      ({ owner, my_row: row }) =>
        owner.dorov_id === ownerId && row.cohost_status === 'joined' && row.relationship === 'external',
    )
    if (concerned.length === 0)
      throw calendarRefusal(409, 'scheduling_grant_not_applicable', 'There is nothing to share')
    // Rows that already have the wanted state are skipped. With three matching links of which two
    // already share, `shareAgain` updates one and reports `rows_updated: 1`. A second call changes
    // nothing and reports `changed: false`, without an error.
    const changed = concerned.filter(({ my_row: row }) => row.shares_availability !== isShared)
    for (const link of changed) saveOwnRow(link, applyStep(link.my_row, isShared ? 'share' : 'stopSharing'))
    return { changed: changed.length > 0, rows_updated: changed.length }
  }

  return {
    /** Invites the user to somebody else's link, and returns its id. For tests and sample data. */
    inviteUser({ owner, name, minutes = 30, isColleague = false }: OwnerInvitation): string {
      // The id is the slug of the name, so "Team Sync" becomes "team-sync". Inviting again under
      // the same name replaces the earlier entry.
      const id = slugOf(name)
      const ownerId = slugOf(owner.name)
      // Without a connected mailbox, the address of the user's profile is used.
      const address = calendars.mailboxes[0]?.owner.address ?? store.user.email
      othersLinks.set(id, {
        event_type_id: id,
        name,
        duration_minutes: minutes,
        owner: { dorov_id: ownerId, display_name: owner.name, avatar_url: null },
        booking_url: `https://www.viriroro.example/scheduling/${ownerId}/${id}`,
        owner_cohost_v2: true,
        owner_link_active: true,
        my_row: {
          dorov_id: store.user.id,
          calendar_id: address,
          display_name: store.user.name,
          role: 'optional',
          status: 'pending',
          invited_at: new Date(Date.now() - 2 * DAY_MS).toISOString(),
          responded_at: null,
          host_key: `guest-${id}`,
          invited_email: address,
          cohost_status: 'invited',
          check_availability: false,
          shares_availability: false,
          relationship: isColleague ? 'same_org' : 'external',
          availability_schedule_id: null,
        },
      })
      return id
    },

    /** Changes the user's own participation, as another client or an expiry does. */
    takeOwnStep(eventTypeId: string, step: HostStep): void {
      const link = getOthersLink(eventTypeId)
      saveOwnRow(link, applyStep(link.my_row, step))
    },

    // Relationship and sharing are repeated at the top level next to `my_row`.
    // `my_calendar_unreadable` depends only on whether a mailbox is connected, so it is the same
    // for all links in the list.
    listCohosting: () =>
      [...othersLinks.values()].map(link => ({
        ...link,
        relationship: link.my_row.relationship,
        shares_availability: link.my_row.shares_availability,
        my_calendar_unreadable: calendars.mailboxes.length === 0,
        my_schedule_no_calendar: countsNoCalendar(link),
      })),

    listInvitations: () => [...othersLinks.values()].map(invitationRecord),

    answerInvitation(id: string, answer: 'accepted' | 'declined' | 'revoked') {
      const link = [...othersLinks.values()].find(candidate => invitationRecord(candidate).id === id)
      if (!link) throw notFound()
      const { status, cohost_status } = link.my_row
      const isOpen = status === 'pending' && cohost_status === 'invited'
      // Accepting and declining need an open invitation, revoking needs one that is no longer
      // open. Open with "revoked" compares true with true and is refused. Joined with "accepted"
      // compares false with false and is refused as well. The other two combinations pass.
      if (isOpen === (answer === 'revoked'))
        throw calendarRefusal(
          409,
          'scheduling_invite_not_pending',
          'Invitation is no longer pending; ask the owner to invite you again',
        )
      // Accepting keeps the link and turns sharing on through the "accept" step.
      if (answer === 'accepted') return invitationRecord(saveOwnRow(link, applyStep(link.my_row, 'accept')))
      // Declining and revoking both remove the link from the user's list. The answer is built from
      // the link read before, with the new status put over it, as no stored row is left to read.
      othersLinks.delete(link.event_type_id)
      return { ...invitationRecord(link), status: answer, responded_at: new Date().toISOString() }
    },

    leaveLink({ owner_dorov_id, event_type_id, invited_at }: Membership): void {
      const link = getOthersLink(event_type_id)
      // A wrong owner gets the same 404 as an unknown link.
      if (link.owner.dorov_id !== owner_dorov_id) throw notFound()
      // A different `invited_at` means that the user was invited anew since the caller read the
      // link. Leaving on old data would drop the newer invitation.
      if (link.my_row.invited_at !== invited_at)
        throw calendarRefusal(409, 'scheduling_conflict', 'The link has changed in the meantime')
      othersLinks.delete(event_type_id)
    },

    /** Chooses which of the user's schedules counts for somebody else's link. */
    chooseSchedule(eventTypeId: string, hostKey: string, scheduleId: string | null) {
      const link = getOthersLink(eventTypeId)
      // The key must belong to the user's row on this link, and a given schedule must exist.
      // `null` passes and removes the choice, after which the default schedule counts.
      if (link.my_row.host_key !== hostKey || (scheduleId && !schedules.has(scheduleId))) throw notFound()
      saveOwnRow(link, { ...link.my_row, availability_schedule_id: scheduleId })
      return { availability_schedule_id: scheduleId }
    },

    shareAgain: (ownerId: string) => setSharing(ownerId, true),
    stopSharing: (ownerId: string) => setSharing(ownerId, false),
  }
}
