// Loads the events of the dates in view: from the device at once, then from the server. A late answer changes nothing
// once the user has moved on or signed out.

import { computed } from 'vue'
import { callMain } from '#renderer/core/bridge.ts'
import { localizedFailure } from '#renderer/core/failure-text.ts'
import { i18n } from '#renderer/core/i18n/i18n.ts'
import { CALENDARS_CHANGED, READ_REPLACED } from '#shared/calendar/constants.ts'
import { calendarEventKey } from '#shared/calendar/event-identity.ts'
import { inFetchWindow } from '#shared/calendar/event-time.ts'
import { firstOfEach } from '#shared/first-of-each.ts'
import type { CalendarEvent } from '#shared/types/calendar-event.ts'
import type { accountHealth } from './account-health.ts'
import type { CalendarContext } from './context.ts'
import type { overlays } from './overlays.ts'
import type { pendingChanges } from './pending-changes.ts'
import { LISTS_CATCH_UP_MS } from './pending-changes.ts'
import type { roster } from './roster.ts'
import type { EventLoad } from './state.ts'
import { selectFetchCalendars, selectVisibleEvents } from './visible-events.ts'
import type { visibleWindow } from './visible-window.ts'

export const eventWindow = (
  store: CalendarContext<
    typeof pendingChanges | typeof roster | typeof accountHealth | typeof overlays | typeof visibleWindow
  >,
) => {
  const { user, accounts, state, pending, internal, actions } = store
  /** Number of requests that run for each window of dates, by its key. */
  const running = new Map<string, number>()
  let isNewestQuiet = false

  const show = (events: readonly CalendarEvent[], windowKey: string): void => {
    state.events = actions.applyPendingEventPatches(events)
    internal.eventsWindowKey = windowKey
  }

  const wasJustMade = (event: CalendarEvent): boolean => {
    const confirmed = pending.confirmedEvents.get(calendarEventKey(event))
    const madeAt = confirmed?.storedAt ?? internal.createdAt.get(event.id)
    return madeAt !== undefined && Date.now() - madeAt <= LISTS_CATCH_UP_MS
  }
  /**
   * Events that the user has just created and that these rows lack. A provider can take seconds to list a new event,
   * and a user who sees it disappear creates it again.
   */
  const newEventsMissingIn = (rows: readonly CalendarEvent[]): readonly CalendarEvent[] =>
    internal.newEvents.filter(({ id, source }) => !rows.some(row => row.id === id && row.source === source))

  /** Loads the events of the visible dates. Never rejects, and does nothing before the first `init` of a user. */
  const fetchEvents = async ({ quiet = false, poll = false }: EventLoad = {}): Promise<void> => {
    if (!internal.isStarted) return
    const visible = actions.visibleWindow()
    const roster = actions.knownCalendars.value
    const calendars = selectFetchCalendars(roster, state.calendarVisibility, state.disabledAccountIds)
    const key = [visible.start, visible.end, JSON.stringify(calendars.calendarScopes ?? null)].join('|')
    if (poll && running.has(key)) return

    const isSameUser = user.fence()
    const isNewest = user.fenceLatest('events')
    isNewestQuiet = quiet
    let isOnScreen = key === internal.eventsWindowKey
    if (!isOnScreen) {
      state.errorMessage = null
      const cached = await callMain(main => main.calendar?.listEventsCached(visible))
      if (!isNewest()) return
      const known = cached.success ? cached.data.events : []
      const rows = [...known, ...newEventsMissingIn(known).filter(inFetchWindow(visible))]
      if (rows.length > 0) {
        // The event may have been created for these dates while others were in view.
        const newEvents = [...rows.filter(wasJustMade), ...internal.newEvents]
        internal.newEvents = firstOfEach(newEvents, calendarEventKey)
        show(rows, key)
        isOnScreen = true
      }
    }
    if (!isOnScreen) state.isLoading = true
    else if (!quiet) state.isRefreshing = true

    const startedAt = Date.now()
    const asked = { pending: { ...pending }, time: startedAt }
    running.set(key, (running.get(key) ?? 0) + 1)
    const answer = await callMain(main =>
      main.calendar?.listEvents({ ...visible, ...calendars, ...(poll && { joinInFlight: true }) }),
    )
    const stillRunning = (running.get(key) ?? 1) - 1
    if (stillRunning > 0) running.set(key, stillRunning)
    else running.delete(key)
    if (!isSameUser()) return

    internal.lastFetchEndedAt = Date.now()
    internal.lastFetchDurationMs = internal.lastFetchEndedAt - startedAt
    if (!isNewest()) {
      // A quiet load never sets `isRefreshing`, so it would keep it from the load that it has overtaken.
      if (isNewestQuiet) state.isRefreshing = false
      return
    }
    if (!answer.success && [CALENDARS_CHANGED, READ_REPLACED].includes(answer.error.message))
      return fetchEvents({ quiet })
    state.isLoading = false
    state.isRefreshing = false
    if (answer.success) {
      actions.retirePendingChanges(answer.data.events, asked)
      internal.newEvents = newEventsMissingIn(answer.data.events).filter(wasJustMade)
      show([...answer.data.events, ...internal.newEvents.filter(inFetchWindow(visible))], key)
      state.errorMessage = null
      const { issues = [] } = answer.data.readCoverage ?? {}
      actions.recordCalendarReadCoverage(issues, calendars.calendarIds, roster)
    } else {
      const fallback = i18n.global.t('calendar.loadFailed')
      state.errorMessage = localizedFailure(answer.error, fallback, '[useCalendar] events', 'list_events')
      if (!isOnScreen) show([], key)
    }
  }

  /** Returns the events whose calendars are shown. */
  const selectShownEvents = (events: readonly CalendarEvent[]): readonly CalendarEvent[] =>
    selectVisibleEvents(events, {
      roster: actions.knownCalendars.value,
      choices:
        state.providerCalendars.length > 0
          ? state.calendarVisibility
          : new Map([...state.defaultVisibility, ...state.calendarVisibility]),
      // An empty list of accounts means that it could not be loaded; filtering by it would hide every event.
      enabledAccountIds: accounts.accounts.length > 0 ? actions.enabledAccountIds.value : null,
    })

  store.choicesChanged.on(load => void fetchEvents(load))

  return {
    /** `events` belong to the dates in view, and no longer to the dates that the user has left. */
    isViewLoaded: computed(() => {
      const { start, end } = actions.visibleWindow()
      return internal.eventsWindowKey?.startsWith(`${start}|${end}|`) ?? false
    }),
    fetchEvents,
    /**
     * Shows events that the user has just created: the device has them at once, while a slow server lists them only
     * seconds later.
     */
    async showNewOnDevice(): Promise<void> {
      const isSameUser = user.fence()
      const { eventsWindowKey, lastFetchEndedAt } = internal
      const visible = actions.visibleWindow()
      if (!eventsWindowKey?.startsWith(`${visible.start}|${visible.end}|`)) return
      const cached = await callMain(main => main.calendar?.listEventsCached(visible))
      const isOvertaken =
        eventsWindowKey !== internal.eventsWindowKey || lastFetchEndedAt !== internal.lastFetchEndedAt
      if (!isSameUser() || isOvertaken || !cached.success) return
      const shown = new Set(state.events.map(calendarEventKey))
      const created = cached.data.events.filter(event => !shown.has(calendarEventKey(event)))
      if (created.length === 0) return
      internal.newEvents = [...internal.newEvents, ...created]
      show([...state.events, ...created], eventsWindowKey)
    },
    /** Reads events and overlays again. To be called after a change of the visible dates that no watcher notices. */
    refresh(): Promise<void> {
      actions.refreshOverlays()
      return fetchEvents()
    },
    selectShownEvents,
    visibleEvents: computed(() => joinOverlays(selectShownEvents(state.events), actions.overlayEvents.value)),
  }
}

/** Joins both lists. An event that is in both shows once. */
const joinOverlays = (
  own: readonly CalendarEvent[],
  overlays: readonly CalendarEvent[],
): readonly CalendarEvent[] => {
  return overlays.length === 0 ? own : firstOfEach([...own, ...overlays], calendarEventKey)
}
