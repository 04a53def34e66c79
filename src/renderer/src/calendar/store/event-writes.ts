// Sends the changes of an event to the server one after the other. Each needs the `etag` from the answer to the one
// before, or the server refuses it as if somebody else had changed the event.

import { callMain, listenToMain } from '#renderer/core/bridge.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type {
  CalendarEvent,
  CalendarMutationResult,
  GetEventParams,
  UpdateEventParams,
} from '#shared/types/calendar-event.ts'
import type { IpcResult } from '#shared/types/ipc-result.ts'
import { isConflict } from '../editor/confirm-errors.ts'
import { hasSameDescription, haveSameContent } from '../editor/host/event-fingerprints.ts'
import type { confirmedEvents } from './confirmed-events.ts'
import type { CalendarContext } from './context.ts'
import type { eventWindow } from './event-window.ts'
import type { pendingChanges } from './pending-changes.ts'
import { seriesKeyOf } from './series-key.ts'

type EventWrite = Omit<UpdateEventParams, 'eventId' | 'platform'>

type Answer = IpcResult<CalendarMutationResult>

/**
 * The fields of a change that show whether the answer belongs to it. With an `etag`, the server refuses the change if
 * somebody else was first.
 */
type Asked = Pick<
  { [Field in keyof EventWrite]?: EventWrite[Field] | null },
  'startTime' | 'timezone' | 'etag'
>
type Successors = ReadonlyMap<string, CalendarEvent>

const SIGNED_OUT = { success: false, error: { message: 'signed out', code: 'signed_out' } } as const

export const eventWrites = ({
  user,
  actions,
}: CalendarContext<typeof eventWindow | typeof pendingChanges | typeof confirmedEvents>) => {
  const running = new Map<string, Promise<unknown>>()
  /** The event that resulted from the user's own change, by the event and `etag` before it. */
  const own = user.state(() => ({ successors: new Map<string, CalendarEvent>() as Successors }))

  const newestOwnVersion = (event: CalendarEvent): CalendarEvent => {
    const next = own.successors.get(versionKey(event))
    return next ? newestOwnVersion(next) : event
  }
  const recordOwnChange = (
    event: CalendarEvent,
    changed: CalendarEvent | null | undefined,
    asked: Asked = {},
  ): void => {
    if (!event.etag || !changed?.etag || !isSameOccurrence(event, changed, asked)) return
    const before = newestOwnVersion(event)
    // Somebody else has changed the event too, and that change would be overwritten unseen.
    if (!asked.etag && !(haveSameContent(changed, before) && hasSameDescription(changed, before))) return
    const successors = new Map(own.successors).set(versionKey(before), changed)
    // A server can return to an earlier `etag`. The newest version must have no successor.
    successors.delete(versionKey(changed))
    own.successors = successors
  }

  const sendInOrder = async <Sent>(event: CalendarEvent, send: () => Promise<Sent>): Promise<Sent> => {
    const key = calendarEventKey(event)
    const earlier = running.get(key)
    const start = async () => {
      await earlier
      return send()
    }
    const change = start()
    running.set(key, change)
    const sent = await change
    if (running.get(key) === change) running.delete(key)
    return sent
  }

  // A quit would drop the changes that wait for an earlier one. The main process stops waiting when this takes too
  // long.
  listenToMain(main => main.app?.registerQuitDraftFlush(() => Promise.allSettled(running.values())))

  const readAgain = async (
    event: CalendarEvent,
    request: Pick<GetEventParams, 'refreshProvider' | 'calendarId'> = {},
  ): Promise<CalendarEvent | null> => {
    // The same meeting has one id in all mailboxes of the user, but each copy has an `etag` of its own.
    const { id: eventId, source: platform, accountEmail } = event
    const answer = await callMain(main =>
      main.calendar?.getEvent({ eventId, platform, accountEmail, ...request }),
    )
    return answer.success ? answer.data : null
  }

  const changeInOrder = <Result extends Readonly<{ event?: CalendarEvent }>>(
    event: CalendarEvent,
    asked: Asked,
    send: (now: CalendarEvent) => Promise<IpcResult<Result>>,
  ): Promise<IpcResult<Result>> => {
    const isSameUser = user.fence()
    return sendInOrder(event, async () => {
      if (!isSameUser()) return SIGNED_OUT
      const now = newestOwnVersion(event)
      const answer = await send(now)
      if (answer.success && isSameUser()) recordOwnChange(now, answer.data.event, asked)
      return answer
    })
  }

  return {
    /**
     * The event as the user's own changes have left it. After a series has been moved, its occurrences have other ids.
     */
    newestOwnVersion,

    /**
     * Sends a change that the caller words itself. `send` receives the newest version that the user's own changes have
     * made.
     */
    changeInOrder,

    /**
     * Changes an event. A change with an `etag` is refused if the event is no longer the one that the user has seen.
     */
    async writeEvent(event: CalendarEvent, change: EventWrite): Promise<Answer> {
      const { source: platform, calendarId, accountEmail } = event
      const isSameUser = user.fence()
      const answer = await changeInOrder(event, change, async ({ id: eventId, etag: newestEtag }) => {
        const send = (etag: string | undefined) =>
          callMain(main =>
            main.calendar?.updateEvent({ eventId, platform, calendarId, accountEmail, ...change, etag }),
          )
        const answer = await send(change.etag && newestEtag)
        if (!change.etag || !isConflict(answer)) return answer
        // Without `refreshProvider`, the server's copy can be as old as the list.
        const now = await readAgain({ ...event, id: eventId }, { refreshProvider: true, calendarId })
        // Only a guest's answer is new since the event was listed, so the user has seen everything that matters.
        return now?.etag && isSameUser() && haveSameContent(now, event) ? send(now.etag) : answer
      })
      const reachesOthers = (change.editScope ?? 'single') !== 'single'
      const series = seriesKeyOf(event)
      if (answer.success && reachesOthers && series && isSameUser())
        actions.forgetConfirmedEvents(other => seriesKeyOf(other) === series)
      return answer
    },

    /**
     * Changes what belongs to the user alone: an answer, a proposal or a reminder. The server does not return the
     * changed event, so it is read again, and the next change of this event waits for that. `readBack` is null when
     * there was nothing to read.
     */
    changeOwnPart<Result>(
      event: CalendarEvent,
      send: (now: CalendarEvent) => Promise<IpcResult<Result>>,
    ): Readonly<{ answer: Promise<IpcResult<Result>>; readBack: Promise<CalendarEvent | null> }> {
      const isSameUser = user.fence()
      const { promise: answer, resolve: tellAnswer } = Promise.withResolvers<IpcResult<Result>>()
      const readBack = sendInOrder(event, async () => {
        const now = newestOwnVersion(event)
        const sent = isSameUser() ? await send(now) : SIGNED_OUT
        tellAnswer(sent)
        const read = sent.success ? await readAgain({ ...event, id: now.id }) : null
        if (!isSameUser()) return null
        // The server's copy can be older than the user's last change, and would undo it on screen.
        const news = read && newestOwnVersion(read) === read ? read : null
        recordOwnChange(now, news)
        if (news) actions.mergeMutationEvent(news)
        // Events in the calendar of an IMAP mailbox appear only in the list, as does a change that arrived although
        // its answer was lost.
        else if (read || !sent.success || event.source === 'caldav') void actions.fetchEvents({ quiet: true })
        return read
      })
      return { answer, readBack }
    },
  }
}

const versionKey = (event: CalendarEvent): string => `${calendarEventKey(event)} ${event.etag}`

/**
 * Whether the answer is about the changed occurrence. The server can answer a change of a series with another
 * occurrence or with the series itself.
 */
const isSameOccurrence = (
  event: CalendarEvent,
  changed: CalendarEvent,
  { startTime, timezone }: Asked,
): boolean => {
  if (changed.id === event.id) return true
  const startMs = calendarTimeMs(startTime ?? '', timezone ?? 'UTC')
  return Boolean(changed.recurringEventId) && startMs !== null && startMs === Date.parse(changed.startTime)
}
