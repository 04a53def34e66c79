// The calendars in which a new event can be created, and the choice among them.

import { watch } from 'vue'
import { accountDisplayEmail } from '#shared/mail/account-ids.ts'
import type { Account } from '#shared/types/account.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import { type WritableCalDavCalendar, writableCalDavCalendars } from '../caldav-calendars.ts'
import { trackCard } from '../card-telemetry.ts'
import { type Card, isCreate, platformOf, targetCalDavCalendar } from './card-mode.ts'
import { canAddMeeting } from './confirm-rules.ts'
import { useSavedPermissions } from './guest-rules.ts'
import { isOutOfOffice } from './out-of-office.ts'

export type TargetOption = Readonly<{
  /**
   * Read back by pickTarget, so both have to agree on its form.
   */
  key: string
  label: string
  /** The label while the menu is closed. */
  closedLabel: string
  disabled?: boolean
}>
export type TargetGroup = Readonly<{ key: string; heading: string; options: readonly TargetOption[] }>

const ACCOUNT_PREFIX = 'account:'
const CALDAV_PREFIX = 'caldav:'

/**
 * An empty calendar id stands for the account's default calendar: account:gmail-a| is the default,
 * account:gmail-a|team a further one.
 */
const accountKey = (accountId: string, calendarId = ''): string =>
  `${ACCOUNT_PREFIX}${accountId}|${calendarId}`
const withOwner = (name: string, owner: string): string => `${name} (${owner})`

/** Reloads the calendars, and records whether those of the accounts could be listed. */
export const refreshCreationTargets = async ({ state, calendar }: Card): Promise<void> => {
  // Not awaited, because the roster state below concerns only the calendars of the accounts.
  void calendar.refreshCalendarSources()
  // Has to be read before the refresh starts. If this refresh was not applied but the number has
  // risen meanwhile, another fetch has delivered the list, and it counts as known.
  const appliedBefore = calendar.providerCalendarsLastAppliedFetchId
  const isApplied = await calendar.refreshProviderCalendars()
  const isKnown = isApplied || calendar.providerCalendarsLastAppliedFetchId > appliedBefore
  state.calendarRoster = isKnown ? 'ready' : 'failed'
}

/**
 * Absences are the only events that need support from the calendar, so ordinary events pass
 * without a question.
 */
const isCapable = (card: Card, id: string): boolean =>
  !isOutOfOffice(card) || card.calendar.outOfOfficeCapability(id) !== null

export const targetGroups = (card: Card): readonly TargetGroup[] => {
  if (!isCreate(card)) return []
  const accounts = card.state.accounts.filter(({ id }) => isCapable(card, id))
  const calendars = writableCalDavCalendars(card.calendar.calendarSources).filter(({ sourceId }) =>
    isCapable(card, sourceId),
  )
  // Groups appear in the order in which their sources are first met. No group is empty, so its
  // first calendar can supply the heading.
  const bySource = Map.groupBy(calendars, ({ sourceId }) => sourceId)
  return [
    ...accounts.map(account => accountGroup(card, account)),
    ...[...bySource].map(([sourceId, listed]) => ({
      key: `${CALDAV_PREFIX}source:${sourceId}`,
      heading: listed[0]?.owner ?? '',
      options: listed.map(calDavOption),
    })),
  ]
}

const calDavOption = ({ calendarId, name, owner }: WritableCalDavCalendar): TargetOption => ({
  key: `${CALDAV_PREFIX}${calendarId}`,
  label: name,
  closedLabel: withOwner(name, owner),
})

const accountGroup = (card: Card, account: Account): TargetGroup => {
  const { state, calendar } = card
  const address = accountDisplayEmail(account)
  const listed = calendar.providerCalendars.filter(
    ({ accountId, platform }) => accountId === account.id && platform !== 'caldav' && platform !== 'ics',
  )
  // Further calendars are offered only if each entry came from the provider; an entry without a
  // status counts as such. The length is checked because every is true for an empty list.
  const isVerified =
    state.calendarRoster === 'ready' &&
    listed.length > 0 &&
    listed.every(({ enumerationStatus = 'provider' }) => enumerationStatus === 'provider')
  const primary = listed.find(({ isPrimary }) => isPrimary)
  // The default calendar can be chosen by its own id or by an empty one. Its option takes on the
  // form that the state holds, so that chosenTargetKey finds it: with main as primary and as
  // target, the key ends in |main, otherwise in a bare bar.
  const isPrimaryChosen = state.account?.id === account.id && state.targetCalendarId === primary?.id
  const others = isVerified && !isOutOfOffice(card) ? listed.filter(isFurtherTarget) : []
  return {
    key: `${ACCOUNT_PREFIX}${account.id}`,
    heading: address,
    options: [
      {
        key: accountKey(account.id, isPrimaryChosen ? primary?.id : ''),
        label: primary?.name || address,
        closedLabel: defaultTargetLabel(address, primary),
        disabled: primary?.canCreate === false,
      },
      ...others.map(({ id, name }) => ({
        key: accountKey(account.id, id),
        label: name,
        closedLabel: withOwner(name, address),
      })),
    ],
  }
}

/**
 * An unknown permission excludes a further calendar, while the default option is disabled only by
 * an explicit false.
 */
const isFurtherTarget = ({ isPrimary, canCreate }: CalendarEntry): boolean => !isPrimary && canCreate === true

/**
 * A default calendar can bear the address as its name; the comparison avoids showing the address
 * twice.
 */
const defaultTargetLabel = (address: string, primary: Pick<CalendarEntry, 'name'> | undefined): string =>
  primary?.name && primary.name.toLowerCase() !== address.toLowerCase()
    ? withOwner(primary.name, address)
    : address

export const chosenTargetKey = (card: Card): string => {
  const { account, targetCalendarId } = card.state
  const calDav = targetCalDavCalendar(card)
  // Comes before the account, which stays in the state when a CalDAV calendar is chosen.
  if (calDav) return `${CALDAV_PREFIX}${calDav.calendarId}`
  return account ? accountKey(account.id, targetCalendarId) : ''
}

/** The label of the chosen calendar, even if it is in no list, for example because the lists are still loading. */
export const chosenTargetLabel = (card: Card): string => {
  const { account, targetCalendarId, isAccountLookupDone } = card.state
  const { calendarSourcesLoading, calendarSourcesLoaded } = card.calendar
  const options = targetGroups(card).flatMap(group => group.options)
  const chosen = options.find(({ key }) => key === chosenTargetKey(card))
  if (chosen) return chosen.closedLabel
  if (!account) {
    const isNameAwaited = !isAccountLookupDone || (calendarSourcesLoading && !calendarSourcesLoaded)
    // The calendar may have been deleted on its server. Without a label, the user could choose no other.
    return !isNameAwaited && options.length > 0 ? targetCalendarId : ''
  }
  // A calendar without an entry is shown by its id. If that is empty too, only the address
  // remains.
  const { name = targetCalendarId } = card.calendar.calendarEntryFor(account.id, targetCalendarId) ?? {}
  return defaultTargetLabel(accountDisplayEmail(account), { name })
}

/** Chooses the first subscribed calendar if the user has no account with a calendar. */
export const useFirstCalDavTarget = (card: Card): void => {
  const { state, calendar } = card
  const findCalendar = (): string | undefined => {
    // Before the lookup is done, a missing account says nothing about whether the user has one.
    const isNothingChosen = state.isAccountLookupDone && !state.account && !state.targetCalendarId
    if (!isCreate(card) || !isNothingChosen) return undefined
    return writableCalDavCalendars(calendar.calendarSources)[0]?.calendarId
  }
  watch(findCalendar, calendarId => {
    // Setting the target makes findCalendar return undefined, which triggers the watcher again;
    // the check keeps that run from clearing the choice.
    if (calendarId) state.targetCalendarId = calendarId
  })
}

/**
 * Switches off a proposed online meeting for CalDAV calendars: their servers cannot add one, and the card has no
 * switch there.
 */
export const useNoMeetingOnCalDav = (card: Card): void => {
  const { state } = card
  const isImpossible = () => state.edited.addOnlineMeeting && targetCalDavCalendar(card) !== undefined
  const withdraw = (isProposed: boolean): void => {
    if (!isProposed) return
    state.edited.addOnlineMeeting = false
    // The baseline changes along with the field, so the withdrawal does not count as an edit by
    // the user.
    state.baseline = { ...state.baseline, addOnlineMeeting: false }
  }
  // Runs at once as well, since a proposal can name both a CalDAV calendar and a meeting when it
  // opens.
  watch(isImpossible, withdraw, { immediate: true })
}

/** Whether the chosen calendar still exists. It can disappear while the card is open. */
export const isTargetAvailable = (card: Card): boolean => {
  const { calendarRoster, targetCalendarId, account } = card.state
  if (!isCreate(card) || !targetCalendarId || targetCalDavCalendar(card)) return true
  // Without a usable list, nothing proves that the calendar is gone, so creating stays possible.
  if (calendarRoster !== 'ready') return true
  const listed = card.calendar.providerCalendars.filter(({ accountId }) => accountId === account?.id)
  // An empty list means that the account's provider could not be asked.
  return listed.length > 0 ? listed.some(({ id }) => id === targetCalendarId) : Boolean(account)
}

/**
 * Applies a key from the menu, then resets what belonged to the previous account. A key with an
 * unknown account returns before anything is changed.
 */
export const pickTarget = (card: Card, key: string): void => {
  const { state } = card
  const { edited } = state
  // Read before the state changes. A CalDAV target counts as no account, so returning from it to
  // the same account resets and reloads as well.
  const accountBefore = targetCalDavCalendar(card) ? undefined : state.account?.id
  const isCalDav = key.startsWith(CALDAV_PREFIX)
  if (isCalDav) state.targetCalendarId = key.slice(CALDAV_PREFIX.length)
  else {
    // The last bar separates the two ids, so an account id may contain a bar but a calendar id may
    // not.
    const bar = key.lastIndexOf('|')
    const accountId = key.slice(ACCOUNT_PREFIX.length, bar)
    const account = state.accounts.find(({ id }) => id === accountId)
    if (!key.startsWith(ACCOUNT_PREFIX) || !account) return
    state.account = account
    state.targetCalendarId = key.slice(bar + 1)
  }
  state.isTargetPicked = true
  // An explicit choice replaces the calendar remembered from before an absence, so leaving the
  // absence does not undo it.
  state.targetBeforeAway = null
  // Moving between calendars of one account skips this block and keeps the meeting, colour and
  // permissions.
  if (isCalDav || state.account?.id !== accountBefore) {
    edited.onlineMeetingProvider = ''
    // Depends on the target set above: canAddMeeting has to judge the new calendar, not the one
    // just left.
    if (!canAddMeeting(card)) edited.addOnlineMeeting = false
    // The same colour number means another colour in another account.
    edited.eventColorId = null
    useSavedPermissions(card)
  }
  trackCard('calendar_create_target_changed', {
    platform: platformOf(card),
    target: isOutOfOffice(card) ? 'out_of_office' : 'event',
    calendar: isCalDav ? 'caldav' : state.targetCalendarId ? 'calendar' : 'default',
    account_count: state.accounts.length,
  })
}
