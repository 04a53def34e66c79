// Decides which calendars are shown, which of them to request from the server, and which of the loaded events the
// views draw.

import { isSubscribedCalendarSource } from '#shared/calendar/constants.ts'
import {
  calendarPrefKey,
  dedupeEventsBySourceId,
  isPrimaryCalendarAlias,
} from '#shared/calendar/event-identity.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent, CalendarEventListParams } from '#shared/types/calendar-event.ts'

/** Whether the user has shown or hidden a calendar, by `calendarPrefKey`. */
type Choices = ReadonlyMap<string, boolean>

export const isCalendarShown = (calendar: CalendarEntry, choices: Choices): boolean => {
  const choice = choices.get(calendarPrefKey(calendar.accountId, calendar.id))
  // For a subscription the server keeps the choice. One that an earlier version left on the device could never be
  // undone.
  return choice === undefined || belongsToSubscription(calendar) ? isShownByDefault(calendar) : choice
}

/**
 * Whether a calendar shows without a choice of the user. A colleague's calendar stays hidden even if the provider
 * shows it.
 */
const isShownByDefault = ({ isPrimary, isSelected, isActuallyOwned, platform }: CalendarEntry): boolean =>
  isPrimary || (isSelected === true && (isActuallyOwned === true || isSubscribedCalendarSource(platform)))

/**
 * The calendars to request events for. Empty when they cannot be named; the server then answers for all accounts. Both
 * fields are needed, because only the ids restrict the calendars of IMAP mailboxes.
 */
export const selectFetchCalendars = (
  roster: readonly CalendarEntry[],
  choices: Choices,
  disabledAccountIds: ReadonlySet<string> = new Set(),
): Pick<CalendarEventListParams, 'calendarIds' | 'calendarScopes'> => {
  const shown = roster.filter(
    calendar =>
      isCalendarShown(calendar, choices) &&
      (belongsToSomebodyElse(calendar) || !disabledAccountIds.has(calendar.accountId)),
  )
  if (shown.length === 0 || roster.some(({ id }) => isPrimaryCalendarAlias(id))) return {}
  return {
    calendarIds: [...new Set(shown.map(({ id }) => id))],
    calendarScopes: shown.map(({ accountId, id }) => ({ accountId, calendarId: id })),
  }
}

/** Whether a calendar belongs to a subscription. The calendar of an IMAP mailbox belongs to its account instead. */
export const belongsToSubscription = ({
  platform,
  accountId,
}: Pick<CalendarEntry, 'platform' | 'accountId'>): boolean =>
  isSubscribedCalendarSource(platform) && !isImapAccountId(accountId)

/**
 * Whether a calendar belongs to somebody else. It then shows even while the account through which it is read is
 * switched off.
 */
export const belongsToSomebodyElse = ({ isActuallyOwned }: CalendarEntry): boolean =>
  isActuallyOwned === false

export type EventFilter = Readonly<{
  roster: readonly CalendarEntry[]
  choices: Choices
  /** Null while the mailboxes are not known. */
  enabledAccountIds: ReadonlySet<string> | null
}>

export const selectVisibleEvents = (
  events: readonly CalendarEvent[],
  { roster, choices, enabledAccountIds }: EventFilter,
): readonly CalendarEvent[] => {
  // The user's choices apply even before the list of calendars is loaded, or when it cannot be loaded.
  const isShown = new Map([
    ...choices,
    ...roster.map(
      calendar =>
        [calendarPrefKey(calendar.accountId, calendar.id), isCalendarShown(calendar, choices)] as const,
    ),
  ])
  const overlays = new Set(
    roster
      .filter(calendar => belongsToSomebodyElse(calendar) && isCalendarShown(calendar, choices))
      .map(({ accountId, id }) => calendarPrefKey(accountId, id)),
  )
  const primaryIds = new Map(
    roster.filter(({ isPrimary }) => isPrimary).map(({ accountId, id }) => [accountId, id]),
  )

  const isAccountShown = ({ source, accountId = '', calendarId }: CalendarEvent): boolean =>
    !enabledAccountIds ||
    enabledAccountIds.has(accountId) ||
    belongsToSubscription({ platform: source, accountId }) ||
    (Boolean(accountId && calendarId) && overlays.has(calendarPrefKey(accountId, calendarId ?? '')))

  const isInMainCalendar = ({ accountId = '', calendarId = '' }: CalendarEvent): boolean =>
    !calendarId || isPrimaryCalendarAlias(calendarId) || primaryIds.get(accountId) === calendarId

  const isHidden = (event: CalendarEvent): boolean => {
    const { accountId = '', calendarId = '' } = event
    const rosterId = isInMainCalendar(event) ? (primaryIds.get(accountId) ?? calendarId) : calendarId
    return isShown.get(calendarPrefKey(accountId, rosterId)) === false
  }

  // A meeting arrives with its copies in all calendars, since only the client knows which of them are shown.
  const shown = events.filter(
    event => event.myResponseStatus !== 'declined' && isAccountShown(event) && !isHidden(event),
  )
  // The copy in a colleague's calendar has neither the user's answer nor the user's rights. And a user who has invited
  // another of their own mailboxes can change the meeting only in the one that hosts it.
  const own = shown.filter(isInMainCalendar)
  const hosted = own.filter(({ isOrganizer }) => isOrganizer)
  const chosen = new Set(dedupeEventsBySourceId([...hosted, ...own, ...shown]))
  return [...new Set(shown)].filter(event => chosen.has(event))
}
