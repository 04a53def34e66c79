import type { CalendarApiService } from '#main/calendar/api/calendar-api.ts'
import { ImapCalendarSessionChangedError } from '#main/calendar/api/errors.ts'
import type { CalendarConnectionCacheStore } from '#main/calendar/cache/connection-cache.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { userIdOf } from '#main/session/auth-context.ts'
import type { AuthService } from '#main/session/auth-service.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import type { CalendarConnectionStatus } from '#shared/types/calendar-accounts.ts'

type CalendarConnectionServices = Readonly<{
  auth: Pick<AuthService, 'getSession'>
  calendarApi: Pick<CalendarApiService, 'getConnectionStatus'>
  connectionCache: CalendarConnectionCacheStore
  sendToAllWindows: SendToAllWindows
}>

export type CalendarConnection = ReturnType<typeof createCalendarConnection>

/**
 * Reports whether any calendar is connected: returns the last known status at once, and sends the new one as an event.
 */
export const createCalendarConnection = (services: CalendarConnectionServices) => {
  const { auth, calendarApi, connectionCache, sendToAllWindows } = services
  const currentUserId = (): string | undefined => {
    const session = auth.getSession()
    return (session && userIdOf(session)) || undefined
  }

  let probesStarted = 0
  let latest:
    | Readonly<{ probe: number; userId: string | undefined; status: CalendarConnectionStatus }>
    | undefined

  const probe = async (): Promise<CalendarConnectionStatus> => {
    const userId = currentUserId()
    const started = ++probesStarted
    const status = await calendarApi.getConnectionStatus()
    if (currentUserId() !== userId) throw new ImapCalendarSessionChangedError()
    // A newer request has already returned, after the user has connected or removed a calendar.
    if (latest && latest.userId === userId && latest.probe > started) return latest.status
    latest = { probe: started, userId, status }
    if (userId) connectionCache.save(userId, status)
    sendToAllWindows('calendar', 'onConnectionUpdated', status)
    return status
  }

  const noteFailure = (words: string, error: unknown): void =>
    getLogger('main').warn(`[Bridge] calendarConnectionStatus ${words} failed`, { reason: error })

  return {
    async readFresh(): Promise<CalendarConnectionStatus> {
      try {
        return await probe()
      } catch (error) {
        noteFailure('force-refresh', error)
        throw error
      }
    },
    /** Null when the status of the user is not known yet. */
    readCached(): CalendarConnectionStatus | null {
      const userId = currentUserId()
      // The newest status may not have been written to the file yet.
      const known = latest?.userId === userId ? latest : undefined
      const stored = userId ? (known ?? connectionCache.load(userId)) : null
      probe().catch((error: unknown) => noteFailure('refresh', error))
      return stored?.status ?? null
    },
  }
}
