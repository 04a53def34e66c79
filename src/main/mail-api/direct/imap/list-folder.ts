// Lists a folder: in pages, newest first, or from a sync cursor on, with the changes to the messages that
// the cursor remembers.

import type { FetchMessageObject, ImapFlow, SearchObject } from 'imapflow'
import { getLogger } from '#main/foundation/logger.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { messageIdentity, messageRef } from '../message-ref.ts'
import { decodeMessages } from '../mime/decode-message.ts'
import type { DecodedEmail } from '../mime/decoded-email.ts'
import type { MailPriority, NativeImap, NativeListPage, NativeListParams } from '../native-imap.ts'
import { NativeMailError } from '../native-mail-error.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { _fetch, fetchWithRequiredBodies, SEARCH_BODY_LIMIT } from './fetch-messages.ts'
import { decodeCursor, encodeCursor, flagsToRemember, type NativeFolderCursor } from './folder-cursor.ts'
import { INBOX, isInbox } from './folder-roles.ts'
import { IMAP_LOG_TAG } from './imap-connect.ts'
import { findAbsent, findChanges } from './known-messages.ts'
import { filterLocally, isMatchedLocally, type ListQuery, planQuery } from './list-query.ts'
import { examineFolder, isMissingFolder, type OpenFolder } from './open-folder.ts'
import { findPassedOver } from './passed-over.ts'
import { readAhead } from './read-ahead.ts'
import { isRefusal } from './refused-command.ts'
import { _withinBounds, imapSearchBound, imapWireDays } from './search-dates.ts'
import { searchUids, searchUidsByRange } from './search-uids.ts'
import type { ImapContext, RowReader } from './session-context.ts'

/** One listing on its connection. It is incremental when `sync` is set. */
type Listing = Readonly<{
  client: ImapFlow
  reader: RowReader
  credentials: MailCredentials
  folder: OpenFolder
  params: NativeListParams
  limit: number
  includeBody: boolean
  /**
   * Decoded from the sync token. With it set, the search runs upwards from the UID after
   * `lastUid`, and no page token is returned.
   */
  sync: NativeFolderCursor | undefined
  page: NativeFolderCursor | undefined
  /** The server cannot search by the Date header. */
  comparesDates?: boolean
}>

type Candidates = Readonly<{
  /** The query as it was really matched. */
  query: ListQuery
  /** In the order of the listing. */
  uids: readonly number[]
  hasMore: boolean
  /** Includes the hits that the date bounds have removed. */
  highestHit: number
}>

/**
 * `rows` can hold more messages than `emails`, since a local text match drops emails but not rows.
 * The sync cursor is built from the rows.
 */
type Selection = Readonly<{
  rows: readonly FetchMessageObject[]
  emails: readonly DecodedEmail[]
  hasMore: boolean
  /** The next page starts after this message. */
  lastCoveredUid: number | undefined
  /**
   * Set while `findPassedOver` reports a floor. It travels in the page token and comes back to the
   * next page as `reachedMs`.
   */
  floorMs?: number | undefined
}>

const DEFAULT_LIMIT = 50
/**
 * Also the number of candidates taken when the text is matched on this device.
 */
const MAX_LIMIT = 200
/**
 * A folder that is opened for the first time comes with its bodies. Over a slow line they would delay the
 * list for minutes, and a broken connection would start it all again. Bodies left out here are read ahead,
 * or when their message is opened.
 */
const BODY_TIME_MS = 3000

const log = getLogger('main')

/**
 * `since` is a `list` call with a sync token made on the spot, so both take the same path through
 * `buildPage`. `absentFrom` runs on its own and never touches the cursors.
 */
export const listFolder = (context: ImapContext): Pick<NativeImap, 'list' | 'since' | 'absentFrom'> => {
  const { credentials, _run, _runReading } = context

  /** A list of folders without the inbox is incomplete and proves nothing. */
  const isFolderGone = async (path: string, priority: MailPriority): Promise<boolean> => {
    context._invalidateFolders()
    const listed = await context.folders(priority)
    // The inbox test also covers an empty list, for which `every` alone would be true and report
    // the folder as gone.
    return listed.some(folder => isInbox(folder.path)) && listed.every(folder => folder.path !== path)
  }

  const list = readAhead(async params => {
    const { priority = 'foreground', includeBody = true, signal } = params
    const path = params.folderId || INBOX
    const sync = decodeCursor(credentials, path, params.syncToken)
    const page = decodeCursor(credentials, path, params.pageToken)
    // Gives a whole number from 1 to 200: a missing limit becomes 50, 2.9 becomes 2, 0 and NaN
    // become 1, and 500 becomes 200.
    const limit = Math.min(Math.max(Math.trunc(params.limit ?? DEFAULT_LIMIT) || 1, 1), MAX_LIMIT)
    const listOn = async (client: ImapFlow, reader: RowReader) => {
      const folder = await examineFolder(client, path)
      // UIDs in either cursor mean nothing under another UIDVALIDITY, so this has to come before
      // they bound a search.
      if ([sync, page].some(cursor => cursor && cursor.validity !== folder.validity))
        throw new NativeMailError('history_expired', 'IMAP UIDVALIDITY changed; resync this folder')
      // Later the client has a `uidNext` of its own: the one after the newest UID it has seen.
      const isUidNextTold = Boolean(folder.mailbox.uidNext)
      const listing = { client, reader, credentials, folder, params, limit, includeBody, sync, page }
      const listed = await buildPage(listing).catch(error => {
        // Some servers never search by date, and some fail while they cannot read one of the messages.
        if (!isRefusal(error) || !params.fillsGaps || !params.beforeDate) throw error
        // Builds the whole page again, this time without the upper date in the search criteria.
        // `_withinBounds` still receives that bound.
        return buildPage({ ...listing, comparesDates: true })
      })
      const { total, emails, deleted } = listed
      const hasNews = sync !== undefined && emails.length + deleted.length > 0
      const { mayHideUnread } = context._noteListedMail(path, { total, hasNews })
      // Listings search with `deleted: false`, so unread messages that are marked as deleted never
      // show up in them. They are counted separately here.
      if (sync && mayHideUnread) {
        const hidden = await searchUids(client, { seen: false, deleted: true })
        const uidNext = isUidNextTold ? folder.mailbox.uidNext : undefined
        context._noteHiddenUnread(path, { total, uidNext, count: hidden.length })
      }
      return listed
    }
    return _runReading('list', path, priority, listOn, signal)
  }, context._changeCount)

  return {
    list,

    since(uid, uidvalidity, includeBody = false) {
      // With `known` empty, `findChanges` gets no earlier messages to compare. For `uid` 120 the
      // search starts at 121.
      const syncToken = encodeCursor(credentials, INBOX, { validity: uidvalidity, lastUid: uid, known: [] })
      return list({ folderId: INBOX, syncToken, includeBody, priority: 'background' })
    },

    async absentFrom(path, refs, { priority = 'background', countsHidden = false } = {}) {
      if (refs.length === 0) return []
      try {
        return await _run('verify_absent', path, priority, async client =>
          findAbsent(client, credentials, await examineFolder(client, path), refs, countsHidden),
        )
      } catch (error) {
        // The error alone does not prove that the messages are gone. A newly requested folder list
        // must confirm it, and then every ref counts as absent.
        if (isMissingFolder(error) && (await isFolderGone(path, priority))) return refs
        throw error
      }
    },
  }
}

/**
 * Searches for UIDs, reads their rows, adds messages that the UID order passed over, and then
 * looks up changes to the remembered ones. The cursors come last because they depend on all of
 * these results.
 */
const buildPage = async (listing: Listing): Promise<NativeListPage> => {
  const { client, reader, credentials, folder, includeBody, sync } = listing
  const { path, validity, mailbox } = folder
  // Read before the search, since the client raises `uidNext` for every UID that the server mentions, listed
  // or not.
  const headAtOpening = (mailbox.uidNext || 1) - 1
  const candidates = await findCandidates(listing, planQuery(credentials, path, listing.params.query))
  const { rows, emails, hasMore, lastCoveredUid, floorMs } = await fillGaps(
    listing,
    await readCandidates(listing, candidates),
  )

  const { changedUids, deletedUids } = await findChanges(client, credentials, folder, sync?.known ?? [])
  const changedRows = await _fetch(reader.readRows, changedUids, { includeBody })
  // Starts from the remembered flags, removes deleted messages and then overwrites with the flags
  // just read. It goes by rows, so messages that failed the local text match are remembered too.
  const known = new Map(sync?.known)
  for (const uid of deletedUids) known.delete(uid)
  for (const { uid, flags } of [...rows, ...changedRows]) known.set(uid, flagsToRemember(flags))

  // Covers servers that report no `uidNext`, where `headAtOpening` is 0, and mail that arrived
  // after opening. With `uidNext` 501 and a hit at 503, the head is 503.
  const head = Math.max(headAtOpening, candidates.highestHit)
  // A sync may stop early, so it advances just to the last UID it covered, or stays put if it
  // found none. A first listing starts at the head, as older messages are reached through page
  // tokens.
  const reached = sync ? (lastCoveredUid ?? sync.lastUid) : head
  // Holds the cursor below messages that the reader may still deliver. If 503 is reached but 498
  // is outstanding, `lastUid` becomes 497 and the next sync covers 498 and up again.
  const belowThoseToCome = candidates.uids.filter(uid => reader.mayComeLater(uid)).map(uid => uid - 1)
  const cursor = { validity, lastUid: Math.min(reached, ...belowThoseToCome), known: [...known] }
  const hasNextPage = !sync && hasMore && lastCoveredUid !== undefined
  return {
    emails: [...emails, ...(await decodeMessages(changedRows, path, validity, credentials))],
    total: mailbox.exists,
    hasMore,
    syncToken: encodeCursor(credentials, path, cursor),
    pageToken: hasNextPage
      ? encodeCursor(credentials, path, { ...cursor, before: lastCoveredUid, floorMs })
      : null,
    deleted: deletedUids.map(uid => messageRef(credentials.account_id, path, validity, uid)),
    uidvalidity: validity,
    ...(floorMs !== undefined && { floorMs }),
  }
}

const findCandidates = async (listing: Listing, query: ListQuery): Promise<Candidates> => {
  try {
    return await searchCandidates(listing, query)
  } catch (error) {
    // Other refusals pass through, so that `list` can retry them without the date search.
    if (!isRefusal(error) || query.matchedBy !== 'server') throw error
    log.info(`${IMAP_LOG_TAG} Search text refused`, {
      accountId: shortHash(listing.credentials.account_id),
      folder: listing.folder.path,
      fallback: 'local_headers',
    })
    // The server no longer narrows by text, so up to `MAX_LIMIT` candidates are read and
    // `filterLocally` picks the matches from their headers.
    return searchCandidates(listing, { matchedBy: 'local_headers', text: query.text })
  }
}

const planSearch = ({ params, comparesDates }: Listing) => {
  const before = imapSearchBound(params.beforeDate, 'before')
  // When dates are compared here, the upper bound needs an instant. The start of its day serves
  // unless the bound brings its own `instantMs`, which wins because it is spread last.
  const bounds = {
    before: before && comparesDates ? { instantMs: before.day.getTime(), ...before } : before,
    since: imapSearchBound(params.afterDate, 'since'),
    admitsLateArrivals: params.fillsGaps,
  }
  const criteria: SearchObject = {
    deleted: false,
    ...(params.filters?.unread && { seen: false }),
    ...(params.filters?.flagged && { flagged: true }),
    ...imapWireDays(comparesDates ? { since: bounds.since } : bounds),
  }
  return { bounds, criteria }
}

const searchCandidates = async (listing: Listing, query: ListQuery): Promise<Candidates> => {
  const { client, reader, sync, page } = listing
  const { bounds, criteria: conditions } = planSearch(listing)
  const criteria = { ...conditions, ...(query.matchedBy === 'server' && query.criteria) }
  // Both ends are inclusive. A sync from 120 starts at 121, a page before 80 ends at 79, and
  // without cursors the range is 1 to Infinity.
  const range = { lower: (sync?.lastUid ?? 0) + 1, upper: (page?.before ?? Infinity) - 1 }
  const take = isMatchedLocally(query) ? MAX_LIMIT : listing.limit
  const uids: number[] = []
  let highestHit = 0
  // A sync must rise: if it stops at the limit, what is left lies above the new cursor and is
  // found next time. Falling order gives the newest UIDs first.
  for await (const hits of searchUidsByRange(client, criteria, range, sync ? 'rising' : 'falling')) {
    // Looks at both ends because the hits may run in either direction. An empty batch counts as 0.
    highestHit = Math.max(highestHit, hits[0] ?? 0, hits.at(-1) ?? 0)
    // One more than the page holds, to learn whether there is a next page.
    const want = take + 1 - uids.length
    // `want` shrinks with each batch: for a page of 50 with 30 UIDs collected it is 21. The slice
    // is needed as `_withinBounds` may return more.
    uids.push(...(await _withinBounds(reader.readRows, hits, want, bounds)).slice(0, want))
    if (uids.length > take) break
  }
  return { query, uids: uids.slice(0, take), hasMore: uids.length > take, highestHit }
}

const readCandidates = async (listing: Listing, candidates: Candidates): Promise<Selection> => {
  const { reader, credentials, folder, includeBody, sync } = listing
  const { query, uids, hasMore } = candidates
  if (query.matchedBy === 'local_bodies') return searchBodies(listing, candidates)
  const bodyTimeMs = sync ? Infinity : BODY_TIME_MS
  const rows = await _fetch(reader.readRows, uids, { includeBody, bodyTimeMs })
  const emails = await decodeMessages(rows, folder.path, folder.validity, credentials)
  // Takes the last candidate, not the last match, so that the next page does not read the rejected
  // messages again. A page can therefore be empty while `hasMore` is true.
  return { rows, emails: filterLocally(emails, query), hasMore, lastCoveredUid: uids.at(-1) }
}

const fillGaps = async (listing: Listing, selection: Selection): Promise<Selection> => {
  const { client, reader, credentials, folder, params, limit, includeBody, page: cursor } = listing
  const { rows, emails, hasMore, lastCoveredUid: lowestUid } = selection
  // Without emails there is no oldest date to compare with, and `Math.min` would give Infinity.
  if (!params.fillsGaps || !hasMore || lowestUid === undefined || emails.length === 0) return selection
  const oldestMs = Math.min(...emails.map(({ date }) => Date.parse(date)))
  const page = { ...planSearch(listing), lowestUid, oldestMs, limit, reachedMs: cursor?.floorMs }
  const { uids, floorMs } = await findPassedOver(client, reader.readRows, page)
  const addedRows = await _fetch(reader.readRows, uids, { includeBody, bodyTimeMs: BODY_TIME_MS })
  const added = await decodeMessages(addedRows, folder.path, folder.validity, credentials)
  // Where earlier pages have left a gap, this one fills it from the top.
  const isGapClosed = cursor?.floorMs !== undefined && floorMs === undefined
  // `hasMore` was true on entry and turns false just when an earlier page left a floor and this
  // one leaves none. `lastCoveredUid` stays as it was, so added messages do not move the start of
  // the next page.
  return {
    ...selection,
    rows: [...rows, ...addedRows],
    emails: [...emails, ...added],
    hasMore: !isGapClosed,
    floorMs,
  }
}

/** Ends early when the bodies have used up the budget, or when more messages match than a page holds. */
const searchBodies = async (listing: Listing, { query, uids, hasMore }: Candidates): Promise<Selection> => {
  const { reader, credentials, folder, includeBody, limit, sync } = listing
  const rows = await fetchWithRequiredBodies(reader.readRows, uids)
  const decoded = await decodeMessages(rows, folder.path, folder.validity, credentials, SEARCH_BODY_LIMIT)
  const matches = filterLocally(decoded, query).map(email => (includeBody ? email : withoutBodies(email)))
  // Just pages are cut to the limit; a sync returns all matches among the rows it read.
  const lastKept = !sync && matches.length > limit ? matches[limit - 1] : undefined
  if (!lastKept)
    return {
      rows,
      emails: matches,
      hasMore: hasMore || rows.length < uids.length,
      lastCoveredUid: rows.at(-1)?.uid,
    }
  // Going back to the last kept match lets the next page find the surplus again. With 60 matches
  // and a limit of 50, it starts below the 50th.
  const { uid } = messageIdentity(credentials.account_id, folder.path, lastKept.id)
  return { rows, emails: matches.slice(0, limit), hasMore: true, lastCoveredUid: uid }
}

const withoutBodies = ({ textBody: _text, htmlBody: _html, ...email }: DecodedEmail): DecodedEmail => email
