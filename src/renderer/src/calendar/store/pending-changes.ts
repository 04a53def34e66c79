// Keeps the user's latest changes on top of the server's events until the server's lists show them.

import { keepUnchanged } from '#renderer/core/keep-unchanged.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import type { CalendarEvent, CalendarSource } from '#shared/types/calendar-event.ts'
import { findPendingAnswer, selectOpenAnswers } from './answer-rules.ts'
import { createCalendarPainter } from './calendar-painter.ts'
import { mergeConfirmedEvent, showsConfirmedEvent } from './confirmed-event-rules.ts'
import type { CalendarContext } from './context.ts'
import { findLoadedEvent } from './loaded-event.ts'
import { patchRow } from './patch-row.ts'
import { applyPendingColour } from './pending-colour.ts'
import { seriesKeyOf } from './series-key.ts'
import type { AskedAt, ConfirmedEvent, PendingReminder } from './state.ts'

/** By then a provider's lists have caught up: an event that still differs was changed again. */
export const LISTS_CATCH_UP_MS = 60_000

export const pendingChanges = (store: CalendarContext) => {
  const { state, pending, log } = store
  /** The server's version of each changed event. It shows again when a change ends without a new list. */
  const serverRows = new WeakMap<CalendarEvent, CalendarEvent>()

  /** The order matters: the user's own changes win over what the provider confirmed earlier. */
  const createPatch = (): ((serverRow: CalendarEvent) => CalendarEvent) => {
    const now = Date.now()
    const paint = createCalendarPainter(state.providerCalendars)
    const confirm = (row: CalendarEvent, { event }: ConfirmedEvent): CalendarEvent =>
      showsConfirmedEvent(row, event) ? row : mergeConfirmedEvent(row, event, state.outlookCategories)

    return serverRow => {
      const key = calendarEventKey(serverRow)
      const confirmed = pending.confirmedEvents.get(key)
      const row = paint(applyPendingColour(confirmed ? confirm(serverRow, confirmed) : serverRow, pending))
      const times = pending.times.get(key)
      const status = findPendingAnswer(row, pending, now)
      return patchRow(row, {
        ...(times && { startTime: times.startTime, endTime: times.endTime }),
        ...pending.reminders.get(key),
        ...(status && { myResponseStatus: status }),
      })
    }
  }

  /** Returns the events with the user's pending changes. Events without a change stay the same objects. */
  const applyPendingEventPatches = (rows: readonly CalendarEvent[]): readonly CalendarEvent[] => {
    const patch = createPatch()
    const shownRows = new Map(state.events.map(row => [calendarEventKey(row), row]))
    const leftRows = rows.filter(row => !pending.deletions.has(calendarEventKey(row)))
    const patchedRows = leftRows.map(row => {
      const shown = shownRows.get(calendarEventKey(row))
      // Fresh rows are new objects even where nothing has changed, and every view would redraw them. They are compared
      // with the last server row, not with what shows: both can look equal while the server's row has changed.
      const serverRow = keepUnchanged(shown && (serverRows.get(shown) ?? shown), serverRows.get(row) ?? row)
      const patched = patch(serverRow)
      if (patched === serverRow) return serverRow
      const result = shown && hasSameFields(patched, shown) ? shown : patched
      serverRows.set(result, serverRow)
      return result
    })
    const isSameList =
      patchedRows.length === state.events.length &&
      patchedRows.every((row, index) => row === state.events[index])
    return isSameList ? state.events : patchedRows
  }

  /** Applies the pending changes to the loaded events again. To be called after each change of what is pending. */
  const showPendingChanges = (): void => {
    state.events = applyPendingEventPatches(state.events)
  }

  const retireConfirmedEvents = (rows: readonly CalendarEvent[], askedAt: number): void => {
    const left = new Map(pending.confirmedEvents)
    for (const row of rows) {
      const key = calendarEventKey(row)
      const confirmed = left.get(key)
      if (!confirmed) continue
      const isOld = askedAt - confirmed.storedAt > LISTS_CATCH_UP_MS
      const answer = findPendingAnswer(row, pending, Date.now())
      // The confirmed event was read before the server had the user's answer, which this row has.
      const isAnswered = answer !== undefined && answer === row.myResponseStatus
      const lacksAnswer = isAnswered && answer !== confirmed.event.myResponseStatus
      if (isOld || lacksAnswer || showsConfirmedEvent(row, confirmed.event)) left.delete(key)
    }
    pending.confirmedEvents = left
  }

  /** Drops the confirmed version of events that have changed since, in a way that the client does not know yet. */
  const forgetConfirmedEvents = (hasChanged: (event: CalendarEvent) => boolean): void => {
    const left = [...pending.confirmedEvents].filter(([, { event }]) => !hasChanged(event))
    pending.confirmedEvents = new Map(left)
  }

  return {
    applyPendingEventPatches,
    showPendingChanges,
    forgetConfirmedEvents,

    /** Drops the pending changes that a fresh answer of the server has settled. */
    retirePendingChanges(rows: readonly CalendarEvent[], asked: AskedAt): void {
      const { eventColours, seriesColours, times, reminders } = asked.pending
      pending.eventColours = entriesSince(pending.eventColours, eventColours)
      pending.seriesColours = entriesSince(pending.seriesColours, seriesColours)
      pending.reminders = entriesSince(pending.reminders, reminders)
      // A list that arrives before the answer to a move cannot contain the new times.
      const accepted = [...times].filter(([, { isAccepted }]) => isAccepted)
      pending.times = entriesSince(pending.times, new Map(accepted))
      retireConfirmedEvents(rows, asked.time)
      pending.deletions = new Map(
        [...pending.deletions].filter(([, { at }]) => asked.time - at <= LISTS_CATCH_UP_MS),
      )
      Object.assign(pending, selectOpenAnswers(pending, asked.pending, rows, Date.now()))
    },

    /** Shows a reminder that the server has accepted. Without a source, it is the account's default. */
    patchEventReminder(
      event: Parameters<typeof findLoadedEvent>[1],
      reminder: PendingReminder['reminder'],
      reminderSource?: PendingReminder['reminderSource'],
    ): void {
      const row = findLoadedEvent(state.events, event)
      if (!row) return
      const key = calendarEventKey(row)
      const change = { reminder, ...(reminderSource && { reminderSource }) }
      pending.reminders = new Map(pending.reminders).set(key, change)
      const confirmed = pending.confirmedEvents.get(key)
      // Otherwise the confirmed event would be dropped, and a late list would undo the user's last change, such as a
      // new time.
      if (confirmed)
        pending.confirmedEvents = new Map(pending.confirmedEvents).set(key, {
          ...confirmed,
          event: { ...confirmed.event, ...change },
        })
      showPendingChanges()
    },

    /**
     * Drops all pending changes of a meeting that the user has answered or added in its mail: the mail's result wins.
     */
    forgetMeetingChanges(icalUid: string): void {
      const isMatch = (other: Pick<CalendarEvent, 'icalUid'>): boolean => other.icalUid === icalUid
      const rows = state.events.filter(isMatch)
      const [keys, seriesKeys] = [new Set(rows.map(calendarEventKey)), new Set(rows.map(seriesKeyOf))]
      pending.answers = new Map([...pending.answers].filter(([key]) => !keys.has(key)))
      pending.seriesAnswers = new Map([...pending.seriesAnswers].filter(([key]) => !seriesKeys.has(key)))
      pending.deletions = new Map([...pending.deletions].filter(([, deletion]) => !isMatch(deletion)))
      forgetConfirmedEvents(isMatch)
    },

    /** Removes an event from the screen only, not from the server. */
    removeEvent(source: CalendarSource, eventId: string): void {
      const isMatch = (event: CalendarEvent): boolean => event.id === eventId && event.source === source
      const removed = state.events.filter(isMatch)
      if (removed.length === 0) {
        log.info(`[useCalendar] remove_event_noop source:${source} id:${eventId}`)
        return
      }
      // If several mailboxes had the event, one of them may keep its copy; only the next list tells.
      if (new Set(removed.map(({ accountId }) => accountId)).size === 1) {
        const at = Date.now()
        const deletions = removed.map(
          event => [calendarEventKey(event), { at, icalUid: event.icalUid }] as const,
        )
        pending.deletions = new Map([...pending.deletions, ...deletions])
      }
      state.events = state.events.filter(event => !isMatch(event))
    },
  }
}

/** Returns the entries that were added or changed after the server was asked. */
const entriesSince = <Entry>(
  entries: ReadonlyMap<string, Entry>,
  known: ReadonlyMap<string, Entry>,
): ReadonlyMap<string, Entry> => new Map([...entries].filter(([key, entry]) => known.get(key) !== entry))

const hasSameFields = (one: CalendarEvent, other: CalendarEvent): boolean =>
  Object.keys(one).length === Object.keys(other).length && patchRow(one, other) === one
