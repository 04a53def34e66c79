import type { CalendarSubscription, SubscriptionCalendar } from '#shared/types/calendar-accounts.ts'

export type WritableCalDavCalendar = SubscriptionCalendar &
  Readonly<{
    sourceId: string
    host: string
    /** The calendar's name with the name of its server before it. */
    label: string
    /** Shown in brackets after the calendar. */
    owner: string
  }>

/** The subscribed calendars in which new events can be created. */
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
