// A folder is listed in the order in which its mail was filed, but shown by date. One old message that was
// moved in recently makes a page reach far down, past newer mail that it does not contain. After a migration
// this may be nearly all mail.

import type { ImapFlow, SearchObject } from 'imapflow'
import type { ReadRows } from './fetch-messages.ts'
import { isRefusal } from './refused-command.ts'
import {
  _withinBounds,
  DATE_QUERY,
  fetchDates,
  imapSearchBound,
  imapWireDays,
  readDateMs,
  type SearchBounds,
} from './search-dates.ts'
import { searchUids } from './search-uids.ts'

type ListedPage = Readonly<{
  criteria: SearchObject
  bounds: SearchBounds
  lowestUid: number
  oldestMs: number
  limit: number
  /** Earlier pages have left a gap below this date, and none above it. */
  reachedMs: number | undefined
}>

/** `untilMs` is exclusive. */
type Times = Readonly<{ fromMs: number; untilMs: number }>

export type PassedOver = Readonly<{
  /** The newest of these messages: as many as a page holds, and all others with the date of the last one. */
  uids: readonly number[]
  /** Set when there are more: together with these messages, the page is complete down to this date. */
  floorMs?: number
}>

/** A folder that is roughly in order has fewer. */
const MAX_PROBED = 500
/** Number of messages read to learn how the dates of a folder are distributed. */
const SAMPLES = 200
/** Servers date a message without a valid Date header to 1970. It is shown by its time of arrival. */
const FIRST_SENT = new Date('1971-01-01')

/**
 * Finds the messages below a page that are newer than its oldest one. A folder in order has none. Once pages
 * have left a gap, returns the newest messages that are not listed yet.
 */
export const findPassedOver = async (
  client: ImapFlow,
  readRows: ReadRows,
  page: ListedPage,
): Promise<PassedOver> => {
  const { criteria, bounds, lowestUid, oldestMs, limit, reachedMs } = page
  const times = {
    fromMs: reachedMs === undefined ? oldestMs + 1 : -Infinity,
    untilMs: Math.min(reachedMs ?? Infinity, bounds.before?.instantMs ?? Infinity),
  }
  // No message arrives before its date, and a server can search by arrival without reading any header.
  const since = boundOf(times.fromMs, 'since')
  const arrivedSince = { ...criteria, ...imapWireDays({ since }) }
  let hits = await searchUids(client, arrivedSince, { lower: 1, upper: lowestUid - 1 })
  if (hits.length > MAX_PROBED) {
    const { datesMs, haveArrived } = await takeSamples(readRows, hits, times)
    if (datesMs.length > 0 || reachedMs !== undefined)
      return findNewest(client, readRows, page, times, { samplesMs: datesMs, hitCount: hits.length })
    // Otherwise it was a busy day, and the search finds all of its mail.
    if (haveArrived) hits = await searchTimes(client, page, times)
  }
  const arrivedLater = await _withinBounds(readRows, hits, Infinity, { ...bounds, since })
  return takeNewest(await fetchDates(readRows, arrivedLater), times, limit)
}

/** Returns the dates within the times, latest first, and whether any message has arrived within them. */
const takeSamples = async (
  readRows: ReadRows,
  hits: readonly number[],
  { fromMs, untilMs }: Times,
): Promise<Readonly<{ datesMs: readonly number[]; haveArrived: boolean }>> => {
  const step = Math.ceil(hits.length / SAMPLES)
  const uids = hits.filter((_, index) => index % step === 0)
  const rows = await readRows(uids, DATE_QUERY)
  return {
    datesMs: rows
      .map(readDateMs)
      .filter(ms => ms >= fromMs && ms < untilMs)
      .sort((a, b) => b - a),
    haveArrived: rows.some(({ internalDate }) => new Date(internalDate ?? Number.NaN).getTime() >= fromMs),
  }
}

/** Uses the samples to estimate from which date on there are enough messages to fill a page. */
const findNewest = async (
  client: ImapFlow,
  readRows: ReadRows,
  page: ListedPage,
  { fromMs, untilMs }: Times,
  { samplesMs, hitCount }: Readonly<{ samplesMs: readonly number[]; hitCount: number }>,
): Promise<PassedOver> => {
  for (let wanted = 2 * page.limit; ; wanted *= 4) {
    const startMs = samplesMs[Math.ceil((wanted * SAMPLES) / hitCount)]
    const times = { fromMs: startMs ?? fromMs, untilMs }
    const newest = takeNewest(
      await fetchDates(readRows, await searchTimes(client, page, times)),
      times,
      page.limit,
    )
    if (startMs === undefined || newest.floorMs !== undefined) return newest
  }
}

/** Finds all messages of these times below the page, and some others. */
const searchTimes = async (
  client: ImapFlow,
  { criteria, lowestUid }: ListedPage,
  { fromMs, untilMs }: Times,
): Promise<readonly number[]> => {
  const range = { lower: 1, upper: lowestUid - 1 }
  const { since } = imapWireDays({ since: boundOf(fromMs, 'since') })
  const sentBefore = boundOf(untilMs, 'before')?.day
  const arrivedSince = { ...criteria, ...(since && { since }) }
  const arrived = await searchUids(client, arrivedSince, range)
  if (arrived.length <= MAX_PROBED) return arrived
  // All mail of an import has arrived on one day. Not every server can search by the Date header.
  const sent = {
    ...arrivedSince,
    ...(since && { not: { sentSince: FIRST_SENT, sentBefore: since } }),
    ...(sentBefore && { sentBefore }),
  }
  return searchUids(client, sent, range).catch(error => {
    if (isRefusal(error)) return arrived
    throw error
  })
}

const boundOf = (ms: number, side: 'since' | 'before') =>
  Number.isFinite(ms) ? imapSearchBound(new Date(ms).toISOString(), side) : undefined

const takeNewest = (
  dates: ReadonlyMap<number, number>,
  { fromMs, untilMs }: Times,
  limit: number,
): PassedOver => {
  const inside = [...dates].filter(([, dateMs]) => dateMs >= fromMs && dateMs < untilMs)
  const floorMs = inside.map(([, dateMs]) => dateMs).sort((a, b) => b - a)[limit - 1]
  const uids = inside.filter(([, dateMs]) => dateMs >= (floorMs ?? fromMs)).map(([uid]) => uid)
  return { uids, ...(floorMs !== undefined && { floorMs }) }
}
