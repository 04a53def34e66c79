// Builds the cards for other people's booking links with the user as a co-host, grouped by owner, and remembers which
// of them the user has seen.

import { stringsIn } from '#shared/read-fields.ts'
import type { SchedulingCohostingItem, SchedulingHostInvite } from '#shared/types/scheduling.ts'

export type CohostingCardState =
  | 'invited'
  /** The owner's account no longer supports co-hosts. */
  | 'ownerOff'
  /** The link does not check the user's calendar. */
  | 'notChecked'
  /** The chosen schedule does not include any calendar. */
  | 'scheduleNoCalendar'
  /** The user's calendar cannot be read. */
  | 'reconnect'
  | 'checking'
  /** The owner belongs to another organisation, and the user has not agreed to share their calendar with them. */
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
  /** An invitation of the older kind that can be answered here. */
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

/** Groups the cards by owner, in the order in which the owners first appear. */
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

/** The number of cards that need the user's attention. */
export const cohostingBadgeCount = (cards: readonly CohostingCard[]): number =>
  cards.filter(({ isNew, legacyInvite }) => isNew || legacyInvite).length

/**
 * Identifies a membership. Somebody who is invited again after leaving has a new host key, and therefore a new card.
 */
export const cohostingSeenKey = ({ eventTypeId, myRow }: SchedulingCohostingItem): string =>
  `${eventTypeId} ${myRow.cohost.host_key}`

export const parseCohostingSeen = (stored: unknown): ReadonlySet<string> => new Set(stringsIn(stored))

/** Adds the listed links to those already seen. Returns the same set when there is nothing new. */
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
