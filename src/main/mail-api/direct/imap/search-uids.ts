// UID SEARCH in the open folder. A server returns all hits in one line, and a line over 1 MiB ends the
// connection, so a large folder is searched in ranges.

import type { ImapFlow, SearchObject } from 'imapflow'
import { carryOut } from './refused-command.ts'
import { splitUidSets } from './uid-sets.ts'

/** Both ends are inclusive. `upper` is infinite for a range without an end. */
export type UidRange = Readonly<{ lower: number; upper: number }>

export type UidOrder = 'rising' | 'falling'

const ALL_UIDS: UidRange = { lower: 1, upper: Infinity }
const MESSAGES_PER_SEARCH = 50_000
/** More than a page holds. */
const NEWEST_UIDS = 1000

/**
 * Returns all hits, in rising order. `isRefusal` recognises the error of a search that the server has
 * refused.
 */
export const searchUids = async (
  client: ImapFlow,
  criteria: SearchObject,
  range = ALL_UIDS,
): Promise<readonly number[]> => (await Array.fromAsync(searchUidsByRange(client, criteria, range))).flat()

/**
 * Returns those of the messages that are in the folder. A FETCH without a row proves nothing: servers leave
 * rows out when they are busy or cannot read a message.
 */
export const findPresent = async (client: ImapFlow, uids: readonly number[]): Promise<Set<number>> => {
  const present = new Set<number>()
  for (const uid of splitUidSets(uids)) {
    const search = () => client.search({ deleted: false, uid }, { uid: true })
    for (const hit of await carryOut(client, 'IMAP search failed', search)) present.add(hit)
  }
  return present.intersection(new Set(uids))
}

/** Returns the hits range by range, for callers that can stop early. No list is empty. */
export async function* searchUidsByRange(
  client: ImapFlow,
  criteria: SearchObject,
  range = ALL_UIDS,
  order: UidOrder = 'rising',
): AsyncGenerator<readonly number[]> {
  for await (const { lower, upper } of listRanges(client, criteria, range, order)) {
    const uid = `${lower}:${upper === Infinity ? '*' : upper}`
    const answer = await carryOut(client, 'IMAP search failed', () =>
      client.search({ ...criteria, uid }, { uid: true }),
    )
    // "*" is the highest UID that exists, even when it is below the other end.
    const hits = answer.filter(hit => hit >= lower && hit <= upper)
    if (hits.length > 0) yield hits.sort(order === 'rising' ? (a, b) => a - b : (a, b) => b - a)
  }
}

async function* listRanges(
  client: ImapFlow,
  criteria: SearchObject,
  range: UidRange,
  order: UidOrder,
): AsyncGenerator<UidRange> {
  const newest = order === 'falling' && isUnfiltered(criteria) ? findNewestPart(client, range) : undefined
  if (newest) yield newest
  yield* await splitRange(client, newest ? { ...range, upper: newest.lower - 1 } : range, order)
}

/** Whether the search excludes nothing but mail that is marked as deleted. */
const isUnfiltered = ({ deleted, ...conditions }: SearchObject): boolean =>
  deleted === false && Object.keys(conditions).length === 0

/**
 * Without a condition nearly every message is a hit, and reading the UIDs of a whole folder would take
 * longer than reading the page they are for.
 */
const findNewestPart = (client: ImapFlow, { lower, upper }: UidRange): UidRange | undefined => {
  const { exists = 0, uidNext = Infinity } = client.mailbox || {}
  const start = Math.min(upper, uidNext - 1) - NEWEST_UIDS + 1
  return exists > NEWEST_UIDS && Number.isFinite(start) && start > lower ? { lower: start, upper } : undefined
}

const splitRange = async (client: ImapFlow, range: UidRange, order: UidOrder): Promise<UidRange[]> => {
  const { lower, upper } = range
  const { exists = 0, uidNext = Infinity } = client.mailbox || {}
  if (exists === 0 || lower > upper) return []
  const uidCount = Math.min(upper, uidNext - 1) - lower + 1
  if (Math.min(exists, uidCount) <= MESSAGES_PER_SEARCH) return [range]

  // UIDs have gaps, so the borders are counted in sequence numbers.
  const borders = Array.from({ length: Math.ceil(exists / MESSAGES_PER_SEARCH) - 1 }, (_, n) => {
    const passed = (n + 1) * MESSAGES_PER_SEARCH
    return (order === 'rising' ? passed : exists - passed) + 1
  })
  const rows = await client.fetchAll(borders.toSorted((a, b) => a - b).join(','), { uid: true })
  const inside = rows.map(({ uid }) => uid).filter(uid => uid > lower && uid <= upper)
  const starts = [lower, ...new Set(inside)].sort((a, b) => a - b)
  const ranges = starts.map((start, n) => ({ lower: start, upper: (starts[n + 1] ?? upper + 1) - 1 }))
  return order === 'rising' ? ranges : ranges.reverse()
}
