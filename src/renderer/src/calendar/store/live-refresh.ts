// Loads the calendar when its first screen opens, and then keeps it up to date through pushes of the main process and
// through polls.

import { until, useThrottleFn } from '@vueuse/core'
import type { CalendarEventsChange } from '#shared/bridge/calendar.ts'
import { repeatWhileAsked } from '#shared/repeat-while-asked.ts'
import type { CalendarConnectionStatus } from '#shared/types/calendar-accounts.ts'
import { calendarHostApi } from '../host-api.ts'
import type { colleagues } from './colleagues.ts'
import type { connection } from './connection.ts'
import type { CalendarContext } from './context.ts'
import type { eventWindow } from './event-window.ts'
import type { overlays } from './overlays.ts'
import type { pendingChanges } from './pending-changes.ts'
import type { roster } from './roster.ts'
import type { sources } from './sources.ts'

/**
 * How long a list of calendars is good for. Events are requested by calendar, so those of a calendar that was added on
 * another device appear only after the next list.
 */
const ROSTER_LASTS_MS = 15 * 60_000
/** An incomplete list is requested again after this time, and then each time after twice as long. */
const FIRST_ROSTER_RETRY_MS = 60_000
/** No answer takes longer than this, unless the computer has slept meanwhile. */
const LONGEST_PAUSE_MS = 2 * 60_000
/** The mail of a new mailbox brings one invitation after the other, and each load would cancel the one before. */
const PAUSE_BETWEEN_INVITATIONS_MS = 10_000

export const liveRefresh = (
  store: CalendarContext<
    | typeof connection
    | typeof eventWindow
    | typeof pendingChanges
    | typeof roster
    | typeof overlays
    | typeof sources
    | typeof colleagues
  >,
) => {
  const { user, accounts, state, internal, log, actions } = store
  accounts.attach()

  let rosterReadAt = Date.now()
  let rosterRetryMs = FIRST_ROSTER_RETRY_MS
  const refreshRoster = () => {
    rosterReadAt = Date.now()
    return Promise.all([actions.refreshCalendarAccounts(), actions.refreshProviderCalendars()])
  }
  const refreshOldRoster = async (): Promise<void> => {
    const isComplete = actions.isRosterComplete()
    if (isComplete) rosterRetryMs = FIRST_ROSTER_RETRY_MS
    if (Date.now() - rosterReadAt < (isComplete ? ROSTER_LASTS_MS : rosterRetryMs)) return
    if (!isComplete) rosterRetryMs = Math.min(2 * rosterRetryMs, ROSTER_LASTS_MS)
    await refreshRoster()
  }

  /**
   * Resets times that lie in the future because the system's clock was set back: they would stop all polls until then.
   */
  const forgetTimesAhead = (): void => {
    const { lastFetchEndedAt, colleaguesReadAt, sourceRosterPolledAt } = internal
    if (Math.max(rosterReadAt, lastFetchEndedAt, colleaguesReadAt, sourceRosterPolledAt) <= Date.now()) return
    rosterReadAt = 0
    internal.colleaguesReadAt = 0
    internal.lastFetchEndedAt = 0
    internal.sourceRosterPolledAt = 0
    internal.sourcePolledAt = new Map()
  }

  const handleConnectionUpdate = async (status: CalendarConnectionStatus): Promise<void> => {
    const isSameUser = user.fence()
    actions.applyConnectionStatus(status)
    if (!status.anyConnected) return
    const { length: known } = state.providerCalendars
    await refreshRoster()
    // The events on screen belong only to the calendars that were known before.
    if (isSameUser() && known > 0 && state.providerCalendars.length > known)
      await actions.fetchEvents({ quiet: true })
  }

  const loadQuietly = (): Promise<void> => actions.fetchEvents({ quiet: true })
  const loadInvitations = useThrottleFn(repeatWhileAsked(loadQuietly), PAUSE_BETWEEN_INVITATIONS_MS, true)

  const handleEventsChange = ({ action, platform, eventId, icalUid }: CalendarEventsChange): void => {
    log.info(`[useCalendar] events_changed action:${action} → refresh`)
    state.eventChanges++
    // An update can change a whole series; what the provider confirmed earlier for one of its occurrences would hide
    // that.
    if (action === 'update')
      actions.forgetConfirmedEvents(
        ({ source, recurringEventId }) => source === platform && recurringEventId !== undefined,
      )
    // The push does not say which occurrences of a series remain.
    if (action === 'delete' || action === 'update')
      internal.newEvents = internal.newEvents.filter(
        ({ id, recurringEventId }) => id !== eventId && !recurringEventId,
      )
    if (action === 'create' && eventId)
      internal.createdAt = new Map(internal.createdAt).set(eventId, Date.now())
    if (icalUid) actions.forgetMeetingChanges(icalUid)
    void (action === 'mail' ? loadInvitations() : loadQuietly())
    if (action === 'create') void actions.showNewOnDevice()
  }

  const handleAccountsChange = async (): Promise<void> => {
    const isSameUser = user.fence()
    log.info('[useCalendar] mail_accounts_changed → refresh roster + events')
    void actions.fetchConnection()
    await refreshRoster()
    if (isSameUser()) await actions.fetchEvents()
  }

  /** Starts listening for the signed-in user. A sign-out ends these listeners. */
  const start = (): void => {
    internal.isStarted = true
    actions.readRosterChoices()
    actions.readSavedColleagues()
    user.listen(main => main.calendar?.onConnectionUpdated(status => void handleConnectionUpdate(status)))
    user.listen(main => main.calendar?.onEventsChanged(handleEventsChange))
    user.listen(() => calendarHostApi.mail.onAccountsChanged(() => void handleAccountsChange()))
  }

  /** Called by each screen of the calendar when it opens. Resolves when the events are loaded. */
  const init = async (): Promise<void> => {
    if (!internal.isStarted) start()
    void accounts.ensureLoaded()
    void actions.fetchConnection()
    void refreshRoster()
    void actions.refreshCalendarSources()
    actions.refreshOverlays()
    await actions.fetchEvents()
  }

  return {
    init,

    /** Loads what could not be read without a network. */
    async loadMissing(): Promise<void> {
      if (!internal.isStarted) return
      if (!state.calendarSourcesLoaded) {
        const isSameUser = user.fence()
        await until(() => state.calendarSourcesLoading).toBe(false)
        // All lists are requested together, so the others are missing too.
        if (isSameUser() && !state.calendarSourcesLoaded) await init()
        return
      }
      // The timer waits as long as the failed request took, so this does not wait for it.
      if (state.errorMessage !== null) void loadQuietly()
      actions.loadMissingOverlays()
    },

    /**
     * Called by a timer while the calendar is visible. After each answer, it pauses as long as that answer took, to
     * spare a slow server.
     */
    async refreshQuietly(): Promise<void> {
      const isSameUser = user.fence()
      forgetTimesAhead()
      actions.refreshOldColleagues()
      await refreshOldRoster()
      if (!isSameUser()) return
      await actions.pollCalendarSources()
      if (!isSameUser()) return
      const pauseMs = Math.min(internal.lastFetchDurationMs, LONGEST_PAUSE_MS)
      if (Date.now() - internal.lastFetchEndedAt < pauseMs) return
      await actions.fetchEvents({ quiet: true, poll: true })
    },
  }
}
