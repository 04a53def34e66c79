// SEARCH only knows whole days, in a time zone of the server's choice. So the server is asked for enough
// days, and its hits are reduced to the exact times afterwards.

import type { FetchMessageObject, SearchObject } from 'imapflow'
import { getLogger } from '#main/foundation/logger.ts'
import { parseDate } from '../mime/parse-date.ts'
import { NativeMailError } from '../native-mail-error.ts'
import type { ReadRows } from './fetch-messages.ts'
import { IMAP_LOG_TAG } from './imap-connect.ts'
import { chunksOf } from './uid-sets.ts'

/** `day` is midnight UTC. A bound that was given as a day has no `instantMs`. */
export type SearchBound = Readonly<{ day: Date; instantMs?: number }>

/** `since` is inclusive, `before` exclusive. */
export type SearchBounds = Readonly<{
  before?: SearchBound | undefined
  since?: SearchBound | undefined
  /** `before` also admits mail that is dated earlier but arrived later, such as all mail of an import. */
  admitsLateArrivals?: boolean | undefined
}>

const DAY_MS = 86_400_000
const MAX_ZONE_MS = 14 * 3_600_000
const BOUND_PROBE_CHUNK = 250
const BARE_DAY = /^\d{4}-\d{2}-\d{2}$/

export const DATE_QUERY = { envelope: true, internalDate: true }

const log = getLogger('main')

/** Returns undefined for a text that is no date. */
export const imapSearchBound = (
  value: string | undefined,
  side: keyof SearchBounds,
): SearchBound | undefined => {
  const instantMs = Date.parse(value ?? '')
  if (!value || Number.isNaN(instantMs)) return undefined
  if (BARE_DAY.test(value)) {
    const day = new Date(instantMs)
    // The parser turns 30 February into a day in March.
    return day.toISOString().startsWith(value) ? { day } : undefined
  }
  const widenedMs = side === 'before' ? instantMs + MAX_ZONE_MS + DAY_MS : instantMs - MAX_ZONE_MS
  return { day: new Date(Math.floor(widenedMs / DAY_MS) * DAY_MS), instantMs }
}

/** Servers count from 1970, so "since" an earlier day is no condition. */
export const imapWireDays = ({ before, since, admitsLateArrivals }: SearchBounds): SearchObject => ({
  ...(before &&
    (admitsLateArrivals
      ? { or: [{ before: before.day }, { sentBefore: before.day }] }
      : { before: before.day })),
  ...(since && since.day.getTime() > 0 && { since: since.day }),
})

/** Returns the candidates within the exact bounds, in their order. Stops once it has `want` of them. */
export const _withinBounds = async (
  readRows: ReadRows,
  candidates: readonly number[],
  want: number,
  { before, since, admitsLateArrivals }: SearchBounds,
): Promise<readonly number[]> => {
  if (before?.instantMs === undefined && since?.instantMs === undefined) return candidates
  const beforeMs = before?.instantMs ?? Infinity
  const sinceMs = since?.instantMs ?? -Infinity
  const kept: number[] = []
  let trimmed = 0
  const chunkSize = want === Infinity ? candidates.length : BOUND_PROBE_CHUNK
  for (const chunk of chunksOf(candidates, chunkSize)) {
    if (kept.length >= want) break
    const arrivals = await fetchArrivals(readRows, chunk)
    const late = admitsLateArrivals ? chunk.filter(uid => (arrivals.get(uid) ?? Number.NaN) >= beforeMs) : []
    const dates = await fetchDates(readRows, late)
    for (const uid of chunk) {
      const arrivedAtMs = arrivals.get(uid)
      if (arrivedAtMs === undefined || kept.length >= want) continue
      if ((dates.get(uid) ?? arrivedAtMs) >= beforeMs || arrivedAtMs < sinceMs) trimmed++
      else kept.push(uid)
    }
  }
  if (trimmed > 0)
    log.info(`${IMAP_LOG_TAG} List bound trim`, { candidates: candidates.length, trimmed, kept: kept.length })
  return kept
}

/** Returns the dates under which the messages are shown, by UID. */
export const fetchDates = async (
  readRows: ReadRows,
  uids: readonly number[],
): Promise<ReadonlyMap<number, number>> => {
  if (uids.length === 0) return new Map()
  const rows = await readRows(uids, DATE_QUERY)
  return new Map(rows.map(row => [row.uid, readDateMs(row)]))
}

/** Returns the date under which a message is shown. Needs a row of `DATE_QUERY`. */
export const readDateMs = ({ envelope, internalDate }: FetchMessageObject): number =>
  Date.parse(parseDate(envelope?.date ?? '') ?? parseDate(internalDate ?? '') ?? '')

/** By UID. A message without INTERNALDATE gets NaN, which is outside no bound. */
const fetchArrivals = async (readRows: ReadRows, uids: readonly number[]) => {
  const rows = await readRows(uids, { internalDate: true })
  if (rows.length === 0)
    throw new NativeMailError('provider_unavailable', 'IMAP FETCH answered none of the searched messages')
  return new Map(rows.map(({ uid, internalDate }) => [uid, new Date(internalDate ?? Number.NaN).getTime()]))
}
