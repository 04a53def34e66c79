// A folder is listed in the order of filing, and shown by date. One old message that was moved in lately makes a page
// reach far down, past mail that it does not hold; after a migration nearly all mail may lie there.

import type { ImapFlow, SearchObject } from 'imapflow'
import type { ReadRows } from './fetch-messages.ts'
import { isRefusal } from './refused-command.ts'
import {
  _withinBounds,
  fetchDates,
  imapSearchBound,
  imapWireDays,
  type SearchBounds,
} from './search-dates.ts'
import { searchUids, searchUidsByRange } from './search-uids.ts'

type ListedPage = Readonly<{
  criteria: SearchObject
  bounds: SearchBounds
  lowestUid: number
  oldestMs: number
  limit: number
  /** The pages before it have left a gap below this date, and nothing above. */
  reachedMs: number | undefined
}>

/** `untilMs` itself lies outside. */
type Times = Readonly<{ fromMs: number; untilMs: number }>

export type PassedOver = Readonly<{
  /** The newest of them: as many as a page holds, and all that have the date of the last one. */
  uids: readonly number[]
  /** When there are more: the date down to which the page is complete with these. */
  floorMs?: number
}>

/** In a folder that is roughly in order there are fewer. */
const MAX_PROBED = 500
const DAY_MS = 86_400_000

/**
 * The messages below a page that are newer than its oldest. In a folder that is in order there are none. Once pages have
 * left a gap, the newest of all that are not listed yet.
 */
export const findPassedOver = async (
  client: ImapFlow,
  readRows: ReadRows,
  page: ListedPage,
): Promise<PassedOver> => {
  const { criteria, bounds, lowestUid, oldestMs, limit, reachedMs } = page
  if (reachedMs !== undefined)
    return findNewest(client, readRows, page, { fromMs: -Infinity, untilMs: reachedMs })
  // No message arrives before its date, and a server finds arrivals without reading any header.
  const since = imapSearchBound(new Date(oldestMs + 1).toISOString(), 'since')
  const times = { fromMs: oldestMs + 1, untilMs: bounds.before?.instantMs ?? Infinity }
  const arrivedSince = { ...criteria, ...imapWireDays({ since }) }
  let hits: readonly number[] = []
  for await (const found of searchUidsByRange(client, arrivedSince, below(lowestUid), 'falling')) {
    hits = hits.concat(found)
    if (hits.length > MAX_PROBED) return findNewest(client, readRows, page, times)
  }
  const arrivedLater = await _withinBounds(readRows, hits, MAX_PROBED, { ...bounds, since })
  return takeNewest(await fetchDates(readRows, arrivedLater), times, limit)
}

/** Looks from the newest side, through longer and longer times, until one fills a page. */
const findNewest = async (
  client: ImapFlow,
  readRows: ReadRows,
  page: ListedPage,
  { fromMs, untilMs }: Times,
): Promise<PassedOver> => {
  const dates = new Map<number, number>()
  for (let days = 1; ; days *= 4) {
    const startMs = Math.min(untilMs, Date.now()) - days * DAY_MS
    const isWhole = startMs <= Math.max(fromMs, 0)
    const times = { fromMs: isWhole ? fromMs : startMs, untilMs }
    const hits = await searchTimes(client, page, times)
    const unknown = hits.filter(uid => !dates.has(uid))
    for (const [uid, dateMs] of await fetchDates(readRows, unknown)) dates.set(uid, dateMs)
    const newest = takeNewest(dates, times, page.limit)
    if (isWhole || newest.floorMs !== undefined) return newest
  }
}

/** All messages of these times that lie below the page, and others. */
const searchTimes = async (
  client: ImapFlow,
  { criteria, lowestUid }: ListedPage,
  { fromMs, untilMs }: Times,
): Promise<readonly number[]> => {
  const boundOf = (ms: number, side: 'since' | 'before') =>
    Number.isFinite(ms) ? imapSearchBound(new Date(ms).toISOString(), side) : undefined
  const { since } = imapWireDays({ since: boundOf(fromMs, 'since') })
  const sentBefore = boundOf(untilMs, 'before')?.day
  const arrivedSince = { ...criteria, ...(since && { since }) }
  const arrived = await searchUids(client, arrivedSince, below(lowestUid))
  if (arrived.length <= MAX_PROBED) return arrived
  // All mail of an import has arrived on one day.
  const sent = { ...arrivedSince, ...(since && { sentSince: since }), ...(sentBefore && { sentBefore }) }
  return searchUids(client, sent, below(lowestUid)).catch(error => {
    if (isRefusal(error)) return arrived
    throw error
  })
}

const below = (uid: number) => ({ lower: 1, upper: uid - 1 })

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
