// Compares the part of a folder that the user is looking at with the server. It patches and removes, and never inserts.

import { isImapAccountId } from '#shared/mail/account-ids.ts'
import { listRange, patchDrifted, removeUnlisted } from './compare-range.ts'
import { describeFolder, type RepairCollaborators, type RepairRun, startRepairRun } from './repair-run.ts'

const LOG_TAG = '[ViewportReconcile]'
const MAX_PAGES = 3
const PAGE_LIMIT = 100
const RECONCILE_TIMEOUT_MS = 15_000

export type ViewportReconcileResult = Readonly<{
  serverCount: number
  patched: number
  deleted: number
  /** Counts failures of single messages, and of the check that IMAP mail is gone. A listing that fails is none. */
  errors: number
  truncated: boolean
}>

const NOTHING: ViewportReconcileResult = {
  serverCount: 0,
  patched: 0,
  deleted: 0,
  errors: 0,
  truncated: false,
}

export class ViewportReconciler {
  readonly #collaborators: RepairCollaborators

  constructor(collaborators: RepairCollaborators) {
    this.#collaborators = collaborators
  }

  /**
   * Compares the mail between two ISO times, without the later one. Fails only when the cached range cannot be read.
   */
  async runRange(
    accountId: string,
    folderId: string,
    fromDate: string,
    toDate: string,
  ): Promise<ViewportReconcileResult> {
    const run: RepairRun = {
      ...startRepairRun(this.#collaborators, { accountId, folderId }, LOG_TAG),
      // Drafts need no sparing on an IMAP server, which is asked for each message that its list lacks.
      sparesDrafts: !isImapAccountId(accountId),
    }
    if (!run.storage.isOpen) return NOTHING
    const range = { ...describeFolder(run), from: fromDate, to: toDate }
    if (fromDate > toDate) {
      run.log.warn(`${LOG_TAG} empty range — skipping`, range)
      return NOTHING
    }

    run.log.info(`${LOG_TAG} run start`, range)
    const cachedIds = await readCachedIds(run, Date.parse(fromDate), Date.parse(toDate))
    const request = {
      afterDate: fromDate,
      beforeDate: toDate,
      limit: PAGE_LIMIT,
      maxPages: MAX_PAGES,
      timeoutMs: RECONCILE_TIMEOUT_MS,
    }
    const listing = await listRange(run, request, (emails, feed) => patchDrifted(run, emails, feed))
    await removeUnlisted(run, cachedIds, listing)

    const { patched, deleted, errors } = run.counts
    const serverCount = listing.serverIds.size
    const truncated = listing.outcome === 'truncated'
    run.log.info(`${LOG_TAG} run done`, describeFolder(run), {
      serverCount,
      patched,
      deleted,
      errors,
      truncated,
      cacheCount: cachedIds.length,
    })
    return { serverCount, patched, deleted, errors, truncated }
  }
}

const readCachedIds = async (
  { storage, accountId, folderId }: RepairRun,
  fromMs: number,
  toMs: number,
): Promise<readonly string[]> =>
  Number.isNaN(fromMs) || Number.isNaN(toMs)
    ? []
    : storage.getFolderEmailIdsBetween(accountId, folderId, fromMs, toMs)
