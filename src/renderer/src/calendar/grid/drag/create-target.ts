// With what the card for a new event opens: in which account the event will be, and who is invited at first.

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

/** The first that can take an event without the user's help. */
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
  /** Nobody is invited whom the user does not see. */
  const attendees = computed(() =>
    isCalendarCollabVisible()
      ? checkedColleagueAttendees(
          calendar.colleagueOverlays,
          calendar.knownAccounts.flatMap(selfIdentityAddresses),
        )
      : [],
  )

  /** An empty list means nothing before the server has been asked. */
  const areSourcesKnown = computed(
    () => calendar.calendarSourcesLoaded || (calendar.hasFetchedSubscriptions && !calendar.sourcesConnected),
  )

  /** The same for the user's mailboxes: without any, only the answer about their connection tells. */
  const areAccountsKnown = computed(
    () =>
      calendar.knownAccounts.length > 0 ||
      (calendar.hasFetchedConnection && !calendar.connection.anyConnected),
  )

  return {
    /** Null when no account can take an event. A calendar on a server of its own may still do. */
    accountId,
    /** It is known that nothing can take an event. */
    isMissing: computed(
      () =>
        accountId.value === null &&
        areAccountsKnown.value &&
        areSourcesKnown.value &&
        writableCalDavCalendars(calendar.calendarSources).length === 0,
    ),
    /** At the next full hour: of today, or of the chosen day when other days are on screen. */
    seedForNow(): QorcalAction {
      const seed = emptyQorcalEventForCreate(calendar.referenceTz, accountId.value, attendees.value)
      const { viewMode, todayIndex, weekDays, plannerDateOffset } = calendar
      const chosen = viewMode === 'week' && todayIndex < 0 ? weekDays[plannerDateOffset] : undefined
      if (!chosen) return seed
      const day = dayFrom(chosen.year, chosen.month, chosen.dayNum)
      const onDay = (time: string | null | undefined): string => `${day}${time?.slice(10)}`
      return { ...seed, startTime: onDay(seed.startTime), endTime: onDay(seed.endTime) }
    },
    /** Clock times in the reference zone, such as "2024-05-06T09:30". */
    seedForRange: (start: string, end: string): QorcalAction =>
      createSeed(start, end, calendar.referenceTz, accountId.value, attendees.value),
  }
}
