// The calendar for the windows and the scheduler: the server's events, and their copy on this device. Every answer is
// written into that copy, unless it contains something newer or somebody else has signed in.

import { taggedLog } from '#main/foundation/tagged-log.ts'
import type { CalendarStorageProxy } from '#main/mail/database/store-proxies.ts'
import type { CalendarEventsChange } from '#shared/bridge/calendar.ts'
import type { SendToAllWindows } from '#shared/bridge/tables.ts'
import { dedupeEventCopies } from '#shared/calendar/event-identity.ts'
import { calendarSearchTerms, filterCalendarSearchEvents } from '#shared/calendar/event-search.ts'
import { systemTimeZone } from '#shared/calendar/zoned-time.ts'
import type { CalendarSubscription } from '#shared/types/calendar-accounts.ts'
import type {
  CalendarDeviceSearchResult,
  CalendarEvent,
  CalendarEventList,
  CalendarEventListParams,
  CalendarMutationResult,
  CalendarSearchParams,
  CalendarWindow,
  CreateEventParams,
  DeleteEventParams,
  ForwardEventParams,
  RespondEventParams,
  RsvpResult,
  UpdateEventParams,
} from '#shared/types/calendar-event.ts'
import type { Log } from '#shared/types/log.ts'
import type { CalendarApiService } from './api/calendar-api.ts'
import { ImapCalendarSessionChangedError } from './api/errors.ts'
import { IMAP_CALENDAR_EVENT_PREFIX, isLoginOfMailbox } from './api/imap-calendars.ts'
import { _preserveUnreadEvents } from './cache/unread-events.ts'
import { calendarFetchKey } from './schedule-rules.ts'
import { BackgroundRoster } from './sync/background-calendars.ts'
import { CalendarFetchQueue } from './sync/fetch-queue.ts'

type CalendarRequests = Pick<
  CalendarApiService,
  | 'listEvents'
  | 'listCalendars'
  | 'listCalendarSources'
  | 'getConnectionStatus'
  | 'createEvent'
  | 'updateEvent'
  | 'deleteEvent'
  | 'forwardEvent'
  | 'respondEvent'
>

export type CalendarServiceOptions = Readonly<{
  api: CalendarRequests
  /** Null while the mailbox of the signed-in user is not open. */
  getCache: () => CalendarStorageProxy | null
  /** Resolves when the mailbox is open, and also when none will open. A window can ask before it has begun to open. */
  waitForMailbox: () => Promise<void>
  sendToAllWindows: SendToAllWindows
  /** Clears the separate list of the IMAP accounts' calendars. */
  resetImapCalendars?: () => void
  log?: Log
  now?: () => number
}>

type WriteLimits = Parameters<CalendarStorageProxy['upsertAndDiff']>[2]

const SEARCH_PAD_MS = 2 * 24 * 60 * 60 * 1000
const ALL_TIME = { start: '1900-01-01T00:00:00.000Z', end: '2900-01-01T00:00:00.000Z', timezone: 'UTC' }
const DELETE_NOTHING = { purgeCalendarIds: [], purgeCalendarScopes: [] }

export class CalendarService {
  readonly #api: CalendarRequests
  readonly #getCache: CalendarServiceOptions['getCache']
  readonly #waitForMailbox: CalendarServiceOptions['waitForMailbox']
  readonly #sendToAllWindows: SendToAllWindows
  readonly #resetImapCalendars: (() => void) | undefined
  readonly #log: Log
  readonly #now: () => number
  readonly #queue: CalendarFetchQueue
  readonly #roster: BackgroundRoster
  /** Increases when the user or their accounts change. Results of earlier requests are dropped then. */
  #rosterEpoch = 0
  #lastToken = 0
  #highestCompletedToken = 0

  constructor(options: CalendarServiceOptions) {
    const { api, getCache, waitForMailbox, sendToAllWindows, log, now = Date.now } = options
    this.#api = api
    this.#getCache = getCache
    this.#waitForMailbox = waitForMailbox
    this.#sendToAllWindows = sendToAllWindows
    this.#resetImapCalendars = options.resetImapCalendars
    this.#log = taggedLog('[CalendarService]', log)
    this.#now = now
    this.#queue = new CalendarFetchQueue(log)
    this.#roster = new BackgroundRoster({
      listCalendars: () => api.listCalendars(),
      // The answers never mention a calendar that was deleted at its provider, so its events have to be removed here.
      onListed: async calendars => getCache()?.keepListed(calendars),
      now,
      log: this.#log,
    })
  }

  /**
   * Also asks for subscriptions, because the status covers only accounts, and a user can have subscriptions without
   * any.
   */
  async isCalendarConnected(): Promise<boolean> {
    const { anyConnected } = await this.#api.getConnectionStatus()
    return anyConnected || (await this.#api.listCalendarSources()).length > 0
  }

  /** Called when an account was added or has new permissions, and when the subscriptions have changed. */
  invalidateRosterSnapshot(): void {
    this.#rosterEpoch++
    this.#roster.forget()
    this.#resetImapCalendars?.()
  }

  /** Called when the user has signed out. */
  resetSessionState(): void {
    this.invalidateRosterSnapshot()
    this.#queue.endAll(new ImapCalendarSessionChangedError())
  }

  /**
   * Returns at once what is stored on this device. Empty also when that cannot be read: the fresh events follow anyway.
   */
  async listCached(window: CalendarWindow): Promise<CalendarEventList> {
    await this.#waitForMailbox()
    try {
      const events = await this.#readCached(window)
      this.#log.info(`list_cached cached:${events.length} ${spanOf(window)}`)
      return { events }
    } catch (error) {
      this.#log.warn('list_cached degraded', { reason: error })
      return { events: [] }
    }
  }

  /**
   * Throws when the device's copy cannot be searched, because an empty result would mean that there is no such event.
   */
  async searchCached(search: CalendarSearchParams): Promise<CalendarDeviceSearchResult> {
    await this.#waitForMailbox()
    const cache = this.#getCache()
    if (!cache) throw new Error('calendar cache unavailable')
    const startedAt = performance.now()
    const { candidates, savedRange } = await cache.search(
      shiftInstant(search.start, -SEARCH_PAD_MS),
      shiftInstant(search.end, SEARCH_PAD_MS),
      calendarSearchTerms(search.query),
    )
    const events = filterCalendarSearchEvents(candidates, search)
    const durationMs = Math.round(performance.now() - startedAt)
    this.#log.info('search_cached', {
      candidates: candidates.length,
      hits: events.length,
      scopes: search.scopes.length,
      durationMs,
    })
    return { events, savedRange }
  }

  /** Fetches what a window shows and stores it. Ends all other fetches, unless it may join one. */
  async refreshAndCache({
    joinInFlight = false,
    ...request
  }: CalendarEventListParams & Readonly<{ joinInFlight?: boolean }>): Promise<CalendarEventList> {
    const epoch = this.#rosterEpoch
    const token = ++this.#lastToken
    const fetched = await this.#queue.enqueue(
      'foreground',
      `fg ${request.start}`,
      signal => this.#api.listEvents(request, { signal }),
      { key: calendarFetchKey(request), join: joinInFlight },
    )
    const { answer, isUpsertOnly } = await this.#complete(fetched, request)
    this.#requireEpoch(epoch)
    const fresh = answer.events.length
    if (token < this.#highestCompletedToken) {
      const highest = this.#highestCompletedToken
      this.#log.info('refresh_stale_skipped', { token, highest, fresh })
      return answer
    }
    this.#highestCompletedToken = token
    const { calendarIds, calendarScopes } = request
    const limits = isUpsertOnly
      ? DELETE_NOTHING
      : { purgeCalendarIds: calendarIds, purgeCalendarScopes: calendarScopes }
    const counts = await this.#write(
      request,
      answer.events,
      limits,
      `refresh cache write degraded token:${token}`,
    )
    this.#log.info(`refresh_done token:${token} fresh:${fresh} ${countsOf(counts)}`)
    return answer
  }

  /** Never overwrites what the user has fetched or changed since this fetch began. */
  async refreshWindowBackground(
    { start, end }: Readonly<{ start: string; end: string }>,
    options: Readonly<{ timeoutMs?: number }> = {},
  ): Promise<void> {
    const epoch = this.#rosterEpoch
    const startedAt = this.#now()
    const request = { start, end, timezone: systemTimeZone(), ...(await this.#roster.read()) }
    this.#requireEpoch(epoch)
    const fetched = await this.#queue.enqueue(
      'background',
      `bg ${start}`,
      signal => this.#api.listEvents(request, { ...options, signal }),
      { key: calendarFetchKey(request) },
    )
    const { answer, isUpsertOnly } = await this.#complete(fetched, request)
    this.#requireEpoch(epoch)
    if (!this.#getCache()) return
    const { calendarIds = [], calendarScopes } = request
    const limits = isUpsertOnly
      ? DELETE_NOTHING
      : { purgeCalendarIds: calendarIds, purgeCalendarScopes: calendarScopes }
    const counts = await this.#write(
      request,
      answer.events,
      { ...limits, deleteOlderThanMs: startedAt },
      `bg_refresh cache write degraded ${spanOf(request)}`,
    )
    this.#log.info(`bg_refresh_done fresh:${answer.events.length} ${countsOf(counts)} ${spanOf(request)}`)
  }

  async pruneCacheOutside(start: string, end: string): Promise<void> {
    const band = { start, end, timezone: systemTimeZone() }
    await this.#tryCache(`prune_cache degraded ${spanOf(band)}`, () => this.#getCache()?.pruneOutside(band))
  }

  /**
   * Also removes the events of subscriptions that have ended on another device, because only this list tells about
   * that.
   */
  async listSources(): Promise<readonly CalendarSubscription[]> {
    const epoch = this.#rosterEpoch
    const sources = await this.#api.listCalendarSources()
    // A subscription without calendars may not have been read yet.
    const isWhole = sources.every(({ calendars }) => calendars.length > 0)
    if (!isWhole || epoch !== this.#rosterEpoch) return sources
    const calendarIds = sources.flatMap(({ calendars }) => calendars.map(({ calendarId }) => calendarId))
    await this.#tryCache('list_sources cache degraded', () => this.#getCache()?.keepSubscribed(calendarIds))
    return sources
  }

  /** Removes the events of calendars that the user has unsubscribed from. No later answer mentions them. */
  async forgetCalendars(calendarIds: readonly string[]): Promise<void> {
    await this.#forget({ purgeCalendarIds: calendarIds })
  }

  /**
   * Removes the events of an IMAP account's calendar that may be shown as a subscription now. If it is not, the next
   * fetch brings them back.
   */
  async forgetMailboxCalendar(username: string | null): Promise<void> {
    if (!username) return
    const { events } = await this.listCached(ALL_TIME)
    const purgeCalendarScopes = events
      .filter(({ id }) => id.startsWith(IMAP_CALENDAR_EVENT_PREFIX))
      .filter(({ accountEmail = '' }) => isLoginOfMailbox(username, accountEmail))
      .map(({ accountId = '', calendarId = '' }) => ({ accountId, calendarId }))
    await this.#forget({ purgeCalendarScopes })
  }

  async createEvent(event: CreateEventParams): Promise<CalendarMutationResult> {
    const epoch = this.#rosterEpoch
    const result = await this.#api.createEvent(event)
    if (!event.recurrence) await this.#remember(result.event, epoch)
    this.#tellWindows('create', { ...event, eventId: result.eventId })
    return result
  }

  async updateEvent(change: UpdateEventParams): Promise<CalendarMutationResult> {
    const epoch = this.#rosterEpoch
    const result = await this.#api.updateEvent(change)
    const { editScope = 'single', recurrence } = change
    if (editScope === 'single' && recurrence === undefined) await this.#remember(result.event, epoch)
    else this.#tellWindows('update', change)
    return result
  }

  async respondEvent(answer: RespondEventParams): Promise<RsvpResult> {
    const { platform, eventId } = answer
    // Read before the wait, as in `deleteEvent`.
    const cache = this.#getCache()
    const result = await this.#api.respondEvent(answer)
    const { appliedScope, exceptionsComplete, exceptionsFailed = [] } = result
    const isWhole = appliedScope === 'all' && exceptionsComplete !== false && exceptionsFailed.length === 0
    await this.#tryCache(`respond_event cache degraded platform:${platform} id:${eventId}`, () =>
      cache?.setResponse(answer, isWhole ? 'all' : 'single'),
    )
    if (appliedScope === 'all') this.#tellWindows('update', answer)
    return result
  }

  async forwardEvent(forward: ForwardEventParams): Promise<CalendarMutationResult> {
    const epoch = this.#rosterEpoch
    const result = await this.#api.forwardEvent(forward)
    if (forward.inPlace?.scope === 'single') await this.#remember(result.event, epoch)
    else this.#tellWindows(forward.inPlace ? 'update' : 'create', forward)
    return result
  }

  /** Deletes on the server first: an event that it still has would come back with the next fetch. */
  async deleteEvent(deletion: DeleteEventParams): Promise<void> {
    const { platform, eventId, deleteScope = 'single' } = deletion
    // Read before the wait: afterwards the cache may belong to another user.
    const cache = this.#getCache()
    await this.#api.deleteEvent(deletion)
    await this.#tryCache<unknown>(
      `delete_event cache prune degraded platform:${platform} id:${eventId}`,
      () =>
        deleteScope === 'single'
          ? cache?.deleteOne(platform, eventId)
          : cache?.deleteSeries(platform, eventId, deleteScope),
    )
    this.#log.info('delete_event_done', { platform, id: eventId })
    this.#tellWindows('delete', deletion)
  }

  async #forget(calendars: WriteLimits): Promise<void> {
    await this.#write(ALL_TIME, [], calendars, 'forget_calendars cache write degraded')
  }

  async #readCached({ start, end, timezone }: CalendarWindow): Promise<readonly CalendarEvent[]> {
    return (await this.#getCache()?.loadByWindow({ start, end, timezone })) ?? []
  }

  async #complete(fetched: CalendarEventList, request: CalendarEventListParams) {
    const answer = this.#dedupeResponse(fetched, request)
    return _preserveUnreadEvents(answer, request, () => this.#readCached(request), this.#log)
  }

  /** Removes events that come twice in one account, which happens when the server has the account twice. */
  #dedupeResponse(answer: CalendarEventList, { start }: CalendarWindow): CalendarEventList {
    const events = dedupeEventCopies(answer.events)
    const raw = answer.events.length
    if (events.length === raw) return answer
    this.#log.warn('duplicate_events_collapsed', { raw, deduped: events.length, start })
    return { ...answer, events }
  }

  #requireEpoch(epoch: number): void {
    if (epoch !== this.#rosterEpoch) throw new ImapCalendarSessionChangedError()
  }

  #write(
    { start, end, timezone }: CalendarWindow,
    events: readonly CalendarEvent[],
    limits: WriteLimits,
    failure: string,
  ) {
    return this.#tryCache(failure, () =>
      this.#getCache()?.upsertAndDiff({ start, end, timezone }, events, limits),
    )
  }

  /** Only logs a failure, because the next fetch corrects the cache. */
  async #tryCache<Result>(
    failure: string,
    change: () => Promise<Result> | undefined,
  ): Promise<Result | undefined> {
    try {
      return await change()
    } catch (error) {
      this.#log.warn(failure, { reason: error })
      return undefined
    }
  }

  /** Stores a changed event, so that a start without a network shows it. */
  async #remember(event: CalendarEvent | undefined, epoch: number): Promise<void> {
    if (!event || epoch !== this.#rosterEpoch) return
    const { id, source, startTime } = event
    const window = { start: startTime, end: startTime, timezone: systemTimeZone() }
    await this.#write(
      window,
      [event],
      DELETE_NOTHING,
      `event cache write degraded platform:${source} id:${id}`,
    )
  }

  #tellWindows(
    action: CalendarEventsChange['action'],
    {
      platform,
      accountEmail = null,
      eventId,
    }: Readonly<{ platform: string; accountEmail?: string | null; eventId?: string }>,
  ): void {
    const change = { action, platform, accountEmail, ...(eventId && { eventId }) }
    this.#sendToAllWindows('calendar', 'onEventsChanged', change)
  }
}

const spanOf = ({ start, end }: CalendarWindow): string => `start:${start} end:${end}`

const countsOf = ({ upserted, deleted } = { upserted: 0, deleted: 0 }): string =>
  `upserted:${upserted} deleted:${deleted}`

const shiftInstant = (instant: string, byMs: number): string =>
  new Date(Date.parse(instant) + byMs).toISOString()
