// Builds the rows that show the hosts of a booking link: those on the server, and the owner's unsaved changes.

import type {
  SchedulingBooking,
  SchedulingCohost,
  SchedulingHost,
  SchedulingProblem,
} from '#shared/types/scheduling.ts'
import { addressInUserId, hostEmailOf, hostKeyOf } from './host-identity.ts'
import { type AddedHost, draftRowKey, type HostRow, isRemoved, type RosterDraft } from './roster-draft.ts'

/**
 * Turns a link's host list and the owner's draft into display rows, and counts the future bookings
 * of one row's host. The list is read by position: the first entry becomes the owner's row, and
 * later ones become invited or joined rows unless the draft removes them. Hosts added in the draft
 * come last. Rows for server hosts start from shared defaults, which each kind of row then
 * overrides. Nothing is stored here, so the rows must be built again when hosts, draft or problems
 * change.
 */
const STATUS_KEYS = 'calendar.scheduling.cohost.row'

/** How many bookings of a link are requested at once. */
export const HOST_BOOKINGS_PAGE_LIMIT = 100

export const buildHostRows = (
  hosts: readonly SchedulingHost[],
  draft: RosterDraft,
  problems: readonly SchedulingProblem[] = [],
): readonly HostRow[] => {
  const unreadableKeys = problems
    .filter(({ code }) => code === 'host_calendar_unreadable')
    .map(({ hostKey }) => hostKey)
  // An empty list gives no owner row, but the draft's added hosts still appear.
  const [owner, ...others] = hosts
  return [
    ...(owner ? [ownerRow(owner)] : []),
    ...others
      .filter(host => !isRemoved(draft, host))
      .map(host => {
        // Calendar problems matter only after joining: an invited host keeps the invitation's
        // status even if its key is listed as unreadable.
        if (!hasJoined(host)) return invitedRow(host)
        return joinedRow(host, draft, unreadableKeys.includes(hostKeyOf(host)))
      }),
    ...draft.added.map(draftRow),
  ]
}

/**
 * If there is a co-host record, it alone decides; the host's own status counts only without one.
 */
const hasJoined = ({ cohost, status }: SchedulingHost): boolean =>
  cohost ? cohost.cohost_status === 'joined' : status === 'accepted'

const serverRow = (host: SchedulingHost) =>
  ({
    key: hostKeyOf(host),
    hostKey: hostKeyOf(host),
    email: hostEmailOf(host),
    statusParams: {},
    hoverKey: null,
    unsaved: false,
    external: false,
    canResend: false,
    canCopyLink: false,
    canRemove: true,
    confirmRemove: true,
    notifyOnRemove: false,
  }) as const

const ownerRow = (host: SchedulingHost): HostRow => ({
  ...serverRow(host),
  state: 'owner',
  label: host.display_name,
  revealed: true,
  statusKey: `${STATUS_KEYS}.always`,
  switchValue: true,
  switchLocked: true,
  canRemove: false,
  confirmRemove: false,
})

/** Until people have joined, the owner knows only their address. */
export const invitedLabel = (host: SchedulingHost): string =>
  hostEmailOf(host) || addressInUserId(host) || host.display_name

const invitedRow = (host: SchedulingHost): HostRow => {
  const { cohost } = host
  // A host without a record gets here when its status is not accepted, and is shown as invited.
  const state = cohost && cohost.cohost_status !== 'joined' ? cohost.cohost_status : 'invited'
  // Both actions need a co-host record. Resending is possible in each unjoined state but
  // undeliverable, copying only while the invitation is open.
  return {
    ...serverRow(host),
    state,
    label: invitedLabel(host),
    revealed: false,
    statusKey: `${STATUS_KEYS}.${state}`,
    hoverKey: state === 'invited' ? `${STATUS_KEYS}.invitedHover` : null,
    switchValue: false,
    switchLocked: true,
    canResend: !!cohost && state !== 'undeliverable',
    canCopyLink: !!cohost && state === 'invited',
  }
}

const joinedRow = (host: SchedulingHost, draft: RosterDraft, isUnreadable: boolean): HostRow => {
  const { cohost, display_name: name } = host
  const state = isUnreadable ? 'unreadable' : sharingState(cohost)
  const switchValue = isChecked(host, draft)
  const status = joinedStatus(state, switchValue)
  return {
    ...serverRow(host),
    state,
    label: name,
    revealed: true,
    statusKey: `${STATUS_KEYS}.${status}`,
    statusParams: status === 'notChecking' ? {} : { name },
    switchValue,
    switchLocked: !cohost?.shares_availability,
    external: cohost?.relationship === 'external',
    notifyOnRemove: cohost?.shares_availability === true,
  }
}

/** Colleagues of the same organisation need not share their calendar. */
const sharingState = (cohost: SchedulingCohost | undefined) => {
  // For these hosts the status text does not mention sharing, yet the switch is still locked if a
  // record says that nothing is shared.
  if (!cohost || cohost.relationship === 'same_org') return 'joined'
  return cohost.shares_availability ? 'shared' : 'not_sharing'
}

const isChecked = (host: SchedulingHost, { checkEdits }: RosterDraft): boolean => {
  const { cohost, role } = host
  if (!cohost) return role === 'required'
  // An edit of false must win over a server value of true, hence ?? and not ||. Without sharing
  // the result is false, whatever the draft says.
  return cohost.shares_availability && (checkEdits[cohost.host_key] ?? cohost.check_availability)
}

const joinedStatus = (state: HostRow['state'], isSwitchedOn: boolean): string => {
  if (state === 'unreadable') return 'unreadable'
  // This must come before the switch test: a host that does not share is never switched on, and
  // would otherwise be shown as notChecking.
  if (state === 'not_sharing') return 'stoppedSharing'
  if (!isSwitchedOn) return 'notChecking'
  return state === 'shared' ? 'shared' : 'joined'
}

const draftRow = ({ email, known }: AddedHost): HostRow => {
  const external = known?.relationship === 'external'
  const knownStatus = external ? 'sharedJoinsOnSave' : 'joinsOnSave'
  return {
    key: draftRowKey(email),
    hostKey: null,
    state: known ? 'unsaved_with_grant' : 'unsaved',
    label: known?.displayName ?? email,
    email,
    revealed: !!known,
    statusKey: `${STATUS_KEYS}.${known ? knownStatus : 'addedOnSave'}`,
    statusParams: known ? { name: known.displayName } : {},
    hoverKey: null,
    switchValue: known?.check ?? false,
    switchLocked: !known,
    unsaved: true,
    external,
    canResend: false,
    canCopyLink: false,
    canRemove: true,
    confirmRemove: false,
    notifyOnRemove: false,
  }
}

/**
 * Counts the future bookings with this host. Null when the page is full, since there may be more, or when a booking
 * cannot be read: a number that is too low would be misleading.
 */
export const countFutureHostBookings = (
  bookings: readonly SchedulingBooking[] | null,
  { hostKey, email }: HostRow,
  nowMs: number,
): number | null => {
  // A page of 99 bookings is counted, one of 100 is not. Unsaved rows have no host key, so they
  // give null too.
  if (!bookings || bookings.length >= HOST_BOOKINGS_PAGE_LIMIT || !hostKey) return null
  // The address is added in the form of an account-less user id, so bookings that list the person
  // that way match as well.
  const identities = [hostKey, ...(email ? [`email:${email}`] : [])]
  const isReadable = ({ hosts, startTime }: SchedulingBooking): boolean =>
    !!hosts && !Number.isNaN(Date.parse(startTime))
  if (!bookings.every(isReadable)) return null
  // A booking that has already started is not counted, and one that matches by several identities
  // counts once.
  return bookings.filter(
    ({ hosts = [], startTime, status }) =>
      status === 'confirmed' &&
      Date.parse(startTime) > nowMs &&
      hosts.some(host => [host.dorov_id, hostKeyOf(host)].some(id => identities.includes(id))),
  ).length
}
