// Moves an event to another time: on screen at once, and back if the server refuses.

import { isCalendarWriteSource } from '#shared/calendar/constants.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { calendarTimeMs } from '#shared/calendar/event-time.ts'
import { normalizeTimeZoneId } from '#shared/calendar/time-zone-ids.ts'
import type { CalendarEvent, RecurringScope } from '#shared/types/calendar-event.ts'
import { resolveEventPermissions } from '../event/event-permissions.ts'
import type { confirmedEvents } from './confirmed-events.ts'
import type { CalendarContext } from './context.ts'
import type { eventWindow } from './event-window.ts'
import type { eventWrites } from './event-writes.ts'
import type { pendingChanges } from './pending-changes.ts'
import type { PendingTimes } from './state.ts'

export type EventMove = Readonly<{
  event: CalendarEvent
  startTime: string
  endTime: string
  editScope?: RecurringScope
}>

/** "stale": the event is no longer loaded. "noop": it already has that time. */
export type EventMoveOutcome = 'ok' | 'noop' | 'stale' | 'denied' | 'failed'

export const reschedule = (
  store: CalendarContext<
    typeof eventWindow | typeof confirmedEvents | typeof pendingChanges | typeof eventWrites
  >,
) => {
  const { user, settings, state, pending, log, actions } = store

  const setPendingTimes = (
    keys: readonly string[],
    timesOf: (key: string) => PendingTimes | undefined,
  ): void => {
    const all = new Map(pending.times)
    for (const key of keys) {
      const times = timesOf(key)
      if (times) all.set(key, times)
      else all.delete(key)
    }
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
      // A meeting has the same id in the calendars of its host and its guests, and several of these can be the user's.
      const keys = state.events
        .filter(loaded => loaded.id === id && loaded.source === source)
        .map(calendarEventKey)
      if (keys.length === 0) {
        log.warn(`[useCalendar] reschedule_rejected id:${id} platform:${source} reason:stale_event`)
        return 'stale'
      }
      if (!resolveEventPermissions(event).canEdit) return deny(id, 'no_edit_permission')
      if (isSameTime(startTime, event.startTime) && isSameTime(endTime, event.endTime)) return 'noop'
      if (!isCalendarWriteSource(source)) return deny(id, 'not_writable_source')

      const isSameUser = user.fence()
      const before = pending.times
      const times: PendingTimes = { startTime, endTime, isAccepted: false }
      setPendingTimes(keys, () => times)
      // A series must keep the time zone in which it repeats, or its later occurrences shift when the clocks change.
      const isOneDate = (editScope ?? 'single') === 'single'
      const zone = isOneDate ? normalizeTimeZoneId(event.timeZone) : event.timeZone
      const timezone = (source !== 'outlook' && zone) || 'UTC'
      const answer = await actions.writeEvent(event, { startTime, endTime, timezone, etag, editScope })
      if (!answer.success) log.warn(`[useCalendar] reschedule_failed id:${id} platform:${source}`)
      const outcome = answer.success ? 'ok' : 'failed'
      if (!isSameUser()) return outcome

      if (answer.success) actions.mergeMutationEvent(answer.data.event)
      // Somebody else may have moved the event; without fresh data the next attempt would be refused as well.
      else void actions.fetchEvents({ quiet: true })
      // A later move of the same event stays on top of this one.
      const settled = keys.filter(key => pending.times.get(key) === times)
      if (answer.success) setPendingTimes(settled, () => ({ ...times, isAccepted: true }))
      else setPendingTimes(settled, key => (before.get(key)?.isAccepted ? before.get(key) : undefined))
      return outcome
    },
  }
}
