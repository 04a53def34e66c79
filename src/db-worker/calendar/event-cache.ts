// The cache of calendar events: all that this device has read. It shows a week at once and searches without
// a network.

import { calendarSearchText } from '#shared/calendar/event-search.ts'
import { calendarTimeInstant, calendarTimeMs, inFetchWindow } from '#shared/calendar/event-time.ts'
import { sameEmail } from '#shared/mail/addresses.ts'
import type {
  CalendarDeviceSearchResult,
  CalendarEvent,
  CalendarScope,
  CalendarWindow,
  RespondEventParams,
} from '#shared/types/calendar-event.ts'
import type { StoreContext } from '../mail-store/core/store-context.ts'
import { inTransaction } from '../transaction.ts'
import {
  type Copies,
  copiesOf,
  groupCopies,
  isOtherCopyOf,
  keyOf,
  type PayloadRow,
  payloadOf,
} from './event-copies.ts'

/** Limits what an answer may overwrite and delete. */
export type CalendarWriteLimits = Readonly<{
  /** When a background fetch began. Events written or deleted here since then are newer than its answer. */
  deleteOlderThanMs?: number
  /**
   * The calendars that were asked for. When absent, every event that the answer lacks is deleted; with an
   * empty list none.
   */
  purgeCalendarIds?: readonly string[]
  purgeCalendarScopes?: readonly CalendarScope[]
}>

type TimesRow = Readonly<{ start_time: string; end_time: string | null; all_day: number }>
type CachedRow = TimesRow &
  PayloadRow &
  Readonly<{ platform: string; id: string; calendar_id: string | null; updated_at: number }>

const TAG = '[CalendarCacheStorage]'
const HOUR_MS = 60 * 60 * 1000
/** Widens the search in stored times. They are texts of any zone, so their order is off by up to a day. */
const CANDIDATE_PAD_MS = 48 * HOUR_MS
const TOMBSTONE_LIFETIME_MS = HOUR_MS / 2

/**
 * Selects events around a period. The second half finds long all-day events that begin before it and still
 * run.
 */
const CANDIDATES = `
  SELECT * FROM calendar_events WHERE start_time BETWEEN :earliest AND :latest
  UNION ALL
  SELECT * FROM calendar_events INDEXED BY idx_calendar_events_all_day
  WHERE all_day = 1 AND end_time >= :earliest AND start_time < :earliest
  ORDER BY start_time`
const RUNNING = `
  SELECT * FROM calendar_events INDEXED BY idx_calendar_events_timed
  WHERE all_day = 0 AND start_time < :latest AND end_time > :earliest
  ORDER BY start_time`
const MATCHES = `
  SELECT payload FROM calendar_events
  WHERE start_time < :upper AND end_time > :lower AND (search_text IS NULL OR NOT EXISTS (
    SELECT 1 FROM json_each(:terms) term
    WHERE instr(search_text, term.value) = 0 AND instr(search_text, plain_letters(term.value)) = 0))`
const SAVED_RANGE = `
  SELECT (SELECT min(start_time) FROM calendar_events) AS start, (SELECT max(start_time) FROM calendar_events) AS end`
const WRITE = `
  REPLACE INTO calendar_events
    (platform, id, calendar_id, start_time, end_time, all_day, title, payload, updated_at, search_text)
  VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`
const PAYLOAD = 'SELECT payload FROM calendar_events WHERE platform = ? AND id = ?'
const DELETE = 'DELETE FROM calendar_events WHERE platform = ? AND id = ?'
/** Selects the series to which an event belongs, or which began with it. */
const OCCURRENCES = `
  WITH events AS (
    SELECT id, start_time,
      coalesce(CASE WHEN json_valid(payload) THEN payload ->> 'recurringEventId' END, id) AS series
    FROM calendar_events WHERE platform = :platform)
  SELECT other.id FROM events deleted JOIN events other ON other.series = deleted.series
  WHERE deleted.id = :id AND (:scope = 'all' OR other.start_time >= deleted.start_time)`
const DELETE_UNLISTED = `
  WITH listed AS (
      SELECT value ->> 'accountId' AS account, lower(value ->> 'calendarId') AS calendar FROM json_each(:calendars)),
    events AS (
      SELECT rowid AS event, calendar_id, CASE WHEN json_valid(payload) THEN payload ELSE '{}' END AS payload
      FROM calendar_events),
    copies AS (
      SELECT event, lower(calendar_id) AS calendar, payload ->> 'accountId' AS account FROM events
      UNION ALL
      SELECT event, lower(value ->> 'calendarId'), value ->> 'accountId'
      FROM events, json_each(events.payload, '$.otherCopies'))
  DELETE FROM calendar_events WHERE rowid IN (
    SELECT event FROM copies GROUP BY event HAVING min(coalesce(
      account IN (SELECT account FROM listed) AND calendar NOT IN ('primary', 'outlook_primary')
        AND (account, calendar) NOT IN (SELECT account, calendar FROM listed), 0)))`
/** Keeps the calendar of an IMAP account, which comes with the account and has no subscription. */
const DELETE_UNSUBSCRIBED = `
  DELETE FROM calendar_events WHERE platform IN ('caldav', 'ics') AND id NOT GLOB 'imap-caldav:*'
    AND calendar_id NOT IN (SELECT value FROM json_each(?))`
/** Ignores rows written in the future: the system's clock was set back after them. */
const WRITTEN_SINCE = `
  SELECT count(*) AS count FROM calendar_events
  WHERE platform = ? AND id = ? AND updated_at BETWEEN ? AND ?`

/** Works on the file that the mail store has open, so each opening builds a new one. */
export const createCalendarCacheStorage = (store: StoreContext) => {
  /** Maps events to when the user deleted them here. An answer that is older still has them. */
  const tombstones = new Map<string, number>()

  /**
   * Runs an operation and returns `otherwise` when it fails. A failing cache loses nothing: the calendar
   * asks the server anyway.
   */
  const attempt = <Result>(name: string, subject: string, otherwise: Result, run: () => Result): Result => {
    if (!store.isOpen) return otherwise
    try {
      return run()
    } catch (error) {
      store.log.warn(`${TAG} ${name} failed ${subject}`, { reason: error })
      return otherwise
    }
  }
  const warnWhenClosed = (name: string): void => {
    if (!store.isOpen) store.log.warn(`${TAG} ${name} skipped reason:db_closed`)
  }

  const rowsIn = (window: CalendarWindow): readonly CachedRow[] => {
    const { start, end, timezone } = window
    const candidates = store.all<CachedRow>(CANDIDATES, {
      earliest: shiftTime(start, timezone, -CANDIDATE_PAD_MS),
      latest: shiftTime(end, timezone, CANDIDATE_PAD_MS),
    })
    return candidates.filter(isRowIn(window))
  }

  /**
   * Finds timed events that began before a period and still run in it. They belong to the period in which
   * they begin.
   */
  const rowsRunningAt = (time: string, timezone: string): readonly CachedRow[] => {
    const now = Date.parse(calendarTimeInstant(time, timezone))
    const running = store.all<CachedRow>(RUNNING, {
      earliest: shiftTime(time, timezone, -CANDIDATE_PAD_MS),
      latest: shiftTime(time, timezone, CANDIDATE_PAD_MS),
    })
    return running.filter(row => {
      const startMs = calendarTimeMs(row.start_time, timezone)
      const endMs = calendarTimeMs(row.end_time ?? '', timezone)
      return startMs !== null && endMs !== null && startMs < now && now < endMs
    })
  }

  const dropOldTombstones = (now: number): void => {
    for (const [key, deletedAt] of tombstones)
      if (deletedAt < now - TOMBSTONE_LIFETIME_MS) tombstones.delete(key)
  }

  const hasChangedSince = ({ source, id }: CalendarEvent, timeMs: number): boolean =>
    (tombstones.get(keyOf(source, id)) ?? -1) >= timeMs ||
    store.count(WRITTEN_SINCE, source, id, timeMs, store.now()) > 0

  const deleteRow = (platform: string, id: string): boolean => {
    const removed = store.run(DELETE, platform, id) > 0
    tombstones.set(keyOf(platform, id), store.now())
    store.log.info(`${TAG} delete_one`, { platform, id, removed })
    return removed
  }

  const write = (copies: Copies, now: number): void => {
    const [event] = copies
    const { source, id, calendarId, startTime, endTime, allDay, title } = event
    store.run(
      WRITE,
      source,
      id,
      calendarId ?? null,
      startTime,
      endTime,
      allDay ? 1 : 0,
      title,
      payloadOf(copies),
      now,
      // Joins the texts of all copies: a colleague's copy may hide the title that the user's own one has.
      [...new Set(copies.map(calendarSearchText))].join('\n'),
    )
  }

  return {
    /**
     * Returns all copies of the events in a period: first those that began earlier and still run, then the
     * others by their start. Empty also when the read fails.
     */
    loadByWindow: (window: CalendarWindow): readonly CalendarEvent[] =>
      attempt('loadByWindow', spanOf(window), [], () =>
        [...rowsRunningAt(window.start, window.timezone), ...rowsIn(window)].flatMap(copiesOf),
      ),

    /**
     * Returns events that may match, for the caller to filter. Throws when it cannot search, which is not
     * the same as finding nothing.
     */
    search(
      lowerIso: string,
      upperIso: string,
      terms: readonly string[],
    ): Readonly<{
      candidates: readonly CalendarEvent[]
      savedRange: CalendarDeviceSearchResult['savedRange']
    }> {
      if (!store.isOpen) throw new Error('calendar cache closed')
      const values = { lower: lowerIso, upper: upperIso, terms: JSON.stringify(terms) }
      const candidates = store.all<PayloadRow>(MATCHES, values).flatMap(copiesOf)
      const { start, end } = store.get<{ start: string | null; end: string | null }>(SAVED_RANGE) ?? {}
      return { candidates, savedRange: start && end ? { start, end } : null }
    },

    /** Updates a period to what the server has just answered for it, within the limits. */
    upsertAndDiff(
      window: CalendarWindow,
      fresh: readonly CalendarEvent[],
      limits: CalendarWriteLimits = {},
    ): Readonly<{ upserted: number; deleted: number }> {
      warnWhenClosed('upsertAndDiff')
      return attempt('upsertAndDiff', spanOf(window), { upserted: 0, deleted: 0 }, () => {
        const { deleteOlderThanMs } = limits
        const now = store.now()
        if (deleteOlderThanMs !== undefined) dropOldTombstones(now)
        const answered = groupCopies(fresh)
        const counts = inTransaction(store.connection, () => {
          const mayGo = mayDelete(limits, now)
          const rows = new Map(rowsIn(window).map(row => [keyOf(row.platform, row.id), row]))
          const written = [...answered].filter(
            ([, [event]]) => deleteOlderThanMs === undefined || !hasChangedSince(event, deleteOlderThanMs),
          )
          for (const [key, copies] of written) {
            const row = rows.get(key)
            const others = row ? copiesOf(row).filter(copy => !mayGo(row, copy)) : []
            write([...copies, ...others.filter(isOtherCopyOf(copies))], now)
          }
          const missing = [...rows].flatMap(([key, row]) => (answered.has(key) ? [] : row))
          let deleted = 0
          for (const row of missing) {
            const copies = copiesOf(row)
            const [first, ...others] = copies.filter(copy => !mayGo(row, copy))
            if (!first && mayGo(row, copies[0])) deleted += store.run(DELETE, row.platform, row.id)
            else if (first && others.length + 1 < copies.length) write([first, ...others], now)
          }
          return { upserted: written.length, deleted }
        })
        const { upserted, deleted } = counts
        store.log.info(`${TAG} upsertAndDiff upserted:${upserted} deleted:${deleted} ${spanOf(window)}`)
        return counts
      })
    },

    /** Returns whether the event was cached. */
    deleteOne(platform: string, id: string): boolean {
      warnWhenClosed('deleteOne')
      return attempt('deleteOne', `platform:${platform} id:${id}`, false, () => deleteRow(platform, id))
    },

    /** Deletes an event and others of its series: all of them, or those that follow it. */
    deleteSeries: (platform: string, id: string, scope: 'following' | 'all'): void =>
      attempt('deleteSeries', `platform:${platform} id:${id}`, undefined, () => {
        const others = store.all<{ id: string }>(OCCURRENCES, { platform, id, scope })
        inTransaction(store.connection, () => {
          for (const deleted of new Set([id, ...others.map(other => other.id)])) deleteRow(platform, deleted)
        })
      }),

    /**
     * Deletes the events of unlisted calendars. Concerns only accounts that have a calendar in the list,
     * which must be complete for them.
     */
    keepListed: (calendars: readonly CalendarScope[]): void =>
      attempt('keepListed', `calendars:${calendars.length}`, undefined, () => {
        const removed = store.run(DELETE_UNLISTED, { calendars: JSON.stringify(calendars) })
        if (removed > 0) store.log.info(`${TAG} keep_listed`, { removed })
      }),

    /** Deletes the events of subscriptions that have ended. Takes the calendars of all present ones. */
    keepSubscribed: (calendarIds: readonly string[]): void =>
      attempt('keepSubscribed', `calendars:${calendarIds.length}`, undefined, () => {
        const removed = store.run(DELETE_UNSUBSCRIBED, JSON.stringify(calendarIds))
        if (removed > 0) store.log.info(`${TAG} keep_subscribed`, { removed })
      }),

    /** Stores the user's answer to an invitation, which the server accepts without sending the event back. */
    setResponse: (
      { platform, eventId: id, response, accountEmail }: RespondEventParams,
      scope: 'single' | 'all',
    ): void =>
      attempt('setResponse', `platform:${platform} id:${id}`, undefined, () => {
        const answered =
          scope === 'all' ? store.all<{ id: string }>(OCCURRENCES, { platform, id, scope }) : [{ id }]
        inTransaction(store.connection, () => {
          for (const { id: occurrence } of answered) {
            const row = store.get<PayloadRow>(PAYLOAD, platform, occurrence)
            const copies = row ? copiesOf(row) : []
            const [first, ...others] = copies.map(copy =>
              copies.length === 1 || sameEmail(copy.accountEmail, accountEmail)
                ? { ...copy, myResponseStatus: response }
                : copy,
            )
            if (first) write([first, ...others], store.now())
          }
        })
      }),

    clearAll: (): void =>
      attempt('clearAll', 'events:all', undefined, () => {
        store.run('DELETE FROM calendar_events')
        store.log.info(`${TAG} cleared_all`)
      }),

    /** Deletes the events outside a period, to keep the table from growing with time. Returns how many. */
    pruneOutside: (band: CalendarWindow): number =>
      attempt('pruneOutside', spanOf(band), 0, () => {
        const isInBand = isRowIn(band)
        const removed = inTransaction(store.connection, () => {
          const outside = store
            .all<CachedRow>('SELECT platform, id, start_time, end_time, all_day FROM calendar_events')
            .filter(row => !isInBand(row))
          for (const { platform, id } of outside) store.run(DELETE, platform, id)
          return outside.length
        })
        store.log.info(`${TAG} prune_outside removed:${removed} ${spanOf(band)}`)
        return removed
      }),
  }
}

export type CalendarCacheStorage = ReturnType<typeof createCalendarCacheStorage>

const spanOf = ({ start, end }: CalendarWindow): string => `start:${start} end:${end}`

const shiftTime = (time: string, timezone: string, byMs: number): string =>
  new Date(Date.parse(calendarTimeInstant(time, timezone)) + byMs).toISOString()

const isRowIn = (window: CalendarWindow): ((row: TimesRow) => boolean) => {
  const isIn = inFetchWindow(window)
  return row => isIn({ startTime: row.start_time, endTime: row.end_time, allDay: row.all_day === 1 })
}

/**
 * Returns a function that checks whether a copy may be deleted when it is missing from the answer. An answer
 * says nothing about calendars that it was not asked for.
 */
const mayDelete = (
  { deleteOlderThanMs = Infinity, purgeCalendarIds, purgeCalendarScopes }: CalendarWriteLimits,
  now: number,
) => {
  const ids = purgeCalendarIds && new Set(purgeCalendarIds)
  const scopes =
    purgeCalendarScopes &&
    new Set(purgeCalendarScopes.map(({ accountId, calendarId }) => scopeKey(accountId, calendarId)))
  /** Called without a copy for a row that cannot be read. */
  return (row: CachedRow, copy: CalendarEvent | undefined): boolean => {
    const calendarId = copy ? copy.calendarId : row.calendar_id
    if (deleteOlderThanMs <= row.updated_at && row.updated_at <= now) return false
    if (ids && !ids.has(calendarId ?? '')) return false
    if (!scopes) return true
    if (!copy?.accountId || !calendarId) return false
    return scopes.has(scopeKey(copy.accountId, calendarId))
  }
}

const scopeKey = (accountId: string, calendarId: string): string => `${accountId}\0${calendarId}`
