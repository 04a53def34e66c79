// What a pane of the calendar says about itself, beside its events or in their place.

import type { CalendarConnectionStatus } from '#shared/types/calendar-accounts.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'

type CalendarState = Readonly<{
  connection: CalendarConnectionStatus
  hasFetchedConnection: boolean
  hasFetchedSubscriptions: boolean
  sourcesConnected: boolean
  events: readonly CalendarEvent[]
  isLoading: boolean
  isRefreshing: boolean
  errorMessage: string | null
}>

type Provider = 'google' | 'outlook'

export const blockedProviders = ({ google, outlook }: CalendarConnectionStatus): readonly Provider[] =>
  Object.entries({ google, outlook }).flatMap(([provider, { connectionState }]) =>
    connectionState === 'blocked_by_org_policy' ? (provider as Provider) : [],
  )

/** In place of the events. */
export const paneCover = (calendar: CalendarState): 'connect' | 'blocked' | 'failed' | null => {
  const { connection, hasFetchedConnection, hasFetchedSubscriptions, sourcesConnected } = calendar
  const isKnown = hasFetchedConnection && hasFetchedSubscriptions
  if (isKnown && !connection.anyConnected && !sourcesConnected)
    return blockedProviders(connection).length > 0 ? 'blocked' : 'connect'
  return calendar.errorMessage !== null && calendar.events.length === 0 ? 'failed' : null
}

/** Below the events, while nothing covers them. */
export const paneLine = ({
  events,
  isLoading,
  isRefreshing,
  errorMessage,
}: CalendarState): 'loading' | 'refreshing' | 'refreshFailed' | null => {
  if (isLoading) return 'loading'
  if (isRefreshing) return 'refreshing'
  return errorMessage !== null && events.length > 0 ? 'refreshFailed' : null
}
