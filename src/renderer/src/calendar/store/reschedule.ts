// Moves an event to another time: on the screen at once, and back if the server refuses it.

import { isCalendarWriteSource } from '#shared/calendar/constants.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import type { CalendarEvent, RecurringScope } from '#shared/types/calendar-event.ts'
import { resolveEventPermissions } from '../event/event-permissions.ts'
import type { CalendarContext } from './context.ts'
import type { PendingTimes } from './state.ts'

export type EventMove = Readonly<{
  event: CalendarEvent
  startTime: string
  endTime: string
  editScope?: RecurringScope
}>

/** "stale": the event is no longer on screen. "noop": it is there already. */
export type EventMoveOutcome = 'ok' | 'noop' | 'stale' | 'denied' | 'failed'

export const reschedule = (
  store: CalendarContext<'fetchEvents' | 'mergeMutationEvent' | 'showPendingChanges' | 'writeEvent'>,
) => {
  const { user, settings, state, pending, log, actions } = store

  const setPendingTimes = (key: string, times: PendingTimes | undefined): void => {
    const all = new Map(pending.times)
    if (times) all.set(key, times)
    else all.delete(key)
    pending.times = all
    actions.showPendingChanges()
  }

  const isSameTime = (one: string, other: string): boolean =>
    calendarTimeMs(one, settings.referenceTz) === calendarTimeMs(other, settings.referenceTz)

  const deny = (id: string, reason: string): 'denied' => {
    log.info(`[useCalendar] reschedule_denied id:${id} reason:${reason}`)
    return 'denied'
  }

  return {
    async rescheduleEvent({ event, startTime, endTime, editScope }: EventMove): Promise<EventMoveOutcome> {
      const { id, source, etag } = event
      const row = state.events.find(loaded => loaded.id === id && loaded.source === source)
      if (!row) {
        log.warn(`[useCalendar] reschedule_rejected id:${id} platform:${source} reason:stale_event`)
        return 'stale'
      }
      if (!resolveEventPermissions(event).canEdit) return deny(id, 'no_edit_permission')
      if (isSameTime(startTime, event.startTime) && isSameTime(endTime, event.endTime)) return 'noop'
      if (!isCalendarWriteSource(source)) return deny(id, 'not_writable_source')

      const isSameUser = user.fence()
      const key = calendarEventKey(row)
      const before = pending.times.get(key)
      const times: PendingTimes = { startTime, endTime, isAccepted: false }
      setPendingTimes(key, times)
      // A series must keep the zone in which it repeats, or a change of the clocks moves its later dates.
      const timezone = (source !== 'outlook' && event.timeZone) || 'UTC'
      const answer = await actions.writeEvent(event, { startTime, endTime, timezone, etag, editScope })
      if (!answer.success) log.warn(`[useCalendar] reschedule_failed id:${id} platform:${source}`)
      const outcome = answer.success ? 'ok' : 'failed'
      if (!isSameUser()) return outcome

      if (answer.success) actions.mergeMutationEvent(answer.data.event)
      // Somebody else may have moved the event, and the next attempt would be refused as well.
      else void actions.fetchEvents({ quiet: true })
      // A later move of the event stays on top of this one.
      if (pending.times.get(key) !== times) return outcome
      if (answer.success) setPendingTimes(key, { ...times, isAccepted: true })
      else setPendingTimes(key, before?.isAccepted ? before : undefined)
      return outcome
    },
  }
}
