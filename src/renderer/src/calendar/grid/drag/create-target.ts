// What the card for a new event starts with: its account, its first guests and its time.

import { computed } from 'vue'
import { accountNeedsAttention, mailProviderForAccount } from '#renderer/mail/account-rules.ts'
import type { QorcalAction } from '#shared/agent/calendar-action-file.ts'
import { selfIdentityAddresses } from '#shared/mail/identities.ts'
import type { Account } from '#shared/types/account.ts'
import { isCalendarCollabVisible } from '../../collaboration-gate.ts'
import { dayFrom } from '../../days.ts'
import { writableCalDavCalendars } from '../../editor/caldav-calendars.ts'
import { checkedColleagueAttendees, createSeed, emptyQorcalEventForCreate } from '../../editor/seeds.ts'
import { useCalendar } from '../../store/use-calendar.ts'

/** The first account that can take an event without further action of the user. */
export const createAccountIdOf = (
  accounts: readonly Account[],
  disabledIds: ReadonlySet<string>,
): string | null =>
  accounts.find(
    account =>
      mailProviderForAccount(account) !== null &&
      !account.isShared &&
      !accountNeedsAttention(account) &&
      account.hasCalendarScope &&
      !disabledIds.has(account.id),
  )?.id ?? null

export const useCreateTarget = () => {
  const calendar = useCalendar()
  const accountId = computed(() => createAccountIdOf(calendar.knownAccounts, calendar.disabledAccountIds))
  /** Colleagues whose calendars are shown are invited, but only if the user can see colleagues at all. */
  const attendees = computed(() =>
    isCalendarCollabVisible()
      ? checkedColleagueAttendees(
          calendar.colleagueOverlays,
          calendar.knownAccounts.flatMap(selfIdentityAddresses),
        )
      : [],
  )

  /** Before the server has answered, an empty list of subscriptions does not mean that there are none. */
  const areSourcesKnown = computed(
    () => calendar.calendarSourcesLoaded || (calendar.hasFetchedSubscriptions && !calendar.sourcesConnected),
  )

  /** Likewise for the user's mailboxes: if there are none, only the connection status says whether that is final. */
  const areAccountsKnown = computed(
    () =>
      calendar.knownAccounts.length > 0 ||
      (calendar.hasFetchedConnection && !calendar.connection.anyConnected),
  )

  return {
    /** Null when no account can take an event. A calendar on a CalDAV server may still do so. */
    accountId,
    /** It is certain that nothing can take an event. */
    isMissing: computed(
      () =>
        accountId.value === null &&
        areAccountsKnown.value &&
        areSourcesKnown.value &&
        writableCalDavCalendars(calendar.calendarSources).length === 0,
    ),
    /** A new event at the next full hour: today, or on the selected day when today is not on screen. */
    seedForNow(): QorcalAction {
      const seed = emptyQorcalEventForCreate(calendar.referenceTz, accountId.value, attendees.value)
      const { viewMode, todayIndex, weekDays, plannerDateOffset } = calendar
      const chosen = viewMode === 'week' && todayIndex < 0 ? weekDays[plannerDateOffset] : undefined
      if (!chosen) return seed
      const day = dayFrom(chosen.year, chosen.month, chosen.dayNum)
      const onDay = (time: string | null | undefined): string => `${day}${time?.slice(10)}`
      return { ...seed, startTime: onDay(seed.startTime), endTime: onDay(seed.endTime) }
    },
    /** The times are local to the reference zone, such as "2024-05-06T09:30". */
    seedForRange: (start: string, end: string): QorcalAction =>
      createSeed(start, end, calendar.referenceTz, accountId.value, attendees.value),
  }
}
