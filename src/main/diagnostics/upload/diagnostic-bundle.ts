// Creates one archive with what helps to understand a problem on a user's machine: logs, reports on hangs, facts about
// the system and, for people who work on this product, their mail database. An archive that is too large is written
// again with less.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { type EnvProvider, envProvider } from '#main/foundation/env-provider.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { messageOf } from '#shared/outside-values.ts'
import { _zipOnce, type ArchivePass, abortError, cleanupTempFile } from './bundle-archive.ts'
import {
  _collectLogFiles,
  collectCacheDbFiles,
  type DatedEntry,
  databaseFileOf,
  isHangReport,
  isInstallerLog,
  isLogFile,
  sumBytes,
} from './bundle-inputs.ts'
import { type BundleLogWriter, createBundleLog } from './bundle-log.ts'
import type { BundleEntry, BundleOptions, DiagnosticBundle, SizeCapRecord } from './bundle-records.ts'
import { type DatabaseHold, holdDatabase } from './database-hold.ts'

/**
 * Listed once, before the first pass. Later passes take away logs and database files but never
 * list again, so the sizes stay those of the beginning.
 */
type Inputs = Readonly<{
  logs: readonly DatedEntry[]
  /** Logs of the program that installs updates. */
  installerLogs: readonly BundleEntry[]
  hangReports: readonly BundleEntry[]
  databaseFiles: readonly BundleEntry[]
}>

/** The limit for an upload that happens by itself. */
export const MAX_BUNDLE_ZIP_BYTES = 9 * 2 ** 20
/**
 * The limit for feedback that a user sends.
 */
export const MAX_FEEDBACK_BUNDLE_ZIP_BYTES = 100 * 2 ** 20
/**
 * Counts all passes, the first included. The fifth archive is returned even if it is still too
 * large.
 */
const MAX_SIZE_CAP_PASSES = 5
/** Files compress differently, so a little more is dropped than their sizes suggest. */
const SIZE_CAP_DROP_MARGIN = 1.2

const log = getLogger('main')

/** Creates the archive, which the caller deletes. After a failure there is none. */
export const createDiagnosticBundle = async (
  options: BundleOptions,
  environment: EnvProvider = envProvider,
): Promise<DiagnosticBundle> => {
  const { uploadId, onProgress, signal, cacheRootDir, activeUserId } = options
  const logLine = createBundleLog(uploadId)
  const startedMs = performance.now()
  onProgress?.({ stage: 'collecting' })
  logLine('info', 'Creating bundle')
  // Nothing is held or written yet, so there is nothing to clean up.
  if (signal?.aborted) throw abortError('aborted before start')
  // Colons are not allowed in file names on Windows: 2026-01-02T03:04:05.678Z becomes
  // 2026-01-02T03-04-05-678Z.
  const name = `Vedovud-diag-${new Date().toISOString().replace(/[:.]/g, '-')}.zip`

  // Held before the files are listed, so that nothing written from now on changes the copy.
  using hold =
    cacheRootDir && activeUserId ? tryToHold(databaseFileOf(cacheRootDir, activeUserId), logLine) : undefined
  const inputs = await collectInputs(options, environment, hold)
  logLine('info', 'Inputs collected', {
    logs_count: inputs.logs.length,
    logs_bytes: sumBytes(inputs.logs),
    cache_files: inputs.databaseFiles.length,
    cache_bytes: sumBytes(inputs.databaseFiles),
    shipit_files: inputs.installerLogs.length,
    shipit_bytes: sumBytes(inputs.installerLogs),
    diagnostics_files: inputs.hangReports.length,
    diagnostics_bytes: sumBytes(inputs.hangReports),
    screenshot_bytes: options.screenshot?.length ?? 0,
  })
  // The await keeps the database held until the last pass has ended. Returning the bare promise
  // would release the hold while the file is still being read.
  return await writeWithinCap(inputs, {
    options,
    environment,
    startedMs,
    zipPath: join(environment.tempPath, name),
  })
}

/**
 * A missing file is normal and is not logged. A file that cannot be opened or read costs the
 * database but not the bundle.
 */
const tryToHold = (path: string, logLine: BundleLogWriter): DatabaseHold | undefined => {
  if (!existsSync(path)) return undefined
  try {
    return holdDatabase(path)
  } catch (error) {
    logLine('warn', 'Database left out', { reason: messageOf(error) })
    return undefined
  }
}

const collectInputs = async (
  { cacheRootDir, activeUserId = null, uploadId, diagnosticsDir }: BundleOptions,
  environment: EnvProvider,
  hold: DatabaseHold | undefined,
): Promise<Inputs> => {
  const installerFolder = join(environment.homePath, 'Library/Caches', `${environment.bundleId}.ShipIt`)
  const [logs, installerLogs, hangReports, databaseFiles] = await Promise.all([
    _collectLogFiles(environment.logsPath, 'logs/', isLogFile),
    environment.isMac ? _collectLogFiles(installerFolder, 'shipit/', isInstallerLog) : [],
    diagnosticsDir ? _collectLogFiles(diagnosticsDir, 'diagnostics/', isHangReport) : [],
    cacheRootDir ? collectCacheDbFiles(cacheRootDir, log, { activeUserId, uploadId }) : [],
  ])
  // A journal that is already contained in the file is left out, because the next change
  // overwrites it from its beginning.
  const isWanted = ({ archiveName }: BundleEntry) => hold?.needsJournal || !archiveName.endsWith('-wal')
  // Without a hold no database file is enclosed at all, since pages could change during the copy.
  return { logs, installerLogs, hangReports, databaseFiles: hold ? databaseFiles.filter(isWanted) : [] }
}

/** Writes the archive again until it is small enough. The database is left out first, then the oldest logs. */
const writeWithinCap = async (
  { logs: allLogs, installerLogs, hangReports, databaseFiles: wholeDatabase }: Inputs,
  common: Pick<ArchivePass, 'options' | 'environment' | 'startedMs' | 'zipPath'>,
): Promise<DiagnosticBundle> => {
  const { options, zipPath } = common
  const { uploadId, onProgress, signal, screenshot, maxZipBytes: limitBytes = MAX_BUNDLE_ZIP_BYTES } = options
  const logLine = createBundleLog(uploadId)
  // The part that no pass can drop. It counts towards the size before compression.
  const constantBytes = sumBytes(installerLogs) + sumBytes(hangReports) + (screenshot?.length ?? 0)
  let logs = allLogs
  let databaseFiles = wholeDatabase
  // Handed to each pass, so that an archive tells what the passes before it left out.
  let sizeCap: SizeCapRecord = { limitBytes, droppedLogFiles: 0, droppedLogBytes: 0, droppedCacheDb: null }

  // Ends through one of the two returns or an error. A pass that continues has dropped the
  // database or at least one log, so the next one has less to write.
  for (let pass = 1; ; pass++) {
    // The archive of the previous pass is already deleted here, so an abort leaves nothing behind.
    if (signal?.aborted) throw abortError('aborted between passes')
    const rawBytes = constantBytes + sumBytes(logs) + sumBytes(databaseFiles)
    // Progress starts again at 0 in each pass, with a total that shrinks by what was dropped.
    onProgress?.({ stage: 'compressing', bytesProcessed: 0, bytesTotal: rawBytes })
    const files = [...logs, ...installerLogs, ...hangReports]
    const bundle = await _zipOnce({ ...common, files, databaseFiles, sizeCap, rawBytes })
    const { size } = bundle
    const outline = { zip_bytes: size, limit_bytes: limitBytes, pass }
    if (size <= limitBytes) return bundle
    // With no logs or database left, another pass would give the same result. The archive is then
    // returned above its limit, and a caller can compare size with sizeCap.limitBytes.
    if (logs.length + databaseFiles.length === 0 || pass >= MAX_SIZE_CAP_PASSES) {
      logLine('warn', 'Bundle still over size cap', outline)
      return bundle
    }

    // The database goes as a whole, because a file without the journal it needs would be
    // incomplete. Logs stay for now: the next pass shows whether that was enough.
    if (databaseFiles.length > 0) {
      const totalBytes = sumBytes(databaseFiles)
      const dropped = databaseFiles.map(({ archiveName, bytes }) => ({ name: archiveName, bytes }))
      sizeCap = { ...sizeCap, droppedCacheDb: { reason: 'zip_over_size_cap', files: dropped, totalBytes } }
      logLine('warn', 'Bundle over size cap', {
        ...outline,
        evicting_cache_db_files: databaseFiles.length,
        evicting_cache_db_bytes: totalBytes,
      })
      databaseFiles = []
    } else {
      // The excess is measured in compressed bytes, and dividing by the ratio turns it into bytes
      // before compression. With 12 MiB from 60 MiB and a limit of 9 MiB, the ratio is 0.2, 3 MiB
      // become 15 MiB, and the margin makes them 18 MiB.
      const excessBytes = ((size - limitBytes) / (size / Math.max(1, rawBytes))) * SIZE_CAP_DROP_MARGIN
      const { dropped, kept } = dropOldest(logs, excessBytes)
      const droppedBytes = sumBytes(dropped)
      sizeCap = {
        ...sizeCap,
        droppedLogFiles: sizeCap.droppedLogFiles + dropped.length,
        droppedLogBytes: sizeCap.droppedLogBytes + droppedBytes,
      }
      logLine('warn', 'Bundle over size cap', {
        ...outline,
        dropping_files: dropped.length,
        dropping_bytes: droppedBytes,
        oldest: dropped[0]?.archiveName ?? '-',
      })
      logs = kept
    }
    // The next pass writes to the same path.
    await cleanupTempFile(zipPath)
  }
}

/** Drops at least one log. */
const dropOldest = (logs: readonly DatedEntry[], excessBytes: number) => {
  // Oldest first, so dropped[0] is the oldest log in the log line above, and the kept logs go into
  // the next pass in order of age.
  const byAge = logs.toSorted((one, other) => one.mtimeMs - other.mtimeMs)
  let count = 1
  // Stops when the dropped sizes reach the excess or no log remains. With logs of 300 KiB and an
  // excess of 481 KiB, one gives 300 and two give 600, so two go.
  while (count < byAge.length && sumBytes(byAge.slice(0, count)) < excessBytes) count++
  return { dropped: byAge.slice(0, count), kept: byAge.slice(count) }
}
