// Whether any calendar is connected, and how to connect one.

import { computed } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import type { CalendarConnectRequest } from '#shared/bridge/calendar.ts'
import type { CalendarConnectionStatus } from '#shared/types/calendar-accounts.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { CalendarContext } from './context.ts'
import type { eventWindow } from './event-window.ts'
import type { roster } from './roster.ts'

const PLATFORMS = ['google', 'outlook'] as const

export const connection = (store: CalendarContext<typeof eventWindow | typeof roster>) => {
  const { user, state, actions } = store

  const applyConnectionStatus = ({ google, outlook, anyConnected }: CalendarConnectionStatus): void => {
    state.connection = { google, outlook, anyConnected }
    state.hasFetchedConnection = true
  }

  /**
   * Reads the connection status. Without `force`, the answer is what the device remembers, and the current status
   * follows as a push.
   */
  const fetchConnection = async ({ force = false } = {}): Promise<void> => {
    const isSameUser = user.fence()
    const answer = await callMain(main => main.calendar?.connectionStatus({ force }))
    if (isSameUser() && answer.success && answer.data) applyConnectionStatus(answer.data)
  }

  const recheckConnection = async (): Promise<void> => {
    const isSameUser = user.fence()
    const wasKnown = state.hasFetchedConnection
    state.hasFetchedConnection = false
    await fetchConnection({ force: true })
    if (!isSameUser()) return
    state.hasFetchedConnection ||= wasKnown
    for (const load of [
      actions.fetchEvents,
      actions.refreshCalendarAccounts,
      actions.refreshProviderCalendars,
    ])
      if (isSameUser()) await load()
  }

  return {
    applyConnectionStatus,
    fetchConnection,
    recheckConnection,
    /** Opens the provider's page in the browser. The result arrives later as a push. */
    connect: (request: 'google' | 'outlook' | CalendarConnectRequest): Promise<IpcResult<true>> =>
      callMain(main => main.calendar?.startConnect(request)),
    platformsNeedingReconnect: computed(() =>
      PLATFORMS.filter(platform => state.connection[platform].connectionState === 'needs_reconnect'),
    ),
  }
}
