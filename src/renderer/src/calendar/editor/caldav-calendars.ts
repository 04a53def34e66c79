import type { CalendarSubscription, SubscriptionCalendar } from '#shared/types/calendar-accounts.ts'

export type WritableCalDavCalendar = SubscriptionCalendar &
  Readonly<{
    sourceId: string
    host: string
    /** With the name of its server before it. */
    label: string
    /** The card shows it in brackets behind the calendar. */
    owner: string
  }>

/** Where new events can be created, in the order of the servers. */
export const writableCalDavCalendars = (
  sources: readonly CalendarSubscription[],
): readonly WritableCalDavCalendar[] =>
  sources
    .filter(
      ({ kind, status, isProviderSubscription }) =>
        kind === 'caldav' && status === 'active' && !isProviderSubscription,
    )
    .flatMap(({ sourceId, host, displayName, username, calendars }) =>
      calendars
        .filter(({ enabled, supportsEvents, canCreate }) => enabled && supportsEvents && canCreate)
        .map(calendar => ({
          ...calendar,
          sourceId,
          host,
          label: `${displayName} · ${calendar.name}`,
          owner: username?.includes('@') ? username : displayName,
        })),
    )
