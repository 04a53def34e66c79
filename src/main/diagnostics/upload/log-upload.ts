// Uploads a diagnostic bundle to the makers, after a hang or when somebody asks for it. Only one upload runs at a time.

import { randomUUID } from 'node:crypto'
import { type EnvProvider, envProvider } from '#main/foundation/env-provider.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { keepSession } from '#main/session/hold-session.ts'
import { errorNameOf, messageOf } from '#shared/outside-values.ts'
import { shortHash } from '#shared/telemetry/values.ts'
import { getDiagnosticsDir } from '../watch-rules.ts'
import { uploadToBlob } from './blob-upload.ts'
import { cleanupTempFile } from './bundle-archive.ts'
import { type BundleLogWriter, createUploadLog, elapsedSince } from './bundle-log.ts'
import type { BundleOptions, DiagnosticBundle } from './bundle-records.ts'
import { createDiagnosticBundle, MAX_BUNDLE_ZIP_BYTES } from './diagnostic-bundle.ts'
import { _submitMetadata } from './log-registration.ts'

/**
 * The stages that end an upload. An upload that was started sends one of them, after its other
 * records.
 */
type LastStage = 'success' | 'failed' | 'cancelled' | 'timeout'

export type LogUploadProgress = Readonly<{
  type: 'finding_files' | 'compressing' | 'uploading' | LastStage
  uploadId: string
  bytesProcessed?: number
  bytesTotal?: number
  error?: string
}>

export type LogUploadOptions = Readonly<{ trigger?: 'manual' | 'anr_auto' }> &
  Pick<BundleOptions, 'activeUserId' | 'screenshot' | 'rendererContext' | 'mailContext' | 'cacheRootDir'>

/**
 * With "already_in_progress" the id is that of the upload that is running, so the caller can still
 * name it.
 */
export type LogUploadResult =
  | Readonly<{ status: 'success' | 'already_in_progress'; uploadId: string }>
  | Readonly<{ status: 'failed'; uploadId: string; error: string }>

/**
 * The constructor fills in the two optional fields. Tests use `totalTimeoutMs` to reach the
 * timeout in half a second.
 */
type Needs = Readonly<{
  config: Readonly<{ clientId: string }>
  environment?: EnvProvider
  totalTimeoutMs?: number
}>

/**
 * Callers give only the stage and its numbers. `createUpload` adds the id, so a record can't carry
 * that of another upload.
 */
type Progress = (type: LogUploadProgress['type'], more?: Omit<LogUploadProgress, 'type' | 'uploadId'>) => void

/** The upload that is running. */
type Upload = Readonly<{
  id: string
  startedMs: number
  trigger: NonNullable<LogUploadOptions['trigger']>
  /**
   * Shared by the timer and `cancelUpload`. An aborted signal alone doesn't tell which of them
   * stopped the upload, so `isTimedOut` is kept beside it.
   */
  stopping: AbortController
  logLine: BundleLogWriter
  send: Progress
  tokenProvider: TokenProvider | undefined
}> & { isTimedOut: boolean; turnedAwayCount: number }

/** The reason of a failure as one word. Undefined after a success. */
type FailureWord = string | undefined

const TOTAL_TIMEOUT_MS = 20 * 60_000
/**
 * Limits the message of an unexpected error in the result, and any error in the tracked event.
 */
const REPORTED_ERROR_LENGTH = 200

const log = getLogger('main')

/**
 * Holds at most one running upload. `uploadLogs` takes the place and frees it, while the private
 * methods build the bundle, send it and register it. They return a word for a failure they expect,
 * and `uploadLogs` turns that word or a thrown error into the result.
 */
export class LogUploadService {
  readonly #config: Needs['config']
  readonly #environment: EnvProvider
  readonly #totalTimeoutMs: number
  #tokenProvider: TokenProvider | undefined
  /**
   * Works as the lock: it is set while an upload runs and undefined otherwise.
   */
  #running: Upload | undefined

  constructor({ config, environment = envProvider, totalTimeoutMs = TOTAL_TIMEOUT_MS }: Needs) {
    this.#config = config
    this.#environment = environment
    this.#totalTimeoutMs = totalTimeoutMs
  }

  setTokenProvider(provider: TokenProvider): void {
    log.info('[LogUpload] setTokenProvider called')
    // An upload under way keeps the provider it started with, so the new one counts from the next
    // upload on.
    this.#tokenProvider = provider
  }

  /** Never throws: every failure is a result, and the last progress record tells it too. */
  async uploadLogs(
    onProgress?: (progress: LogUploadProgress) => void,
    options: LogUploadOptions = {},
  ): Promise<LogUploadResult> {
    // No await may come between this check and the assignment of `#running` below. Otherwise two
    // calls could both pass and run side by side.
    if (this.#running) return turnAway(this.#running)
    // The upload can take minutes. It keeps the session of its user, so that the data is never sent as that of the next
    // one.
    const tokenProvider = this.#tokenProvider && keepSession(this.#tokenProvider)
    const upload = createUpload(options, onProgress, tokenProvider)
    const { id, logLine, stopping } = upload
    this.#running = upload
    trackEvent('feedback_logs_upload_started', { source: upload.trigger })
    logLine('info', 'uploadLogs entry', { active_user_id: shortHash(options.activeUserId) ?? '-' })
    // The flag is set before the abort, so that whatever reacts to the abort already finds a
    // timeout and not a cancel. The timer is unreferenced and so doesn't keep the process alive by
    // itself.
    const timer = setTimeout(() => {
      upload.isTimedOut = true
      logLine('warn', 'Total timeout reached', { limit_ms: this.#totalTimeoutMs })
      stopping.abort()
    }, this.#totalTimeoutMs).unref()

    try {
      const failure = await this.#bundleAndSend(upload, options)
      if (failure !== undefined) return finishFailed(upload, failure)
      upload.send('success')
      return { status: 'success', uploadId: id }
    } catch (error) {
      // Catches what the steps did not turn into a word, such as an error thrown while the archive
      // is deleted.
      logLine('error', 'Upload error', { error: messageOf(error) })
      return finishFailed(upload, messageOf(error).slice(0, REPORTED_ERROR_LENGTH))
    } finally {
      // Runs on success and on failure, before the caller gets the result, so the caller can start
      // the next upload right away. A timer left behind would later log a timeout for an upload
      // that is over.
      clearTimeout(timer)
      this.#running = undefined
    }
  }

  /**
   * Only asks the upload to stop. The upload ends by itself once its current step gives up, and
   * its own promise then tells "cancelled". Without a running upload nothing happens but a log
   * line.
   */
  cancelUpload(): void {
    const upload = this.#running
    log.info('[LogUpload] cancelUpload called', { uploadId: upload?.id, inProgress: upload !== undefined })
    if (!upload) return
    trackEvent('feedback_logs_upload_cancelled')
    upload.stopping.abort()
  }

  /**
   * Builds the archive, sends it and deletes it again. Returns undefined on success.
   */
  async #bundleAndSend(upload: Upload, options: LogUploadOptions): Promise<FailureWord> {
    const { logLine, send, startedMs } = upload
    send('finding_files')
    let bundle: DiagnosticBundle
    try {
      // This has a try of its own because a failed creation returns no path that the cleanup below
      // could use.
      bundle = await this.#createBundle(upload, options)
    } catch (error) {
      logLine('error', 'Bundle creation failed', { error_kind: errorNameOf(error), error: messageOf(error) })
      // The stop word goes first. A creation that threw because of an abort is then reported as
      // "timeout" or "cancelled" and not as a broken bundle.
      return stopWordOf(upload) ?? 'bundle_creation_failed'
    }
    try {
      const { size, rawBytes } = bundle
      logLine('info', 'bundle phase done', {
        zip_bytes: size,
        raw_bytes: rawBytes,
        elapsed_ms: elapsedSince(startedMs),
      })
      send('uploading', { bytesTotal: size })
      // The await is needed. With a plain return the finally block would delete the archive while
      // it is still being sent.
      return await this.#sendBundle(upload, bundle)
    } finally {
      await cleanupTempFile(bundle.zipPath)
    }
  }

  #createBundle({ id, stopping, send }: Upload, options: LogUploadOptions): Promise<DiagnosticBundle> {
    // Takes the trigger out, because the remaining options are handed on to the bundle. They are
    // spread first, so the fields set below win over them.
    const { trigger: _, ...enclosed } = options
    return createDiagnosticBundle(
      {
        ...enclosed,
        uploadId: id,
        diagnosticsDir: getDiagnosticsDir(),
        maxZipBytes: MAX_BUNDLE_ZIP_BYTES,
        signal: stopping.signal,
        onProgress: progress => {
          // Nothing is sent for this stage, as "finding_files" has already been reported before
          // the bundle was started.
          if (progress.stage === 'collecting') return
          const { bytesProcessed, bytesTotal } = progress
          send('compressing', { bytesProcessed, bytesTotal })
        },
      },
      this.#environment,
    )
  }

  /**
   * Stores the archive and then registers it. The order matters, because the registration needs
   * the blob path that the first step returns. Both steps use the provider fixed at the start of
   * the upload.
   */
  async #sendBundle(upload: Upload, { zipPath, size, sizeCap }: DiagnosticBundle): Promise<FailureWord> {
    const { id, logLine, stopping, startedMs, tokenProvider } = upload
    if (!tokenProvider) {
      logLine('error', 'No token provider')
      return 'no_token_provider'
    }
    const environment = this.#environment
    const putStartedMs = performance.now()
    const stored = await uploadToBlob(zipPath, tokenProvider, {
      uploadId: id,
      signal: stopping.signal,
      environment,
    })
    if (!stored.ok) {
      const { stage, reason } = stored
      logLine('error', 'Blob upload failed', { stage, reason })
      // The detailed reason stays in the log and the caller gets only the stage: a refused PUT
      // gives "put_failed".
      return stopWordOf(upload) ?? `${stage}_failed`
    }
    logLine('info', 'PUT phase done', { elapsed_ms: elapsedSince(putStartedMs) })

    const registrationStartedMs = performance.now()
    const registered = await _submitMetadata(stored.blobPath, tokenProvider, {
      logLine,
      trigger: upload.trigger,
      signal: stopping.signal,
      environment,
      clientId: this.#config.clientId,
    })
    if (!registered.ok) return stopWordOf(upload) ?? registered.reason
    const feedback_id = registered.feedbackId ?? '-'
    logLine('info', 'metadata phase done', { feedback_id, elapsed_ms: elapsedSince(registrationStartedMs) })
    trackEvent('feedback_logs_upload_completed', {
      size_bytes: size,
      cap_bytes: sizeCap.limitBytes,
      db_evicted: sizeCap.droppedCacheDb !== null,
    })
    // The count is read only now, so it includes requests that were turned away at any time during
    // the upload.
    logLine('info', 'Upload complete', {
      feedback_id,
      dropped_count: upload.turnedAwayCount,
      total_elapsed_ms: elapsedSince(startedMs),
    })
    return undefined
  }
}

/**
 * Makes the record of one upload. Its log lines and progress records share one id, by which they
 * can be matched.
 */
const createUpload = (
  { trigger = 'manual' }: LogUploadOptions,
  onProgress: ((progress: LogUploadProgress) => void) | undefined,
  tokenProvider: TokenProvider | undefined,
): Upload => {
  // Keeps the first group of the UUID, which is eight hex digits.
  const id = randomUUID().slice(0, 8)
  const logLine = createUploadLog(id)
  // Writes the stage to the log before it calls the listener. The dashes for missing numbers go to
  // the log only, and the listener gets those fields left out. An exception from the listener is
  // logged and dropped, so it can't end the upload.
  const send: Progress = (type, more = {}) => {
    const { bytesProcessed = '-', bytesTotal = '-' } = more
    logLine('info', 'progress', { stage: type, bytes_processed: bytesProcessed, bytes_total: bytesTotal })
    try {
      onProgress?.({ type, uploadId: id, ...more })
    } catch (error) {
      logLine('warn', 'progress callback threw', { error: messageOf(error) })
    }
  }
  return {
    id,
    logLine,
    send,
    trigger,
    tokenProvider,
    startedMs: performance.now(),
    stopping: new AbortController(),
    isTimedOut: false,
    turnedAwayCount: 0,
  }
}

/**
 * Changes the record of the running upload, which reports the count when it completes.
 */
const turnAway = (running: Upload): LogUploadResult => {
  running.turnedAwayCount++
  log.warn('[LogUpload] Upload already in progress', {
    uploadIdExisting: running.id,
    droppedRequestNo: running.turnedAwayCount,
  })
  return { status: 'already_in_progress', uploadId: running.id }
}

/**
 * The timeout is checked first because the timer aborts the same controller. In the other order
 * each timeout would be called a cancel.
 */
const stopWordOf = ({ isTimedOut, stopping }: Upload): 'timeout' | 'cancelled' | undefined => {
  if (isTimedOut) return 'timeout'
  return stopping.signal.aborted ? 'cancelled' : undefined
}

/**
 * Ends an upload in one place: the last progress record, a log line, the event and the result.
 * "timeout" and "cancelled" are both errors and stages, while any other error, such as
 * "put_failed", gets the stage "failed".
 */
const finishFailed = ({ id, logLine, send, startedMs }: Upload, error: string): LogUploadResult => {
  send(error === 'timeout' || error === 'cancelled' ? error : 'failed', { error })
  logLine('warn', 'Upload terminated', { status: 'failed', error, total_elapsed_ms: elapsedSince(startedMs) })
  // `cancelUpload` has already tracked its own event for a cancel.
  if (error !== 'cancelled')
    trackEvent('feedback_logs_upload_failed', { error: error.slice(0, REPORTED_ERROR_LENGTH) })
  return { status: 'failed', uploadId: id, error }
}
