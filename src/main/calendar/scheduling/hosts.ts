// Reads who takes part in a booking link, and who has agreed to share their calendar for it. None of that may be
// guessed: if one part of an answer cannot be read, the whole answer is refused.

import { foldAddress } from '#shared/mail/addresses.ts'
import { isRecord } from '#shared/outside-values.ts'
import { filledText, finiteNumber, omitUndefined, type WireRecord, wordOf } from '#shared/read-fields.ts'
import type {
  SchedulingCohost,
  SchedulingCohostingItem,
  SchedulingCohostLookup,
  SchedulingHost,
  SchedulingHostInvite,
  SchedulingHostRemoval,
  SchedulingProblem,
} from '#shared/types/scheduling.ts'

/**
 * Roles, relationships and the other words below are matched by wordOf, and a word outside its
 * list makes the row unreadable. Adding a new server word means adding it here first, or whole
 * lists that contain it are refused.
 */
const ROLES = ['required', 'optional'] as const
const STATUSES = ['pending', 'accepted', 'declined', 'revoked'] as const
const COHOST_STATUSES = ['invited', 'expired', 'undeliverable', 'joined'] as const
const RELATIONSHIPS = ['owner', 'same_org', 'external'] as const
const LOOKUP_RESULTS = ['self', 'other', 'same_org', 'sharing'] as const

/** Fields that say what a host has agreed to. Only newer servers send them. */
const COHOST_FIELDS = [
  'host_key',
  'invited_email',
  'cohost_status',
  'check_availability',
  'shares_availability',
  'relationship',
]

/**
 * A problem with one of these codes must name its host. problemFromApi refuses it without a
 * host_key, while other codes may come without one.
 */
const PROBLEMS_OF_A_HOST = ['host_calendar_unreadable', 'schedule_no_calendar']

/**
 * Accepts the empty string, unlike filledText. It is used for fields that may be blank, such as a
 * display name, while ids go through filledText.
 */
const isText = (value: unknown): value is string => typeof value === 'string'
const isFlag = (value: unknown): value is boolean => typeof value === 'boolean'
const isAbsent = (value: unknown): value is null | undefined => value === null || value === undefined
/**
 * Only checks that the text can be parsed: 'soon' gives NaN and is refused. The text itself is
 * passed on exactly as the server wrote it.
 */
const isDateTime = (value: unknown): value is string => isText(value) && !Number.isNaN(Date.parse(value))
/**
 * One consent field is enough, and its key counts even if the value is undefined. A row with only
 * part of the consent is therefore still read as a co-host and then refused by cohostFromApi,
 * instead of passing as a row of an older server.
 */
const isProjected = (row: WireRecord): boolean => COHOST_FIELDS.some(field => field in row)

/** Reads a host of an older server. Only the owner, who comes first, may have no calendar. */
const legacyHostFromApi = (row: WireRecord, isFirst: boolean): SchedulingHost | undefined => {
  const { calendar_id, display_name, invited_at, responded_at } = row
  const dorov_id = filledText(row.dorov_id)
  const role = wordOf(ROLES, row.role)
  const status = wordOf(STATUSES, row.status)
  if (!dorov_id || !role || !status || !isText(calendar_id) || !isText(display_name)) return undefined
  // An empty calendar_id is accepted in the first row only, and only together with the role
  // 'required' and the status 'accepted'. The same row in second place makes the list unreadable.
  if (!calendar_id && !(isFirst && role === 'required' && status === 'accepted')) return undefined
  if (!isDateTime(invited_at) || !(isAbsent(responded_at) || isDateTime(responded_at))) return undefined
  return {
    dorov_id,
    calendar_id,
    display_name,
    role,
    status,
    invited_at,
    responded_at: responded_at ?? null,
  }
}

/**
 * Reads the consent part of a row, all or nothing. availability_schedule_id may be missing and
 * becomes null; it is not among COHOST_FIELDS, so its presence alone does not mark a row as a
 * co-host.
 */
const cohostFromApi = (row: WireRecord): SchedulingCohost | undefined => {
  const { invited_email, check_availability, shares_availability, availability_schedule_id } = row
  const host_key = filledText(row.host_key)
  const cohost_status = wordOf(COHOST_STATUSES, row.cohost_status)
  const relationship = wordOf(RELATIONSHIPS, row.relationship)
  if (!host_key || !cohost_status || !relationship || !isText(invited_email)) return undefined
  // An invitation needs an address to go to. Once the host has joined, the address may be empty.
  if (!invited_email && cohost_status !== 'joined') return undefined
  if (!isFlag(check_availability) || !isFlag(shares_availability)) return undefined
  // A calendar may count towards availability only if its host shares it. check_availability true
  // with shares_availability false contradicts the consent, so the row is refused and neither flag
  // is corrected.
  if (check_availability && !shares_availability) return undefined
  if (!isAbsent(availability_schedule_id) && !isText(availability_schedule_id)) return undefined
  return {
    host_key,
    invited_email,
    cohost_status,
    check_availability,
    shares_availability,
    relationship,
    availability_schedule_id: availability_schedule_id ?? null,
  }
}

/**
 * Combines both parts of a row. The caller says whether consent fields are expected, and a row of
 * the other kind is refused, so one list cannot mix hosts with and without known consent.
 */
const hostFromApi = (value: unknown, isFirst: boolean, withCohost: boolean): SchedulingHost | undefined => {
  if (!isRecord(value) || isProjected(value) !== withCohost) return undefined
  const host = legacyHostFromApi(value, isFirst)
  if (!withCohost) return host
  const cohost = cohostFromApi(value)
  return host && cohost && { ...host, cohost }
}

/** Reads the only host of an answer. */
export const schedulingCohostFromApi = (value: unknown): SchedulingCohostingItem['myRow'] | undefined => {
  // The row stands alone, so it is read as a first row, which also lets it have an empty calendar
  // under the conditions for first rows. Consent fields are required: a row of an older server
  // gives undefined.
  const host = hostFromApi(value, true, true)
  return host?.cohost && { ...host, cohost: host.cohost }
}

/**
 * The first row decides which kind of row all the others must be. After that come the checks
 * across rows: nobody appears twice, and the owner is first and has joined. An empty list is
 * readable and stays empty.
 */
export const schedulingHostsFromApi = (value: unknown): readonly SchedulingHost[] | undefined => {
  if (!Array.isArray(value)) return undefined
  const withCohosts = isRecord(value[0]) && isProjected(value[0])
  const hosts = readAll(value, (row, index) => hostFromApi(row, index === 0, withCohosts))
  if (!hosts || !areAllDifferent(hosts.flatMap(identitiesOf))) return undefined
  // Demands the owner at index 0 and nowhere else. For a co-host list of external then owner,
  // index 0 compares false with true and the list is refused; a second owner at index 1 fails the
  // same way. Rows without consent fields pass, because they do not say who the owner is.
  const isOwnerFirst = hosts.every(
    ({ cohost }, index) => !cohost || (cohost.relationship === 'owner') === (index === 0),
  )
  const owner = hosts[0]?.cohost
  return isOwnerFirst && (!owner || owner.cohost_status === 'joined') ? hosts : undefined
}

const readAll = <Item>(
  list: readonly unknown[],
  read: (value: unknown, index: number) => Item | undefined,
): readonly Item[] | undefined => {
  // Unreadable rows vanish here, and the shorter length then gives them away: three rows with one
  // unreadable leave two items, so the result is undefined. The reader must not return an array as
  // its item, because flatMap would spread it and spoil the count.
  const items = list.flatMap((value, index) => read(value, index) ?? [])
  return items.length === list.length ? items : undefined
}

const areAllDifferent = (values: readonly string[]): boolean => new Set(values).size === values.length

/** All ids of one person. For somebody without an account the address is also the id, and counts once. */
const identitiesOf = ({ dorov_id, cohost }: SchedulingHost): readonly string[] => {
  const identities = new Set([dorov_id])
  if (cohost) identities.add(`key:${cohost.host_key}`)
  if (cohost?.invited_email.trim()) identities.add(`email:${foldAddress(cohost.invited_email)}`)
  return [...identities]
}

export const schedulingProblemsFromApi = (value: unknown): readonly SchedulingProblem[] | undefined =>
  Array.isArray(value) ? readAll(value, problemFromApi) : undefined

const problemFromApi = (value: unknown): SchedulingProblem | undefined => {
  if (!isRecord(value)) return undefined
  const code = filledText(value.code)
  const hostKey = filledText(value.host_key)
  // Refusing one problem refuses the whole list, because readAll accepts no gaps.
  if (!code || (!hostKey && PROBLEMS_OF_A_HOST.includes(code))) return undefined
  return omitUndefined({ code, hostKey })
}

/** Reads a list whose rows are independent: one that cannot be read is left out and counted. */
export const schedulingCohostingFromApi = (
  value: unknown,
): Readonly<{ items: readonly SchedulingCohostingItem[]; dropped: number }> | undefined => {
  if (!isRecord(value) || !Array.isArray(value.items)) return undefined
  const items = value.items.flatMap(item => cohostingItemFromApi(item) ?? [])
  // Counted against the raw list, so five rows of which one can be read give dropped 4.
  return { items, dropped: value.items.length - items.length }
}

const cohostingItemFromApi = (value: unknown): SchedulingCohostingItem | undefined => {
  if (!isRecord(value) || !isRecord(value.owner)) return undefined
  const { name, shares_availability: sharesAvailability } = value
  const eventTypeId = filledText(value.event_type_id)
  const durationMinutes = finiteNumber(value.duration_minutes)
  const bookingUrl = filledText(value.booking_url)
  // The owner's own links do not belong in this list, so 'owner' is not accepted here although a
  // host row may carry it.
  const relationship = wordOf(['same_org', 'external'] as const, value.relationship)
  if (!eventTypeId || !isText(name) || durationMinutes === undefined || !bookingUrl || !relationship)
    return undefined

  const { display_name: displayName, avatar_url: avatarUrl } = value.owner
  const dorovId = filledText(value.owner.dorov_id)
  if (!dorovId || !isText(displayName) || !(isAbsent(avatarUrl) || isText(avatarUrl))) return undefined

  const myRow = schedulingCohostFromApi(value.my_row)
  // The server states the relationship and the sharing flag twice, on the item and in my_row. If
  // the two disagree, it is unclear what was agreed to, and the item is dropped.
  if (!myRow || myRow.cohost.relationship !== relationship) return undefined
  if (!isFlag(sharesAvailability) || myRow.cohost.shares_availability !== sharesAvailability) return undefined

  const { owner_cohost_v2, owner_link_active, my_calendar_unreadable, my_schedule_no_calendar } = value
  const flags = [owner_cohost_v2, owner_link_active, my_calendar_unreadable, my_schedule_no_calendar]
  // A missing flag is allowed, but null or any other value that is not a boolean drops the item.
  if (!flags.every(flag => flag === undefined || isFlag(flag))) return undefined
  // Missing flags are treated in two ways: the two about the owner count as true, while the two
  // about the user's own calendar become null, so that "not known" stays different from false.
  return {
    eventTypeId,
    name,
    durationMinutes,
    owner: { dorovId, displayName, avatarUrl: avatarUrl ?? null },
    myRow,
    relationship,
    sharesAvailability,
    bookingUrl,
    // Older servers send neither of these fields.
    ownerCohostV2: owner_cohost_v2 !== false,
    ownerLinkActive: owner_link_active !== false,
    myCalendarUnreadable: isFlag(my_calendar_unreadable) ? my_calendar_unreadable : null,
    myScheduleNoCalendar: isFlag(my_schedule_no_calendar) ? my_schedule_no_calendar : null,
  }
}

export const schedulingCohostLookupFromApi = (value: unknown): SchedulingCohostLookup | undefined => {
  if (!isRecord(value)) return undefined
  const address = foldAddress(filledText(value.address) ?? '')
  const result = wordOf(LOOKUP_RESULTS, value.result)
  if (!address || !result) return undefined
  // For these two results the name is null even if the server sent one. The remaining results,
  // 'same_org' and 'sharing', are refused without a name.
  if (result === 'self' || result === 'other') return { address, result, displayName: null }
  const displayName = filledText(value.display_name)
  return displayName ? { address, result, displayName } : undefined
}

export const schedulingHostInvitesFromApi = (value: unknown): readonly SchedulingHostInvite[] | undefined => {
  if (!isRecord(value) || !Array.isArray(value.invites)) return undefined
  const invites = readAll(value.invites, schedulingHostInviteFromApi)
  // Ids must be unique within the list; a repeated one refuses all invitations, just as an
  // unreadable one does.
  return invites && areAllDifferent(invites.map(({ id }) => id)) ? invites : undefined
}

export const schedulingHostInviteFromApi = (value: unknown): SchedulingHostInvite | undefined => {
  if (!isRecord(value)) return undefined
  const { event_type_name, owner_display_name, invited_at, responded_at } = value
  const id = filledText(value.id)
  const dorov_id = filledText(value.dorov_id)
  const event_type_id = filledText(value.event_type_id)
  const owner_dorov_id = filledText(value.owner_dorov_id)
  const role = wordOf(ROLES, value.role)
  const status = wordOf(STATUSES, value.status)
  if (!id || !dorov_id || !event_type_id || !owner_dorov_id || !role || !status) return undefined
  if (!isText(event_type_name) || !isText(owner_display_name)) return undefined
  // Stricter than for host rows: responded_at must be present, as null or as a date. A missing
  // field refuses the invitation.
  if (!isDateTime(invited_at) || !(responded_at === null || isDateTime(responded_at))) return undefined
  return {
    id,
    dorov_id,
    event_type_id,
    owner_dorov_id,
    event_type_name,
    owner_display_name,
    role,
    status,
    invited_at,
    responded_at,
  }
}

export const schedulingHostRemovalFromApi = (value: unknown): SchedulingHostRemoval | undefined => {
  if (!isRecord(value)) return undefined
  const { host_key, had_grant } = value
  const event_type_id = filledText(value.event_type_id)
  const host_dorov_id = filledText(value.host_dorov_id)
  if (!event_type_id || !host_dorov_id) return undefined
  // Missing is fine, but a host_key that is present must be filled text. The same holds for
  // had_grant, where null is refused and only a boolean or no field at all passes.
  if (host_key !== undefined && !filledText(host_key)) return undefined
  if (had_grant !== undefined && !isFlag(had_grant)) return undefined
  return omitUndefined({ event_type_id, host_dorov_id, host_key: filledText(host_key), had_grant })
}
