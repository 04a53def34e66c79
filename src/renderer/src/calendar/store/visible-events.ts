// Which calendars are shown, what that asks of the server, and which of the loaded events the views may draw.

import { isSubscribedCalendarSource } from '#shared/calendar/constants.ts'
import {
  calendarPrefKey,
  dedupeEventsBySourceId,
  isPrimaryCalendarAlias,
} from '#shared/calendar/event-identity.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import type { CalendarEntry } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent, CalendarEventListParams } from '#shared/types/calendar-event.ts'

/** The user's choices by `calendarPrefKey`. */
type Choices = ReadonlyMap<string, boolean>

export const isCalendarShown = (calendar: CalendarEntry, choices: Choices): boolean => {
  const choice = choices.get(calendarPrefKey(calendar.accountId, calendar.id))
  // The server keeps that of a subscription. One that an earlier version left on the device could not be undone.
  return choice === undefined || isOfSubscription(calendar) ? isShownAtFirst(calendar) : choice
}

/** A colleague's calendar that the provider shows stays hidden until the user wants it here too. */
const isShownAtFirst = ({ isPrimary, isSelected, isActuallyOwned, platform }: CalendarEntry): boolean =>
  isPrimary || (isSelected === true && (isActuallyOwned === true || isSubscribedCalendarSource(platform)))

/**
 * Empty when the calendars cannot be named: then the server answers with those of all accounts. Both forms are needed,
 * because only the ids narrow the calendars of IMAP mailboxes.
 */
export const selectFetchCalendars = (
  roster: readonly CalendarEntry[],
  choices: Choices,
  disabledAccountIds: ReadonlySet<string> = new Set(),
): Pick<CalendarEventListParams, 'calendarIds' | 'calendarScopes'> => {
  const shown = roster.filter(
    calendar =>
      isCalendarShown(calendar, choices) &&
      (isOfSomebodyElse(calendar) || !disabledAccountIds.has(calendar.accountId)),
  )
  if (shown.length === 0 || roster.some(({ id }) => isPrimaryCalendarAlias(id))) return {}
  return {
    calendarIds: [...new Set(shown.map(({ id }) => id))],
    calendarScopes: shown.map(({ accountId, id }) => ({ accountId, calendarId: id })),
  }
}

/** An IMAP mailbox has its calendar with the account, and is none. */
export const isOfSubscription = ({
  platform,
  accountId,
}: Pick<CalendarEntry, 'platform' | 'accountId'>): boolean =>
  isSubscribedCalendarSource(platform) && !isImapAccountId(accountId)

/** It shows its events although the account through which it is read is switched off. */
export const isOfSomebodyElse = ({ isActuallyOwned }: CalendarEntry): boolean => isActuallyOwned === false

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
  // A choice counts also before the list of calendars is there, or when it cannot be loaded.
  const isShown = new Map([
    ...choices,
    ...roster.map(
      calendar =>
        [calendarPrefKey(calendar.accountId, calendar.id), isCalendarShown(calendar, choices)] as const,
    ),
  ])
  const overlays = new Set(
    roster
      .filter(calendar => isOfSomebodyElse(calendar) && isCalendarShown(calendar, choices))
      .map(({ accountId, id }) => calendarPrefKey(accountId, id)),
  )
  const primaryIds = new Map(
    roster.filter(({ isPrimary }) => isPrimary).map(({ accountId, id }) => [accountId, id]),
  )

  const isAccountShown = ({ source, accountId = '', calendarId }: CalendarEvent): boolean =>
    !enabledAccountIds ||
    enabledAccountIds.has(accountId) ||
    isOfSubscription({ platform: source, accountId }) ||
    (Boolean(accountId && calendarId) && overlays.has(calendarPrefKey(accountId, calendarId ?? '')))

  const isInMainCalendar = ({ accountId = '', calendarId = '' }: CalendarEvent): boolean =>
    !calendarId || isPrimaryCalendarAlias(calendarId) || primaryIds.get(accountId) === calendarId

  const isHidden = (event: CalendarEvent): boolean => {
    const { accountId = '', calendarId = '' } = event
    const rosterId = isInMainCalendar(event) ? (primaryIds.get(accountId) ?? calendarId) : calendarId
    return isShown.get(calendarPrefKey(accountId, rosterId)) === false
  }

  // A meeting comes with its copies in all calendars, since only here is known which of them show.
  const shown = events.filter(
    event => event.myResponseStatus !== 'declined' && isAccountShown(event) && !isHidden(event),
  )
  // That of a colleague's calendar has neither the user's answer nor their rights. Whoever invites another mailbox of
  // their own can change the meeting only where they host it.
  const own = shown.filter(isInMainCalendar)
  const hosted = own.filter(({ isOrganizer }) => isOrganizer)
  const chosen = new Set(dedupeEventsBySourceId([...hosted, ...own, ...shown]))
  return [...new Set(shown)].filter(event => chosen.has(event))
}
