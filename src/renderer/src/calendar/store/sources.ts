// Subscriptions to calendar feeds and CalDAV servers. The backend keeps and reads them.

import { callMain, IPC_UNAVAILABLE, type MainCall } from '#renderer/core/bridge.ts'
import { textOf } from '#shared/outside-values.ts'
import type {
  CalendarSourceDiscovery,
  CalendarSourceProvider,
  CalendarSubscription,
  SourceConnectParams,
  SourceCredentials,
} from '#shared/types/calendar-accounts.ts'
import type { IpcError, IpcResult } from '#shared/types/ipc-result.ts'
import type { CalendarContext } from './context.ts'
import type { eventWindow } from './event-window.ts'
import type { roster } from './roster.ts'

const POLL_PAUSE_MS = 60_000

/** End of the server's message when it finds no calendar at an address. */
const NOTHING_FOUND = 'returned no usable endpoint'

export const sources = ({
  user,
  state,
  window,
  internal,
  actions,
}: CalendarContext<typeof eventWindow | typeof roster>) => {
  const refreshCalendarSources = async (): Promise<void> => {
    const isNewest = user.fenceLatest('calendarSources')
    state.calendarSourcesLoading = true
    const answer = await callMain(main => main.calendar?.listSources())
    if (!isNewest()) return
    state.calendarSourcesLoading = false
    if (!answer.success) return
    state.calendarSources = answer.data
    state.calendarSourcesLoaded = true
    state.hasFetchedSubscriptions = true
    // Without subscriptions, the list of accounts decides: it also counts the calendars of IMAP mailboxes.
    if (answer.data.length > 0) state.sourcesConnected = true
  }

  /** Loads the lists and then the events again, unless the user has signed out. */
  const reloadEvents = async (
    isSameUser: () => boolean,
    lists: readonly (() => Promise<unknown>)[],
  ): Promise<void> => {
    if (!isSameUser()) return
    await Promise.all(lists.map(load => load()))
    if (isSameUser()) await actions.fetchEvents()
  }

  const setBusy = (sourceId: string, work: 'refreshing' | 'deleting' | null): void => {
    const busy = new Map(window.calendarSourceBusy)
    if (work) busy.set(sourceId, work)
    else busy.delete(sourceId)
    window.calendarSourceBusy = busy
  }

  const setSources = (sources: readonly CalendarSubscription[]): void => {
    state.calendarSources = sources
    // A list that is being loaded can be older than this change and would undo it.
    if (state.calendarSourcesLoading) void refreshCalendarSources()
  }

  /** Sends a change of a subscription, and then shows the subscription that the server returns. */
  const changeSource = async (
    request: MainCall<IpcResult<CalendarSubscription>>,
    fallback: string,
  ): Promise<CalendarSubscription> => {
    const isSameUser = user.fence()
    const source = await requestOrFail(request, fallback)
    if (isSameUser())
      setSources(state.calendarSources.map(other => (other.sourceId === source.sourceId ? source : other)))
    await reloadEvents(isSameUser, [actions.refreshProviderCalendars])
    return source
  }

  return {
    refreshCalendarSources,

    /** All actions but the poll throw an `Error` for the user, with the server's own message if there is one. */
    async connectCalendarSource(request: SourceConnectParams): Promise<CalendarSubscription> {
      const isSameUser = user.fence()
      const source = await requestOrFail(
        main => main.calendar?.connectSource(request),
        'Could not subscribe to that calendar',
      )
      await reloadEvents(isSameUser, [
        refreshCalendarSources,
        actions.refreshCalendarAccounts,
        actions.refreshProviderCalendars,
      ])
      return source
    },

    async refreshCalendarSource(sourceId: string): Promise<void> {
      const isSameUser = user.fence()
      setBusy(sourceId, 'refreshing')
      try {
        await requestOrFail(main => main.calendar?.refreshSource(sourceId), 'Could not refresh that calendar')
        await reloadEvents(isSameUser, [refreshCalendarSources])
      } catch (error) {
        // The server may just have found out that the password is no longer valid.
        if (isSameUser()) void refreshCalendarSources()
        throw error
      } finally {
        setBusy(sourceId, null)
      }
    },

    async removeCalendarSource(sourceId: string): Promise<void> {
      const isSameUser = user.fence()
      setBusy(sourceId, 'deleting')
      try {
        await requestOrFail(main => main.calendar?.deleteSource(sourceId), 'Could not remove that calendar')
        if (isSameUser()) setSources(state.calendarSources.filter(source => source.sourceId !== sourceId))
        await reloadEvents(isSameUser, [actions.refreshCalendarAccounts, actions.refreshProviderCalendars])
      } finally {
        setBusy(sourceId, null)
      }
    },

    /** Shows or hides a calendar of a subscription. Throws when the server refuses. */
    async setCalendarSourceEnabled(sourceId: string, calendarId: string, isEnabled: boolean): Promise<void> {
      const changes = { calendarEnabled: { [calendarId]: isEnabled } }
      await changeSource(
        main => main.calendar?.updateSource(sourceId, changes),
        'Could not update that calendar',
      )
    },

    reconnectCalendarSource: (
      sourceId: string,
      credentials: SourceCredentials,
    ): Promise<CalendarSubscription> =>
      changeSource(
        main => main.calendar?.replaceSourceCredentials(sourceId, credentials),
        'Could not reconnect that calendar',
      ),

    /** Returns null when there is no calendar at the address. */
    async discoverCalendarSource(address: string): Promise<CalendarSourceDiscovery | null> {
      const answer = await callMain(main => main.calendar?.discoverSource(address))
      if (answer.success) return answer.data
      if (answer.error.message.endsWith(NOTHING_FOUND)) return null
      throw new Error(ipcErrorMessage(answer.error, 'Could not look for a calendar there'))
    },

    listCalendarSourceProviders: (): Promise<readonly CalendarSourceProvider[]> =>
      requestOrFail(main => main.calendar?.listSourceProviders(), 'Could not list the calendar providers'),

    /**
     * Asks for new events of subscribed CalDAV servers while the calendar is in view. Feeds change rarely; the server
     * alone polls them.
     */
    async pollCalendarSources(): Promise<void> {
      const now = Date.now()
      const isDue = ({ sourceId, kind, status, calendars, lastSuccessAt }: CalendarSubscription): boolean => {
        const succeededAt = (lastSuccessAt ?? 0) * 1000
        // This is the server's time, and the clock of this computer may be behind it.
        const readAt = Math.max(
          internal.sourcePolledAt.get(sourceId) ?? 0,
          succeededAt > now ? 0 : succeededAt,
        )
        return (
          kind === 'caldav' &&
          status === 'active' &&
          !window.calendarSourceBusy.has(sourceId) &&
          calendars.some(({ enabled, supportsEvents }) => enabled && supportsEvents) &&
          now - readAt >= POLL_PAUSE_MS
        )
      }
      const due = state.calendarSources.filter(isDue).map(({ sourceId }) => sourceId)
      const isListDue =
        state.calendarSources.length > 0 && now - internal.sourceRosterPolledAt >= POLL_PAUSE_MS
      if (internal.sourcePollBusy || (due.length === 0 && !isListDue)) return

      const isSameUser = user.fence()
      internal.sourcePollBusy = true
      internal.sourcePolledAt = new Map([
        ...internal.sourcePolledAt,
        ...due.map(sourceId => [sourceId, now] as const),
      ])
      internal.sourceRosterPolledAt = now
      await Promise.all(due.map(sourceId => callMain(main => main.calendar?.refreshSource(sourceId))))
      if (!isSameUser()) return
      await refreshCalendarSources()
      if (isSameUser()) internal.sourcePollBusy = false
    },
  }
}

const requestOrFail = async <Data>(request: MainCall<IpcResult<Data>>, fallback: string): Promise<Data> => {
  const answer = await callMain(request)
  if (!answer.success) throw new Error(ipcErrorMessage(answer.error, fallback))
  return answer.data
}

/** The server's message stays unchanged, because the subscribe dialog looks for certain words in it. */
const ipcErrorMessage = ({ message, code }: IpcError, fallback: string): string =>
  code === IPC_UNAVAILABLE ? fallback : textOf(message) || textOf(code) || fallback
