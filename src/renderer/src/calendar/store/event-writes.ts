// Changes of one event reach the server one after the other: each needs the `etag` with which the last was answered, or
// it is refused as if somebody else had changed the event.

import { callMain } from '#renderer/core/bridge.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent, CalendarMutationResult, GetEventParams } from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { listFingerprint } from '../editor/host/event-fingerprints.ts'
import type { CalendarContext } from './context.ts'
import { seriesKeyOf } from './series-key.ts'
import type { EventWrite } from './shared-actions.ts'

type Answer = IpcResult<CalendarMutationResult>

/** With the newest `etag` that the event is known to have, also when the server has refused the change. */
type Change = Readonly<{ etag: string | undefined }>

const SIGNED_OUT = { success: false, error: { message: 'signed out', code: 'signed_out' } } as const

export const eventWrites = ({
  user,
  actions,
}: CalendarContext<'fetchEvents' | 'forgetConfirmedEvents' | 'mergeMutationEvent'>) => {
  const running = new Map<string, Promise<Change>>()

  /** `send` gets the `etag` with which the change before it was answered. */
  const sendInOrder = async <Sent extends Change>(
    event: CalendarEvent,
    send: (newerEtag: string | undefined) => Promise<Sent>,
  ): Promise<Sent> => {
    const key = calendarEventKey(event)
    const earlier = running.get(key)
    const start = async () => send((await earlier)?.etag)
    const change = start()
    running.set(key, change)
    const sent = await change
    if (running.get(key) === change) running.delete(key)
    return sent
  }

  const readAnew = async (
    event: CalendarEvent,
    request: Pick<GetEventParams, 'refreshProvider' | 'calendarId'> = {},
  ): Promise<CalendarEvent | null> => {
    // A meeting has one id in all mailboxes of the user, and each copy an `etag` of its own.
    const { id: eventId, source: platform, accountEmail } = event
    const answer = await callMain(main =>
      main.calendar?.getEvent({ eventId, platform, accountEmail, ...request }),
    )
    return answer.success ? answer.data : null
  }

  return {
    async writeEvent(event: CalendarEvent, change: EventWrite): Promise<Answer> {
      const { id: eventId, source: platform, calendarId, accountEmail } = event
      const isSameUser = user.fence()
      const { answer } = await sendInOrder(event, async newerEtag => {
        if (!isSameUser()) return { answer: SIGNED_OUT, etag: undefined }
        const send = (etag: string | undefined) =>
          callMain(main =>
            main.calendar?.updateEvent({ eventId, platform, calendarId, accountEmail, ...change, etag }),
          )
        const etag = change.etag && (newerEtag ?? change.etag)
        let answer = await send(etag)
        if (etag && isConflict(answer)) {
          // What the server keeps of it can be as old as the list.
          const now = await readAnew(event, { refreshProvider: true, calendarId })
          // A guest has answered since the event was listed, and the user has seen all that counts.
          if (now?.etag && isSameUser() && saysTheSame(now, event)) answer = await send(now.etag)
        }
        return { answer, etag: answer.success ? answer.data.event?.etag : newerEtag }
      })
      const reachesOthers = (change.editScope ?? 'single') !== 'single'
      const series = seriesKeyOf(event)
      if (answer.success && reachesOthers && series && isSameUser())
        actions.forgetConfirmedEvents(other => seriesKeyOf(other) === series)
      return answer
    },

    /**
     * For what the user alone decides: an answer, a proposal, a reminder. The server does not tell what has become of the
     * event, so it is read anew, and its next change waits for that. `readBack` is null when there was nothing to read.
     */
    changeOwnPart<Result>(
      event: CalendarEvent,
      send: (etag: string | undefined) => Promise<IpcResult<Result>>,
    ): Readonly<{ answer: Promise<IpcResult<Result>>; readBack: Promise<CalendarEvent | null> }> {
      const isSameUser = user.fence()
      const { promise: answer, resolve: tellAnswer } = Promise.withResolvers<IpcResult<Result>>()
      const change = sendInOrder(event, async newerEtag => {
        const sent = isSameUser() ? await send(newerEtag ?? event.etag) : SIGNED_OUT
        tellAnswer(sent)
        const read = sent.success ? await readAnew(event) : null
        if (!isSameUser()) return { etag: undefined, read: null }
        if (read) actions.mergeMutationEvent(read)
        // Only its list tells of an event in an IMAP mailbox's calendar.
        else if (sent.success && event.source === 'caldav') void actions.fetchEvents({ quiet: true })
        return { etag: read?.etag ?? newerEtag, read }
      })
      return { answer, readBack: change.then(({ read }) => read) }
    },
  }
}

const isConflict = (answer: Answer): boolean =>
  !answer.success && /(^|_)conflict$/.test(answer.error.code ?? '')

const saysTheSame = (one: CalendarEvent, other: CalendarEvent): boolean => {
  const [first, second] = [one, other].map(({ etag: _, description: __, ...event }) => listFingerprint(event))
  return first === second
}
