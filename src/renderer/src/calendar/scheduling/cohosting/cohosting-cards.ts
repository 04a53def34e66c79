// The links of other people on which the user is a host, as cards by owner, and which of them the user has seen.

import { stringsIn } from '#shared/read-fields.ts'
import type { SchedulingCohostingItem, SchedulingHostInvite } from '#shared/types/scheduling.ts'

export type CohostingCardState =
  | 'invited'
  /** The owner's account has no co-hosts any more. */
  | 'ownerOff'
  /** The link does not go by the user's calendar. */
  | 'notChecked'
  /** The schedule that the user has chosen counts no calendar. */
  | 'scheduleNoCalendar'
  /** The user's calendar cannot be read. */
  | 'reconnect'
  | 'checking'
  /** The owner belongs to another organisation, and the user does not share their calendar with them yet. */
  | 'needsConsent'

export type CohostingCard = Readonly<{
  item: SchedulingCohostingItem
  state: CohostingCardState
  isNew: boolean
  showAvailabilityRow: boolean
  canLeave: boolean
  linkActive: boolean
  showLinkOffLine: boolean
  /** Null for the user's default schedule. */
  scheduleId: string | null
  /** Where the invitation can be answered here. */
  legacyInvite: SchedulingHostInvite | null
}>

export type CohostingGroup = Readonly<{
  owner: SchedulingCohostingItem['owner']
  sameOrg: boolean
  sharing: boolean
  canStop: boolean
  cards: readonly CohostingCard[]
}>

const SEEN_LIMIT = 500

export const buildCohostingCards = (
  items: readonly SchedulingCohostingItem[],
  seen: ReadonlySet<string>,
  legacyInvites: readonly SchedulingHostInvite[],
): readonly CohostingCard[] =>
  items.map(item => {
    const state = cardState(item)
    const { ownerLinkActive: linkActive, myRow } = item
    return {
      item,
      state,
      isNew: state !== 'invited' && !seen.has(cohostingSeenKey(item)),
      showAvailabilityRow: ['checking', 'reconnect', 'scheduleNoCalendar'].includes(state),
      canLeave: state !== 'invited' && state !== 'ownerOff',
      linkActive,
      showLinkOffLine: !linkActive && state !== 'ownerOff',
      scheduleId: myRow.cohost.availability_schedule_id,
      legacyInvite: state === 'invited' ? findPendingInvite(item, legacyInvites) : null,
    }
  })

const cardState = (item: SchedulingCohostingItem): CohostingCardState => {
  const { cohost } = item.myRow
  if (cohost.cohost_status !== 'joined') return 'invited'
  if (!item.ownerCohostV2) return 'ownerOff'
  if (!cohost.shares_availability) return item.relationship === 'external' ? 'needsConsent' : 'notChecked'
  if (!cohost.check_availability) return 'notChecked'
  if (item.myScheduleNoCalendar) return 'scheduleNoCalendar'
  return item.myCalendarUnreadable ? 'reconnect' : 'checking'
}

const findPendingInvite = (
  { eventTypeId, owner }: SchedulingCohostingItem,
  invites: readonly SchedulingHostInvite[],
): SchedulingHostInvite | null =>
  invites.find(
    ({ status, event_type_id, owner_dorov_id }) =>
      status === 'pending' && event_type_id === eventTypeId && owner_dorov_id === owner.dorovId,
  ) ?? null

/** In the order in which the owners first appear. */
export const groupCohostingCards = (cards: readonly CohostingCard[]): readonly CohostingGroup[] =>
  [...Map.groupBy(cards, ({ item }) => item.owner.dorovId).values()].flatMap(cardsOfOwner => {
    const [first] = cardsOfOwner
    if (!first) return []
    const items = cardsOfOwner.map(({ item }) => item)
    const sharing = items.some(item => item.relationship === 'external' && item.sharesAvailability)
    return {
      owner: first.item.owner,
      sameOrg: items.some(({ relationship }) => relationship === 'same_org'),
      sharing,
      canStop: sharing && items.every(({ ownerCohostV2 }) => ownerCohostV2),
      cards: cardsOfOwner,
    }
  })

/** How many cards ask for the user's attention. */
export const cohostingBadgeCount = (cards: readonly CohostingCard[]): number =>
  cards.filter(({ isNew, legacyInvite }) => isNew || legacyInvite).length

/** Whoever is invited again after leaving has a new host key, and so a new card. */
export const cohostingSeenKey = ({ eventTypeId, myRow }: SchedulingCohostingItem): string =>
  `${eventTypeId} ${myRow.cohost.host_key}`

export const parseCohostingSeen = (stored: unknown): ReadonlySet<string> => new Set(stringsIn(stored))

/** Answers `seen` itself when the list has nothing new. */
export const rememberCohostingSeen = (
  seen: ReadonlySet<string>,
  items: readonly SchedulingCohostingItem[],
): ReadonlySet<string> => {
  const added = items
    .filter(({ myRow }) => myRow.cohost.cohost_status === 'joined')
    .map(cohostingSeenKey)
    .filter(key => !seen.has(key))
  return added.length > 0 ? new Set([...seen, ...added].slice(-SEEN_LIMIT)) : seen
}
