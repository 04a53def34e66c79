// Sends the makers what a user writes: a text with pictures and, on request, a diagnostic bundle. It goes to two
// servers, and the result is that of the first.

import { randomUUID } from 'node:crypto'
import { type EnvProvider, envProvider } from '#main/foundation/env-provider.ts'
import { VURaziClient } from '#main/foundation/http/client.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { redactText } from '#main/foundation/http/redact-url.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { trackEvent } from '#main/foundation/tracking/facade.ts'
import { extractJsonBody } from '#main/session/json-answer.ts'
import { errorNameOf, messageOf, recordOf, textOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber, idText } from '#shared/read-fields.ts'
import type { FeedbackResult, FeedbackSubmission } from '#shared/types/feedback.ts'
import type { LogFacts } from '#shared/types/log.ts'
import { uploadToBlob } from './blob-upload.ts'
import { cleanupTempFile } from './bundle-archive.ts'
import type { BundleOptions, DiagnosticBundle } from './bundle-records.ts'
import { createDiagnosticBundle, MAX_FEEDBACK_BUNDLE_ZIP_BYTES } from './diagnostic-bundle.ts'

/** The database goes along for people who work on this product. */
export type FeedbackParams = FeedbackSubmission & Pick<BundleOptions, 'cacheRootDir' | 'activeUserId'>

/**
 * A caller may leave out the environment; submitFeedback fills in the default, so the functions
 * below can rely on it.
 */
type Needs = Readonly<{ config: Readonly<{ clientId: string }>; environment?: EnvProvider }>

type Submission = Readonly<{ params: FeedbackParams; tokenProvider: TokenProvider; uploadId: string }> &
  Required<Needs>

/**
 * The path exists only for attached logs and the stage only for failed ones, so the value of logs
 * has to be checked before either is read.
 */
type SentLogs =
  | Readonly<{ logs: 'not_requested' }>
  | Readonly<{ logs: 'attached'; blobPath: string }>
  | Readonly<{ logs: 'failed'; logsFailureStage: 'bundle' | 'presign' | 'put' }>

type Posted = Readonly<{ success: true; feedbackId?: string }> | Refusal
/**
 * Without a session there is an errorKey, because no request was made. Otherwise error holds the
 * text.
 */
type Refusal = Readonly<{ success: false; error?: string; errorKey?: string }>

/**
 * Applies to the posts to both servers, not to the upload of the archive.
 */
const TIMEOUT_MS = 15_000
const REPORTED_ERROR_LENGTH = 200

const log = getLogger('main')
const logLine = (level: 'info' | 'warn' | 'error', event: string, words: LogFacts) =>
  log[level](`[Feedback] ${event}`, words)

/** Never throws: every failure is a result. If the logs cannot be sent, the text is sent without them. */
export const submitFeedback = async (
  params: FeedbackParams,
  tokenProvider: TokenProvider,
  { config, environment = envProvider }: Needs,
): Promise<FeedbackResult> => {
  const { content, images, feedbackType, includeLogs } = params
  // Eight hexadecimal digits are enough to find the log lines of one upload, but they do not
  // guarantee uniqueness.
  const uploadId = randomUUID().slice(0, 8)
  const submission: Submission = { params, tokenProvider, uploadId, config, environment }
  logLine('info', 'submitFeedback entry', {
    upload_id: uploadId,
    type: feedbackType,
    include_logs: includeLogs,
  })
  // The logs go first, because the post has to carry the path under which they were stored.
  const sent: SentLogs = includeLogs ? await sendLogs(submission) : { logs: 'not_requested' }
  const blobPath = sent.logs === 'attached' ? sent.blobPath : undefined
  // Spread into the result, so that the field is absent unless the logs failed.
  const failure = sent.logs === 'failed' ? { logsFailureStage: sent.logsFailureStage } : {}

  // Also runs after the logs failed, then without a path.
  const posted = await _submitToWebAPI(submission, blobPath)
  if (posted.success) {
    if (sent.logs === 'failed')
      logLine('warn', 'Feedback submitted without the requested logs', {
        upload_id: uploadId,
        stage: sent.logsFailureStage,
      })
    trackEvent('feedback_submitted', {
      content_length: content.length,
      image_count: images.length,
      include_logs: includeLogs,
      logs_attached: sent.logs === 'attached',
      ...(sent.logs === 'failed' && { logs_failure_stage: sent.logsFailureStage }),
      feedback_type: feedbackType,
    })
    // Runs only after the first server has accepted, and is not awaited, so the user does not wait
    // for it.
    _submitToVoiceRealtime(submission, blobPath)
  } else {
    // The text can come from the server and have any length, so it is cut to 200 characters for
    // tracking. The caller gets it whole.
    const error = (posted.errorKey ?? posted.error ?? 'unknown').slice(0, REPORTED_ERROR_LENGTH)
    trackEvent('feedback_submit_failed', { error })
  }
  return { ...posted, logs: sent.logs, ...failure }
}

/**
 * Failures of the stage "bundle" arise here, while uploadToBlob names the stages "presign" and
 * "put". In all three cases the reason is tracked and the text can still be sent.
 */
const sendLogs = async (submission: Submission): Promise<SentLogs> => {
  const { tokenProvider, uploadId, environment } = submission
  const fail = (stage: 'bundle' | 'presign' | 'put', reason: string): SentLogs => {
    trackEvent('feedback_bundle_upload_failed', { stage, reason })
    return { logs: 'failed', logsFailureStage: stage }
  }

  let bundle: DiagnosticBundle
  try {
    bundle = await createBundle(submission)
  } catch (error) {
    // The error of a full disk has a code, while its name is only "Error".
    const reason = textOf(recordOf(error).code) || errorNameOf(error)
    // No cleanup is needed here, because a bundle that fails leaves no archive.
    logLine('warn', 'Bundle creation failed', { upload_id: uploadId, reason, error: messageOf(error) })
    return fail('bundle', reason)
  }
  // From here on the archive belongs to this function, and the finally block deletes it whether or
  // not the upload succeeded.
  try {
    const { zipPath, size, sizeCap } = bundle
    trackEvent('feedback_bundle_created', {
      size_bytes: size,
      cap_bytes: sizeCap.limitBytes,
      db_evicted: sizeCap.droppedCacheDb !== null,
    })
    const stored = await uploadToBlob(zipPath, tokenProvider, { uploadId, environment })
    if (!stored.ok) {
      const { stage, reason } = stored
      logLine('warn', 'Bundle upload failed', { upload_id: uploadId, stage, reason })
      return fail(stage, reason)
    }
    logLine('info', 'Bundle uploaded successfully', { upload_id: uploadId })
    trackEvent('feedback_bundle_uploaded', { success: true })
    return { logs: 'attached', blobPath: stored.blobPath }
  } finally {
    await cleanupTempFile(bundle.zipPath)
  }
}

/**
 * Passes neither a signal nor a progress callback, so feedback cannot be aborted through the
 * bundle, and names no folder for hang reports. An empty picture is left out like a missing one.
 */
const createBundle = ({ params, uploadId, environment }: Submission): Promise<DiagnosticBundle> => {
  const { screenshotBase64, rendererContext, mailContext, cacheRootDir, activeUserId } = params
  return createDiagnosticBundle(
    {
      uploadId,
      ...(screenshotBase64 && { screenshot: Buffer.from(screenshotBase64, 'base64') }),
      rendererContext,
      mailContext,
      cacheRootDir,
      activeUserId,
      maxZipBytes: MAX_FEEDBACK_BUNDLE_ZIP_BYTES,
    },
    environment,
  )
}

/** Sends the session as a plain header, so that a refusal here does not sign the user out. */
const openClient = (sessionId: string): VURaziClient =>
  new VURaziClient({ headers: { Cookie: `session_id=${sessionId}` }, timeout: TIMEOUT_MS })

/**
 * Success needs four things in turn: a session, a completed request, a good HTTP status and a
 * status of 0 in the JSON answer.
 */
const _submitToWebAPI = async (
  { params, tokenProvider, environment }: Submission,
  blobPath: string | undefined,
): Promise<Posted> => {
  const { content, images, feedbackType } = params
  // Read only now, after the upload, which can take long. If the user has signed out meanwhile,
  // nothing is posted.
  const sessionId = tokenProvider.getSessionId()
  if (!sessionId) return { success: false, errorKey: 'main.feedback.notLoggedIn' }
  logLine('info', 'Submitting feedback', {
    type: feedbackType,
    images: images.length,
    has_logs: blobPath !== undefined,
  })
  const client = openClient(sessionId)
  try {
    await client.post(environment.getFeedbackURL(), {
      content,
      images,
      feedback_type: feedbackType,
      source: 'vedovud',
      url: `vedovud://${environment.appVersion}/${environment.platformName}`,
      ...(blobPath && { log_blob_path: blobPath }),
    })
  } catch (error) {
    // Reached when the request got no answer, for example after a timeout. An HTTP error such as
    // 500 does not throw and is handled below.
    logLine('error', 'Submit feedback error', { error: messageOf(error) })
    return { success: false, error: messageOf(error) }
  }
  const { status } = client
  if (!client.ok) {
    logLine('warn', 'Submit feedback HTTP error', { status, body: redactText(client.dataAsText, 200) })
    return { success: false, error: `HTTP ${status}` }
  }
  // The login page of a network can come with status 200, although nothing was delivered.
  const envelope = extractJsonBody(client) ?? {}
  // A missing status is not 0 and counts as a refusal. An answer with status 3 and the message
  // "Too long" returns that message, and one without a message the default text.
  if (finiteNumber(envelope.status) !== 0)
    return { success: false, error: filledText(envelope.message) ?? 'Submission failed' }
  // The id is optional: without it the feedback still counts as delivered, and the field is left
  // out.
  const feedbackId = idText(recordOf(envelope.data).feedback_id)
  return { success: true, ...(feedbackId && { feedbackId }) }
}

/** Sends a copy in the background. Its failure changes no result. */
const _submitToVoiceRealtime = (
  { params, tokenProvider, config, environment }: Submission,
  blobPath: string | undefined,
): void => {
  const sessionId = tokenProvider.getSessionId()
  if (!sessionId) return
  const url = environment.getFeedbackSubmitURL()
  logLine('info', 'Dual-write to voice-realtime', { url })
  // The session_id is a new random id and not the user's session, which travels in the cookie.
  // Pictures are not part of the copy, and the time is in whole seconds.
  const item = {
    feedback_type: 'issue_report',
    session_id: randomUUID(),
    description: params.content,
    app_id: environment.appId,
    client_id: config.clientId,
    created_at: Math.floor(Date.now() / 1000),
    ...(blobPath && { blob_path: blobPath, file_format: 'zip' }),
  }
  // Nobody awaits this promise, so without the catch a failure would become an unhandled
  // rejection.
  openClient(sessionId)
    .post(url, item)
    .catch((error: unknown) => logLine('warn', 'Dual-write failed', { error: messageOf(error) }))
}
