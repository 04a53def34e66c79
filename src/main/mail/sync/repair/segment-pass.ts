// Compares one age band of one folder with the server. Two passes of the same segment may run at once.

import type { ParsedEmail } from '#main/mail-api/wire/message.ts'
import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { isLocalImapDraft, isLocalImapSentCopy } from '#shared/mail/local-imap-rows.ts'
import { segmentIdxForDate, segmentTimeRange } from '#shared/mail/segment-bands.ts'
import type { SegmentStoreProxy } from '../../database/store-proxies.ts'
import type { FeedWatch } from '../changes/feed-watch.ts'
import { forgetImapFolder } from '../expired-cursor.ts'
import { resolveOutlookFolderGuid } from '../outlook/folder-keys.ts'
import { _emit } from '../sync-events.ts'
import type { FolderRef } from '../sync-types.ts'
import { listRange, patchDrifted, removeUnlisted } from './compare-range.ts'
import { insertMissing } from './insert-missing.ts'
import { describeFolder, type RepairCollaborators, type RepairRun, startRepairRun } from './repair-run.ts'

export const LOG_TAG = '[Reconcile]'
const PAGES = { limit: 100, maxPages: 50, timeoutMs: 30_000, priority: 'background' } as const

export type SegmentCollaborators = RepairCollaborators &
  Readonly<{
    segmentStore: SegmentStoreProxy
    /** Returns the id by which the server knows the folder. Null when nobody can tell. */
    resolveCanonicalFolderId: (accountId: string, folderId: string) => string | null
  }>

export type SegmentRunResult = Readonly<{
  added: number
  patched: number
  deleted: number
  /** True when the folder's lists reach further down now. */
  floorLowered: boolean
  /** True when the server's list was complete, and all of it is in the cache. */
  completed: boolean
  /** True when the pass has done nothing, because nobody knows the folder. The segment keeps its time. */
  unresolvedFolder: boolean
}>

/** What a pass has brought into the cache. */
type Fetched = Readonly<{ oldestMs: number; isWholeBand: boolean }>

const NOT_RUN: SegmentRunResult = {
  added: 0,
  patched: 0,
  deleted: 0,
  floorLowered: false,
  completed: false,
  unresolvedFolder: false,
}

export class SegmentReconciler {
  readonly #collaborators: SegmentCollaborators
  /** For each account and folder, the bands that have been listed completely since the mailbox opened. */
  readonly #listedBands = new Map<string, Map<string, Set<number>>>()

  constructor(collaborators: SegmentCollaborators) {
    this.#collaborators = collaborators
  }

  /** Compares one segment. Fails when nothing could be compared. */
  async runSegment(
    accountId: string,
    folderId: string,
    segmentIdx: number,
    nowMs: number,
  ): Promise<SegmentRunResult> {
    const { segmentStore, resolveCanonicalFolderId } = this.#collaborators
    // An IMAP server knows its folders by these very ids, and tells best whether it still has one.
    const canonicalId = isImapAccountId(accountId) ? folderId : resolveCanonicalFolderId(accountId, folderId)
    if (canonicalId === null) return { ...NOT_RUN, unresolvedFolder: true }
    const run = startRepairRun(this.#collaborators, { accountId, folderId: canonicalId }, LOG_TAG)
    if (!run.isCurrent()) return NOT_RUN

    const listedBands = this.#listedBandsOf(run)
    const fetched = await compareBand(run, segmentIdx, nowMs)
    if (!fetched) return this.#forgetVanishedFolder(run, segmentIdx, nowMs)
    if (fetched.isWholeBand) listedBands.add(segmentIdx)
    const floorLowered = await lowerFloor(run, { segmentIdx, nowMs, listedBands }, fetched)
    if (!run.isCurrent()) return NOT_RUN
    await segmentStore.upsert(accountId, folderId, segmentIdx, new Date(nowMs).toISOString())

    const { added, patched, deleted, errors } = run.counts
    const completed = fetched.isWholeBand && errors === 0
    run.log.info(`${LOG_TAG} segment done`, describeFolder(run), {
      idx: segmentIdx,
      added,
      patched,
      deleted,
      errors,
      completed,
    })
    return { added, patched, deleted, floorLowered, completed, unresolvedFolder: false }
  }

  /** Must be called after a folder was filled again: what earlier passes have listed says nothing about its cache. */
  forgetFolder(accountId: string, folderId: string): void {
    this.#listedBands.get(accountId)?.delete(folderId)
  }

  forgetAccount(accountId: string): void {
    this.#listedBands.delete(accountId)
  }

  /** Must be called after old mail was deleted: bands that were complete may lack some. */
  forgetAll(): void {
    this.#listedBands.clear()
  }

  async #forgetVanishedFolder(run: RepairRun, segmentIdx: number, nowMs: number): Promise<SegmentRunResult> {
    const { segmentStore } = this.#collaborators
    const { accountId, folderId, counts, isCurrent } = run
    await removeVanishedMail(run)
    if (counts.errors > 0) throw new Error('the mail of a vanished folder was not removed')
    await refileOwnMail(run)
    // Mail that was cached only just now stays, and is deleted by a later pass.
    const hasMail = (await listCachedMail(run)).length > 0
    if (!isCurrent()) return NOT_RUN
    await forgetImapFolder(run.syncManager.context, run, isCurrent)
    if (hasMail) await segmentStore.upsert(accountId, folderId, segmentIdx, new Date(nowMs).toISOString())
    else await segmentStore.deleteForFolder(accountId, folderId)
    this.forgetFolder(accountId, folderId)
    run.log.info(`${LOG_TAG} folder vanished`, describeFolder(run), { deleted: counts.deleted })
    return { ...NOT_RUN, deleted: counts.deleted, completed: true }
  }

  #listedBandsOf({ accountId, folderId }: FolderRef): Set<number> {
    return this.#listedBands.getOrInsert(accountId, new Map()).getOrInsert(folderId, new Set())
  }
}

/**
 * Removes the mail of a folder that was renamed or deleted elsewhere. No change feed of an IMAP server reports that.
 */
const removeVanishedMail = async (run: RepairRun): Promise<void> =>
  removeUnlisted(run, await listCachedMail(run), { serverIds: new Set(), outcome: 'complete' })

/**
 * Files drafts and sent copies that only this device has in the folder of their kind, because no list shows a folder
 * that is gone.
 */
const refileOwnMail = async (run: RepairRun): Promise<void> => {
  const { storage, syncManager, accountId, isCurrent } = run
  for (const emailId of await listCachedMail(run)) {
    const email = await storage.getEmail(emailId)
    const isDraft = isLocalImapDraft(email) || (email?.isDraft && (await storage.hasPendingDraft(emailId)))
    if (!isDraft && !isLocalImapSentCopy(email)) continue
    const key = isDraft ? 'drafts' : 'sentitems'
    const folderId = resolveOutlookFolderGuid(syncManager.mailboxAccounts, accountId, key)
    if (!folderId || folderId === run.folderId || !isCurrent()) continue
    await storage.setEmailFolders(emailId, accountId, [folderId])
    _emit(syncManager.context, 'topNPageWritten', { accountId, folderId })
  }
}

const listCachedMail = ({ storage, accountId, folderId }: RepairRun): Promise<readonly string[]> =>
  storage.getFolderEmailIdsBetween(accountId, folderId, Number.MIN_SAFE_INTEGER, Number.MAX_SAFE_INTEGER)

/** Compares the band. Returns null when the server no longer has such a folder. */
const compareBand = async (run: RepairRun, segmentIdx: number, nowMs: number): Promise<Fetched | null> => {
  const { startMs, endMs } = segmentTimeRange(segmentIdx, nowMs)
  const cachedIds = await run.storage.getFolderEmailIdsBetween(run.accountId, run.folderId, startMs, endMs)
  const heldBefore = new Set(cachedIds)
  let oldestMs = Number.POSITIVE_INFINITY
  let hasHole = false

  const applyPage = async (emails: readonly ParsedEmail[], feed: FeedWatch): Promise<void> => {
    await patchDrifted(run, emails, feed)
    // Mail that has left the folder since the pass began stays out: that is newer than this page.
    const unknown = emails.filter(({ id }) => !heldBefore.has(id))
    try {
      await insertMissing(run, unknown, feed)
    } catch (error) {
      hasHole = true
      run.counts.errors++
      run.log.warn(`${LOG_TAG} insert failed`, { ...describeFolder(run), reason: error })
    }
    const dates = emails.map(({ date }) => Date.parse(date)).filter(Number.isFinite)
    if (!hasHole) oldestMs = Math.min(oldestMs, ...dates)
  }
  const window = { afterDate: new Date(startMs).toISOString(), beforeDate: new Date(endMs).toISOString() }
  const listing = await listRange(run, { ...PAGES, ...window }, applyPage)
  if (listing.outcome === 'no-folder') return null
  if (listing.outcome === 'failed' && listing.serverIds.size === 0)
    throw new Error('the server has not listed the band')
  await removeUnlisted(run, cachedIds, listing)

  // A listing may bring mail that is dated before its window, without the mail in between.
  return { oldestMs: Math.max(oldestMs, startMs), isWholeBand: listing.outcome === 'complete' && !hasHole }
}

/**
 * Lowers the time down to which the folder's lists show the cache. They count on a cache without holes down to there,
 * so this floor never passes mail that nobody has listed.
 */
const lowerFloor = async (
  { storage, accountId, folderId, isCurrent }: RepairRun,
  band: Readonly<{ segmentIdx: number; nowMs: number; listedBands: ReadonlySet<number> }>,
  { oldestMs, isWholeBand }: Fetched,
): Promise<boolean> => {
  // An IMAP server lists in the order of filing, so the first pages may hold any of the band's days.
  if (!isCurrent() || (!isWholeBand && isImapAccountId(accountId))) return false
  const { segmentIdx, nowMs, listedBands } = band
  const floorMs = (await storage.getFolderCursor(accountId, folderId))?.syncedOldestDateTs ?? null
  // Without a floor the list shows all mail, and a first one here would hide what is older.
  if (floorMs === null) return false
  if (floorMs > segmentTimeRange(segmentIdx, nowMs).endMs) {
    if (!isWholeBand) return false
    for (let idx = segmentIdxForDate(Math.min(floorMs, nowMs), nowMs); idx < segmentIdx; idx++)
      if (!listedBands.has(idx)) return false
  }
  return isCurrent() && storage.pullDownSyncedOldestDate(accountId, folderId, oldestMs)
}
