// The one entry for bringing a folder up to date. It throttles repeated pulls, keeps one writer for each key, and
// announces the end of every run, and its beginning unless it only waits for news.

import { runUpdateFolder } from './choose-pull.ts'
import { _isImapAccount, findProgress, readImapCursor, toFolderKey } from './sync-accounts.ts'
import { _emit, _log } from './sync-events.ts'
import type { FolderRun, PendingRun, SyncContext, SyncResult, UpdateFolderOptions } from './sync-types.ts'

const UPDATE_FOLDER_THROTTLE_MS = 5000

type KeyedRun = FolderRun & Readonly<{ modeKey: string; writerKey: string }>

/** Brings a folder up to date. Every failure becomes a result, except one of the recovery from an expired cursor. */
export const updateFolder = async (
  sync: SyncContext,
  accountId: string,
  folderId: string,
  { force = false, background = false, bypassThrottle, rerunAfterInFlight }: UpdateFolderOptions = {},
): Promise<SyncResult> => {
  if (!accountId || !folderId) return { ok: false, reason: 'invalid_args' }
  const folderKey = toFolderKey(accountId, folderId)
  const modeKey = `${folderKey}|${force ? 'force' : 'normal'}`
  // A forced run of an IMAP folder moves its cursor too, so both modes share one writer.
  const writerKey = _isImapAccount(accountId, findProgress(sync, accountId)) ? folderKey : modeKey

  const lastPull = findCurrent(sync.lastUpdateFolderAt, modeKey)
  const sinceLastMs = sync.now() - (lastPull?.endedAt ?? 0)
  // A negative time means that the system's clock was set back.
  if (!force && !bypassThrottle && sinceLastMs >= 0 && sinceLastMs < UPDATE_FOLDER_THROTTLE_MS) {
    _log(sync, 'debug', 'updateFolder throttled', { accountId, folderId, sinceLastMs })
    return { ok: true, kind: 'throttled', throttleKind: 'recent_pull' }
  }

  const lease = sync.cache.captureAccountLease(accountId)
  const run = { accountId, folderId, force, background, lease, modeKey, writerKey }
  const inFlight = findCurrent(sync.updateFolderInFlight, writerKey)
  if (!inFlight) return startRun(sync, run)
  return rerunAfterInFlight ? queueFollowUp(sync, run, inFlight) : inFlight.result
}

/**
 * Finds an entry of the present account. What an account left behind before its removal neither serves nor delays it
 * when it is added again.
 */
const findCurrent = <Entry extends Pick<FolderRun, 'lease'>>(
  entries: ReadonlyMap<string, Entry>,
  key: string,
): Entry | undefined => {
  const entry = entries.get(key)
  return entry?.lease() ? entry : undefined
}

const releaseKey = (runs: Map<string, PendingRun>, { writerKey, lease }: KeyedRun): void => {
  if (runs.get(writerKey)?.lease === lease) runs.delete(writerKey)
}

/** Queues one run after the present one. All who ask meanwhile share it, with the options of the first. */
const queueFollowUp = (sync: SyncContext, run: KeyedRun, inFlight: PendingRun): Promise<SyncResult> => {
  const { accountId, folderId, writerKey, lease } = run
  const queued = findCurrent(sync.updateFolderRerun, writerKey)
  if (queued) return queued.result
  _log(sync, 'debug', 'updateFolder follow-up queued', { accountId, folderId, reason: 'in_flight' })
  const follow = (): SyncResult | Promise<SyncResult> => {
    releaseKey(sync.updateFolderRerun, run)
    if (!lease()) return { ok: false, reason: 'account_removed' }
    return findCurrent(sync.updateFolderInFlight, writerKey)?.result ?? startRun(sync, run)
  }
  const result = inFlight.result.then(follow, follow)
  sync.updateFolderRerun.set(writerKey, { result, lease })
  return result
}

const startRun = (sync: SyncContext, run: KeyedRun): Promise<SyncResult> => {
  const { promise: result, resolve } = Promise.withResolvers<SyncResult>()
  // Stored before the first event, because its listeners may ask for the same folder.
  sync.updateFolderInFlight.set(run.writerKey, { result, lease: run.lease })
  resolve(runBetweenEvents(sync, run))
  return result
}

const runBetweenEvents = async (sync: SyncContext, run: KeyedRun): Promise<SyncResult> => {
  const folder = { accountId: run.accountId, folderId: run.folderId }
  const outagesBefore = sync.outagesNoted.get(run.accountId)
  let outcome: Readonly<{ ok: boolean; newThreadCount?: number; changeCount?: number }> = { ok: false }
  if (!waitsForNews(sync, run)) _emit(sync, 'folderSyncStarted', folder)
  try {
    const result = await pullAgainIfCutOff(sync, run)
    if (result.ok && result.kind !== 'throttled' && run.lease()) {
      const { kind: _kind, ...counted } = result
      outcome = counted
      notePull(sync, run)
      // An Outlook tick succeeds although the provider failed for one of its folders.
      if (sync.outagesNoted.get(run.accountId) === outagesBefore) {
        sync.rateLimitGate?.recordProviderRecovered(run.accountId)
      }
    }
    return result
  } finally {
    releaseKey(sync.updateFolderInFlight, run)
    _emit(sync, 'folderSyncCompleted', { ...folder, ...outcome })
  }
}

/**
 * Pulls a second time when the network was lost during a pull that somebody waits for: they would be told that the
 * refresh has failed, although the network is back.
 */
const pullAgainIfCutOff = async (sync: SyncContext, run: KeyedRun): Promise<SyncResult> => {
  const result = await runUpdateFolder(sync, run)
  const pending = findCurrent(sync.updateFolderInFlight, run.writerKey)
  const mustRepeat = !result.ok && !run.background && pending && sync.cutOffRuns.delete(pending)
  return mustRepeat ? runUpdateFolder(sync, run) : result
}

/**
 * Whether the backend holds the request until something is new. That is nearly all the time, and the list would seem to
 * load for ever.
 */
const waitsForNews = (sync: SyncContext, { accountId, folderId, force, background }: FolderRun): boolean =>
  background &&
  !force &&
  Boolean(readImapCursor(findProgress(sync, accountId), folderId)) &&
  !sync.emailApi.usesNativeMail(accountId)

const notePull = (sync: SyncContext, { accountId, modeKey, lease }: KeyedRun): void => {
  sync.lastUpdateFolderAt.set(modeKey, { endedAt: sync.now(), lease })
  sync.imapRetry.delete(accountId)
}
