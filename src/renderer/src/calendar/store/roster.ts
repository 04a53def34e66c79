// The roster: all accounts and calendars whose events can be shown, and which of them the user has chosen.

import { computed } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { calendarPrefKey, isPrimaryCalendarAlias } from '#shared/calendar/event-identity.ts'
import { isRecord, listOf, textOf } from '#shared/outside-values.ts'
import type { CalendarAccount, CalendarEntry } from '#shared/types/calendar-accounts.ts'
import { onStoredElsewhere, readStoredValue, STORED_NAMES, storeValue } from '../stored-values.ts'
import type { CalendarContext } from './context.ts'
import type { pendingChanges } from './pending-changes.ts'
import { isCalendarShown } from './visible-events.ts'

export const roster = (store: CalendarContext<typeof pendingChanges>) => {
  const { user, accounts, state, window, choicesChanged, actions } = store
  let lastCalendarsFetchId = 0
  let [isReadingAccounts, isReadingCalendars] = [false, false]
  let [hasReadAccounts, hasReadCalendars] = [false, false]

  /** Loads the user's choices among accounts and calendars from the device. */
  const readRosterChoices = (): void => {
    state.disabledAccountIds = readDisabledAccounts()
    state.calendarVisibility = readVisibility(STORED_NAMES.visibility)
    state.defaultVisibility = readVisibility(STORED_NAMES.defaultVisibility)
  }
  readRosterChoices()
  // Another window may have changed them: the window of a message shows the calendar in which it has created an event.
  onStoredElsewhere([STORED_NAMES.visibility, STORED_NAMES.disabledAccounts], () => {
    readRosterChoices()
    void choicesChanged.trigger({ quiet: true })
  })

  const refreshCalendarAccounts = async (): Promise<void> => {
    const isNewest = user.fenceLatest('calendarAccounts')
    isReadingAccounts = true
    const answer = await callMain(main => main.calendar?.listAccounts())
    if (!isNewest()) return
    isReadingAccounts = false
    hasReadAccounts = answer.success
    if (!answer.success) return
    state.calendarAccounts = answer.data.accounts
    state.sourcesConnected = answer.data.sourcesConnected
    state.hasFetchedSubscriptions = true
  }

  /** Returns false when it failed or a newer call has overtaken it. */
  const refreshProviderCalendars = async (): Promise<boolean> => {
    const fetchId = ++lastCalendarsFetchId
    const isNewest = user.fenceLatest('providerCalendars')
    isReadingCalendars = true
    const answer = await callMain(main => main.calendar?.listCalendars())
    if (!isNewest()) return false
    isReadingCalendars = false
    hasReadCalendars = answer.success
    if (!answer.success) return false
    state.providerCalendars = answer.data
    state.defaultVisibility = new Map(
      answer.data.map(entry => [
        calendarPrefKey(entry.accountId, entry.id),
        isCalendarShown(entry, new Map()),
      ]),
    )
    storeValue(STORED_NAMES.defaultVisibility, Object.fromEntries(state.defaultVisibility))
    // Events are drawn in the colours of their calendars.
    state.events = actions.applyPendingEventPatches(state.events)
    window.providerCalendarsLastAppliedFetchId = fetchId
    return true
  }

  /** Calendars of the accounts that are missing in the server's list, because their provider could not be asked. */
  const unlistedCalendars = computed((): readonly CalendarEntry[] => {
    const listed = new Set(state.providerCalendars.map(({ accountId }) => accountId))
    return state.calendarAccounts.filter(({ id }) => !listed.has(id)).flatMap(({ calendars }) => calendars)
  })

  /**
   * The calendars of all accounts, including those whose provider cannot be asked at the moment: a request that names
   * calendars returns events of no others. Empty until a list is loaded.
   */
  const knownCalendars = computed((): readonly CalendarEntry[] =>
    state.providerCalendars.length > 0 ? [...state.providerCalendars, ...unlistedCalendars.value] : [],
  )

  /** False when a list could not be read, or one of the providers could not be asked for its part. */
  const isRosterComplete = (): boolean =>
    hasReadAccounts &&
    hasReadCalendars &&
    state.providerCalendars.every(({ enumerationStatus = 'provider' }) => enumerationStatus === 'provider') &&
    unlistedCalendars.value.length === 0

  /** To be called after a change: a list that is being loaded can be older and would undo it. */
  const repeatRunningReads = (): void => {
    if (isReadingAccounts) void refreshCalendarAccounts()
    if (isReadingCalendars) void refreshProviderCalendars()
  }

  const calendarAccountFor = (accountId: string): CalendarAccount | undefined =>
    state.calendarAccounts.find(({ id }) => id === accountId)

  const findListed = (accountId: string, calendarId: string): CalendarEntry | undefined =>
    state.providerCalendars.find(entry => entry.accountId === accountId && entry.id === calendarId)

  const primaryCalendarEntryFor = (accountId: string): CalendarEntry | undefined => {
    const listed = state.providerCalendars.find(entry => entry.accountId === accountId && entry.isPrimary)
    if (listed && !isPrimaryCalendarAlias(listed.id)) return listed
    const { calendars = [] } = calendarAccountFor(accountId) ?? {}
    return calendars.find(({ isPrimary }) => isPrimary) ?? calendars[0] ?? listed
  }

  /** Shows or hides a calendar. Returns whether it is shown now. */
  const toggleCalendar = (calendar: CalendarEntry): boolean => {
    const isShown = !isCalendarShown(calendar, state.calendarVisibility)
    state.calendarVisibility = new Map(state.calendarVisibility).set(
      calendarPrefKey(calendar.accountId, calendar.id),
      isShown,
    )
    storeValue(STORED_NAMES.visibility, Object.fromEntries(state.calendarVisibility))
    if (isShown) void choicesChanged.trigger({})
    return isShown
  }

  const setAccountEnabled = (accountId: string, isEnabled: boolean): void => {
    const disabled = new Set(state.disabledAccountIds)
    if (isEnabled) disabled.delete(accountId)
    else disabled.add(accountId)
    state.disabledAccountIds = disabled
    storeValue(STORED_NAMES.disabledAccounts, [...disabled])
    void choicesChanged.trigger({})
  }

  return {
    readRosterChoices,
    refreshCalendarAccounts,
    refreshProviderCalendars,
    knownCalendars,
    isRosterComplete,
    repeatRunningReads,
    calendarAccountFor,
    calendarEntryFor: (accountId: string, calendarId: string): CalendarEntry | undefined =>
      findListed(accountId, calendarId) ??
      calendarAccountFor(accountId)?.calendars.find(({ id }) => id === calendarId),
    primaryCalendarEntryFor,
    /** Null where out-of-office blocks cannot be created, as for a subscription's id. */
    outOfOfficeCapability: (accountId: string): CalendarAccount['outOfOffice'] =>
      calendarAccountFor(accountId)?.outOfOffice ?? null,
    isCalendarShown: (accountId: string, calendarId: string): boolean => {
      const calendar = findListed(accountId, calendarId)
      return calendar !== undefined && isCalendarShown(calendar, state.calendarVisibility)
    },
    /** Shows or hides a calendar. Returns whether it is shown now, or undefined when it is not in the list. */
    toggleCalendarVisibility(accountId: string, calendarId: string): boolean | undefined {
      const calendar = findListed(accountId, calendarId)
      return calendar && toggleCalendar(calendar)
    },
    toggleCalendar,
    setAccountEnabled,
    knownAccounts: computed(() => accounts.accounts),
    enabledAccountIds: computed(
      (): ReadonlySet<string> =>
        new Set(accounts.accounts.map(({ id }) => id).filter(id => !state.disabledAccountIds.has(id))),
    ),
  }
}

const readDisabledAccounts = (): ReadonlySet<string> => {
  const stored = readStoredValue(STORED_NAMES.disabledAccounts)
  return new Set(
    listOf(stored as readonly unknown[])
      .map(textOf)
      .filter(Boolean),
  )
}

const readVisibility = (name: string): ReadonlyMap<string, boolean> => {
  const stored = readStoredValue(name)
  const choices = isRecord(stored) ? Object.entries(stored) : []
  return new Map(choices.filter((choice): choice is [string, boolean] => typeof choice[1] === 'boolean'))
}
