// Fetches messages of the open folder (UID FETCH): rows by UID, and bodies within a limit of size.

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { FetchMessageObject, FetchQueryObject, ImapFlow } from 'imapflow'
import { getLogger } from '#main/foundation/logger.ts'
import { omitUndefined } from '#shared/read-fields.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { partsWithUnclearNames } from '../mime/attachment-parts.ts'
import { isEmptyPart, joinParts, textParts } from '../mime/text-parts.ts'
import { NativeMailError } from '../native-mail-error.ts'
import { imapProviderQuirks } from '../provider-quirks.ts'
import type { MailCredentials } from '../runtime/mail-credentials.ts'
import { IMAP_LOG_TAG } from './imap-connect.ts'
import { splitUidSets } from './uid-sets.ts'

/** A list of UIDs, or everything from a UID upward. */
type WantedUids = readonly number[] | Readonly<{ from: number }>

type FetchOptions = Readonly<{
  includeBody: boolean
  /** Large files are left out. If the text alone is larger than this, there is no source. */
  bodyLimit?: number
  /** After this time the rows come without their bodies. */
  bodyTimeMs?: number
}>

/** Reads messages for an operation: one row for each that it gets. */
export type ReadRows = (
  uids: readonly number[],
  query: FetchQueryObject,
) => Promise<readonly FetchMessageObject[]>

type RowsOptions = Readonly<{ rows?: Map<number, FetchMessageObject>; restsBetween?: boolean }>

export const MIB = 1024 * 1024
export const SEARCH_BODY_LIMIT = 16 * MIB

const BODY_LIMIT = 2 * MIB
const PAGE_BUDGET = 20 * MIB
/**
 * The most bytes to fetch with one command. Over a slow line a command costs a second, as do these bytes.
 * The first list of an account has a hundred messages, and nobody should wait for larger files before the
 * text shows.
 */
const BYTES_PER_COMMAND = MIB / 4
const LONE_RECHECK_LIMIT = 20
/** Servers refuse a command that is too long. */
const MAX_SECTIONS = 100
/** The client parses everything that has arrived without a pause, unless its reader makes one. */
export const ROWS_PER_TURN = 10

export const HEADER_QUERY: FetchQueryObject = {
  flags: true,
  envelope: true,
  internalDate: true,
  size: true,
  bodyStructure: true,
  headers: true,
}

const log = getLogger('main')

/** Returns one row for each message that exists, in the server's order. */
export const _fetchUids = async (
  client: ImapFlow,
  credentials: MailCredentials,
  uids: WantedUids,
  query: FetchQueryObject,
): Promise<readonly FetchMessageObject[]> => {
  const rows = await fetchUids(client, uids, query)
  if ('from' in uids || uids.length < 2 || !imapProviderQuirks(credentials).hidesNewUidsInSets) return rows
  const answered = new Set(rows.map(({ uid }) => uid))
  const missing = [...new Set(uids).difference(answered)].sort((a, b) => b - a).slice(0, LONE_RECHECK_LIMIT)
  if (missing.length === 0) return rows
  const found: FetchMessageObject[] = []
  for (const uid of missing) found.push(...(await fetchUids(client, [uid], query)))
  logAskedAlone(client, credentials, missing.length, found.length)
  return [...rows, ...found]
}

export const logAskedAlone = (
  { mailbox }: ImapFlow,
  { account_id: accountId }: MailCredentials,
  askedCount: number,
  foundCount: number,
): void =>
  log.info(`${IMAP_LOG_TAG} Missing UIDs asked alone`, {
    accountId: shortHash(accountId),
    folder: mailbox ? mailbox.path : '-',
    asked: askedCount,
    found: foundCount,
  })

/** Reads a single message, and fails with the server's failure. */
export const readStrictly =
  (client: ImapFlow, credentials: MailCredentials): ReadRows =>
  (uids, query) =>
    _fetchUids(client, credentials, uids, query)

/**
 * Whether a message is marked as deleted. Other programs leave deleted mail, moved mail and earlier versions
 * of drafts in their folders for days, with only this mark.
 */
export const isMarkedDeleted = ({ flags }: FetchMessageObject): boolean => flags?.has('\\Deleted') ?? false

/**
 * Returns everything that decoding the messages needs, in the order of the UIDs. Bodies beyond the size
 * limit are left out, and so is mail that is marked as deleted.
 */
export const _fetch = async (
  readRows: ReadRows,
  uids: readonly number[],
  { includeBody, bodyLimit = BODY_LIMIT, bodyTimeMs = Infinity }: FetchOptions,
): Promise<readonly FetchMessageObject[]> => {
  const rows = (await fetchHeaders(readRows, uids)).filter(row => !isMarkedDeleted(row))
  if (!includeBody) return rows
  let budget = Math.max(bodyLimit, PAGE_BUDGET)
  const whole = new Map<number, Buffer | undefined>()
  const bodiesEndAtMs = performance.now() + bodyTimeMs
  for (const [index, row] of rows.entries()) {
    if (!whole.has(row.uid) && performance.now() > bodiesEndAtMs) break
    const limit = Math.min(bodyLimit, budget)
    const { size = Infinity } = row
    const smallLimit = Math.min(limit, BYTES_PER_COMMAND)
    const isLarge = size > smallLimit
    if (!isLarge && !whole.has(row.uid)) {
      const together = takeSmallMessages(rows.slice(index), smallLimit)
      const answered = await readRows(together, { source: true })
      for (const uid of together) whole.set(uid, answered.find(each => each.uid === uid)?.source)
    }
    const source = isLarge ? await fetchWithoutFiles(readRows, row, limit) : whole.get(row.uid)
    if (!source) continue
    budget -= source.length
    row.source = source
  }
  return rows
}

/** Returns the first message, and the following ones that fit into the same command. */
const takeSmallMessages = (rows: readonly FetchMessageObject[], limit: number): readonly number[] => {
  let bytes = 0
  const end = rows.findIndex(({ size = Infinity }) => {
    bytes += size
    return bytes > limit
  })
  return rows.slice(0, end < 0 ? undefined : end).map(({ uid }) => uid)
}

/**
 * Fetches messages for a search in their bodies: every row has its source, and the rows end where the size
 * limit does.
 */
export const fetchWithRequiredBodies = async (
  readRows: ReadRows,
  uids: readonly number[],
): Promise<readonly FetchMessageObject[]> => {
  const rows = await fetchHeaders(readRows, uids)
  if (uids.length > 0 && rows.length === 0) throw unavailable('The searched messages could not be read')
  const complete: FetchMessageObject[] = []
  let budget = PAGE_BUDGET
  for (const row of rows) {
    const { size = -1 } = row
    if (!Number.isSafeInteger(size) || size < 0) throw unavailable('The searched message size is unavailable')
    assertSearchable(size)
    if (size > budget) break
    const source = await fetchSource(readRows, row.uid)
    if (!source) throw unavailable('The provider did not return a body needed to complete this search')
    assertSearchable(source.length)
    if (source.length > budget) break
    complete.push({ ...row, source })
    budget -= source.length
  }
  return complete
}

export const fetchSource = async (readRows: ReadRows, uid: number): Promise<Buffer | undefined> => {
  const [row] = await readRows([uid], { source: true })
  return row?.source
}

const fetchWithoutFiles = async (readRows: ReadRows, row: FetchMessageObject, limit: number) => {
  const { uid, bodyStructure, headers, size = Infinity } = row
  const fetchWhole = () => (size > limit ? undefined : fetchSource(readRows, uid))
  const texts = bodyStructure ? textParts(bodyStructure).filter(part => part.size !== 0) : []
  const textSize = texts.reduce((bytes, part) => bytes + (part.size ?? Infinity), 0)
  if (!bodyStructure || !headers || texts[0] === bodyStructure || isEmptyPart(bodyStructure))
    return fetchWhole()
  if (textSize > limit || texts.length > MAX_SECTIONS / 2) return fetchWhole()
  if (size <= limit && size - textSize <= BYTES_PER_COMMAND) return fetchWhole()

  const fetchSections = async (bodyParts: string[]) => {
    const [answer] = bodyParts.length > 0 ? await readRows([uid], { bodyParts }) : []
    // The client returns `false` for a section that the server answers with NIL.
    return new Map([...(answer?.bodyParts ?? [])].filter(([, content]) => content))
  }
  const shown = texts.flatMap(({ part }) => part ?? [])
  const named = new Set([...shown, ...partsWithUnclearNames(bodyStructure)])
  const sections = [...shown, ...Array.from(named, part => `${part}.mime`)]
  const answered = await fetchSections(sections.slice(0, MAX_SECTIONS))
  // Some servers return only one section of a part at a time.
  const dropped = sections.slice(0, 2 * shown.length).filter(section => !answered.get(section)?.length)
  for (const [section, content] of await fetchSections(dropped)) answered.set(section, content)
  if (!dropped.every(section => answered.has(section))) return fetchWhole()
  return joinParts(headers, bodyStructure, answered)
}

const fetchHeaders = async (readRows: ReadRows, uids: readonly number[]) => {
  const rows = await readRows(uids, HEADER_QUERY)
  const rowsByUid = new Map(rows.filter(row => !isEmptied(row)).map(row => [row.uid, row]))
  return uids.flatMap(uid => rowsByUid.get(uid) ?? [])
}

/**
 * Whether another program has moved or deleted the message since it was found. Some servers still answer for
 * it.
 */
const isEmptied = ({ headers, envelope = {} }: FetchMessageObject): boolean =>
  headers !== undefined && !headers.length && Object.keys(envelope).length === 0

/**
 * Fetches rows. A server may answer one message in several rows, and may add rows about others whose flags
 * have changed. After a failure, `rows` contains what has arrived before it.
 */
export const fetchUids = async (
  client: ImapFlow,
  uids: WantedUids,
  query: FetchQueryObject,
  { rows = new Map(), restsBetween = true }: RowsOptions = {},
): Promise<readonly FetchMessageObject[]> => {
  const sets = 'from' in uids ? [`${uids.from}:*`] : splitUidSets(uids)
  const asked = 'from' in uids ? { has: (uid: number) => uid >= uids.from } : new Set(uids)
  for (const set of sets) {
    for await (const row of client.fetch(set, { ...query, uid: true }, { uid: true })) {
      if (!Number.isSafeInteger(row.uid) || !asked.has(row.uid)) continue
      const first = rows.get(row.uid)
      if (first) Object.assign(first, omitUndefined(row))
      else rows.set(row.uid, row)
      if (restsBetween && rows.size % ROWS_PER_TURN === 0) await nextTurn()
    }
  }
  return [...rows.values()]
}

const unavailable = (message: string) => new NativeMailError('provider_unavailable', message)

const assertSearchable = (bytes: number): void => {
  if (bytes <= SEARCH_BODY_LIMIT) return
  throw new NativeMailError(
    'provider_rejected',
    'Native body search cannot read a message larger than 16 MiB',
  )
}
