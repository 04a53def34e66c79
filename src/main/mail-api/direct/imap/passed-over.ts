// A folder is listed in the order of filing, and shown by date. One old message that was moved in lately makes a page
// reach far down, past mail that it does not hold.

import type { ImapFlow, SearchObject } from 'imapflow'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import {
  _withinBounds,
  fetchDates,
  imapSearchBound,
  imapWireDays,
  type SearchBounds,
} from './search-dates.ts'
import { searchUidsByRange } from './search-uids.ts'

type ListedPage = Readonly<{
  criteria: SearchObject
  bounds: SearchBounds
  lowestUid: number
  oldestMs: number
  limit: number
}>

export type PassedOver = Readonly<{
  /** The newest of them, at most as many as a page holds. */
  uids: readonly number[]
  /** When there are more: the date down to which the page is complete with these. */
  floorMs?: number
}>

/** Mail that is filed even further from its date is left to the repair. */
const MAX_PROBED = 500

/** The messages below a page that are newer than its oldest. In a folder that is in order there are none. */
export const findPassedOver = async (
  client: ImapFlow,
  credentials: MailCredentials,
  { criteria, bounds, lowestUid, oldestMs, limit }: ListedPage,
): Promise<PassedOver> => {
  // No message arrives before its date, and a server finds arrivals without reading any header.
  const since = imapSearchBound(new Date(oldestMs + 1).toISOString(), 'since')
  const range = { lower: 1, upper: lowestUid - 1 }
  let hits: readonly number[] = []
  for await (const found of searchUidsByRange(
    client,
    { ...criteria, ...imapWireDays({ since }) },
    range,
    'falling',
  )) {
    hits = hits.concat(found).slice(0, MAX_PROBED)
    if (hits.length === MAX_PROBED) break
  }
  const arrivedLater = await _withinBounds(client, credentials, hits, MAX_PROBED, { ...bounds, since })
  const newer = [...(await fetchDates(client, credentials, arrivedLater))]
    .map(([uid, dateMs]) => ({ uid, dateMs }))
    .filter(({ dateMs }) => dateMs > oldestMs)
    .sort((a, b) => b.dateMs - a.dateMs)
  const last = newer[limit - 1]
  return { uids: newer.slice(0, limit).map(({ uid }) => uid), ...(last && { floorMs: last.dateMs }) }
}
