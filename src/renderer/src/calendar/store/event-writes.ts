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

/** With the newest `etag` that the event is known to have, also when this write was refused. */
type Write = Readonly<{ answer: Answer; etag: string | undefined }>

const SIGNED_OUT: Answer = { success: false, error: { message: 'signed out', code: 'signed_out' } }

export const eventWrites = ({ user, actions }: CalendarContext<'forgetConfirmedEvents'>) => {
  const running = new Map<string, Promise<Write>>()

  return {
    async writeEvent(event: CalendarEvent, change: EventWrite): Promise<Answer> {
      const { id: eventId, source: platform, calendarId, accountEmail } = event
      const key = calendarEventKey(event)
      const isSameUser = user.fence()
      const earlier = running.get(key)

      const send = async (): Promise<Write> => {
        const newerEtag = (await earlier)?.etag
        if (!isSameUser()) return { answer: SIGNED_OUT, etag: undefined }
        const etag = change.etag && (newerEtag ?? change.etag)
        const answer = await callMain(main =>
          main.calendar?.updateEvent({ eventId, platform, calendarId, accountEmail, ...change, etag }),
        )
        return { answer, etag: answer.success ? answer.data.event?.etag : newerEtag }
      }
      const write = send()
      running.set(key, write)
      const { answer } = await write
      if (running.get(key) === write) running.delete(key)
      const reachesOthers = (change.editScope ?? 'single') !== 'single'
      const series = seriesKeyOf(event)
      if (answer.success && reachesOthers && series && isSameUser())
        actions.forgetConfirmedEvents(other => seriesKeyOf(other) === series)
      return answer
    },
  }
}
