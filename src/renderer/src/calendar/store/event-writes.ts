// Changes of one event reach the server one after the other: each needs the `etag` with which the last was answered, or
// it is refused as if somebody else had changed the event.

import { callMain } from '#renderer/core/bridge.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent, CalendarMutationResult } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import type { CalendarContext } from './context.ts'
import { seriesKeyOf } from './series-key.ts'
import type { EventWrite } from './shared-actions.ts'

type Answer = IpcResult<CalendarMutationResult>

const SIGNED_OUT: Answer = { success: false, error: { message: 'signed out', code: 'signed_out' } }

export const eventWrites = ({ user, actions }: CalendarContext<'forgetConfirmedEvents'>) => {
  const running = new Map<string, Promise<Answer>>()

  return {
    async writeEvent(event: CalendarEvent, change: EventWrite): Promise<Answer> {
      const { id: eventId, source: platform, calendarId, accountEmail } = event
      const key = calendarEventKey(event)
      const isSameUser = user.fence()
      const earlier = running.get(key)

      const send = async (): Promise<Answer> => {
        const before = await earlier
        if (!isSameUser()) return SIGNED_OUT
        const newerEtag = before?.success ? before.data.event?.etag : undefined
        const etag = change.etag && (newerEtag ?? change.etag)
        return callMain(main =>
          main.calendar?.updateEvent({ eventId, platform, calendarId, accountEmail, ...change, etag }),
        )
      }
      const answer = send()
      running.set(key, answer)
      const { success } = await answer
      if (running.get(key) === answer) running.delete(key)
      const reachesOthers = (change.editScope ?? 'single') !== 'single'
      const series = seriesKeyOf(event)
      if (success && reachesOthers && series && isSameUser())
        actions.forgetConfirmedEvents(other => seriesKeyOf(other) === series)
      return answer
    },
  }
}
