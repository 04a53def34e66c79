// Decides which message a pane of the calendar shows in place of its events, or below them.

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

/** The message that covers the pane in place of the events, if any. */
export const paneCover = (calendar: CalendarState): 'connect' | 'blocked' | 'failed' | null => {
  const { connection, hasFetchedConnection, hasFetchedSubscriptions, sourcesConnected } = calendar
  const isKnown = hasFetchedConnection && hasFetchedSubscriptions
  if (isKnown && !connection.anyConnected && !sourcesConnected)
    return blockedProviders(connection).length > 0 ? 'blocked' : 'connect'
  return calendar.errorMessage !== null && calendar.events.length === 0 ? 'failed' : null
}

/** The line below the events, if any. It shows only while no message covers the pane. */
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
