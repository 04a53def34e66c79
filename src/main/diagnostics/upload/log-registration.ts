// Tells the makers about an archive in the blob store. Without this they would not know of it.

import { randomUUID } from 'node:crypto'
import type { EnvProvider } from '#main/foundation/env-provider.ts'
import { VURaziClient } from '#main/foundation/http/client.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { redactText } from '#main/foundation/http/redact-url.ts'
import { extractJsonBody } from '#main/session/json-answer.ts'
import { messageOf, recordOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber, idText } from '#shared/read-fields.ts'
import { outlineBlobPath } from './blob-upload.ts'
import type { BundleLogWriter } from './bundle-log.ts'

/**
 * The caller makes this once per registration. The signal is the one that stops the whole upload,
 * so a timeout or a cancel reaches the request to the backend too.
 */
type Registration = Readonly<{
  logLine: BundleLogWriter
  trigger: 'manual' | 'anr_auto'
  signal: AbortSignal
  environment: EnvProvider
  clientId: string
}>

/**
 * Posts one record that points at the stored archive. Failures come back as a reason, with a
 * separate one for a post that throws, for an HTTP status that is not ok and for a body that does
 * not report 0. The caller uses the reason as the error of the upload, unless the upload was
 * stopped.
 */
export const _submitMetadata = async (
  blobPath: string,
  tokenProvider: TokenProvider,
  { logLine, trigger, signal, environment, clientId }: Registration,
): Promise<Readonly<{ ok: true; feedbackId: string | undefined } | { ok: false; reason: string }>> => {
  const client = new VURaziClient(
    { withAuth: true, timeout: 60_000, maxRetries: 2, retryDelay: 1_000 },
    tokenProvider,
  )
  // Logs a refusal and builds its result. The request id is read when this is called, after the
  // post. The `as const` keeps `ok` as the literal false, by which callers narrow the result.
  const refuse = (reason: string, event: string, words: Parameters<BundleLogWriter>[2]) => {
    logLine('error', event, { request_id: client.requestId, ...words })
    return { ok: false, reason } as const
  }
  const url = environment.getFeedbackSubmitURL()
  logLine('info', '_submitMetadata entry', { url, blob_path: outlineBlobPath(blobPath) })
  // `created_at` is in whole seconds: 1_800_000_000_500 ms becomes 1_800_000_000.
  const item = {
    feedback_type: 'debug_log',
    session_id: randomUUID(),
    blob_path: blobPath,
    file_format: 'zip',
    app_id: environment.appId,
    client_id: clientId,
    created_at: Math.floor(Date.now() / 1000),
    // The makers distinguish the two kinds of upload by these words.
    description: trigger === 'anr_auto' ? 'Vedovud auto diagnostic upload (anr)' : 'Vedovud log upload',
  }
  try {
    await client.post(url, item, undefined, { signal })
  } catch (error) {
    // A post that throws because the signal was aborted gets this reason as well. The caller then
    // puts "timeout" or "cancelled" in its place.
    return refuse('metadata_network_error', 'Submit metadata error', { error: messageOf(error) })
  }
  const { status } = client
  // Only the log lines use this redacted text. The answer itself is read from the client below.
  const body = redactText(client.dataAsText, 300)
  if (!client.ok) return refuse(`metadata_status_${status}`, 'Submit metadata failed', { status, body })
  // A body without usable JSON becomes an empty record. Its status is then missing and counts as
  // -1, so an HTML page ends as `metadata_api_status_-1`.
  const envelope = extractJsonBody(client) ?? {}
  // The login page of a network can come with status 200, although nothing was registered.
  const apiStatus = finiteNumber(envelope.status) ?? -1
  if (apiStatus !== 0)
    return refuse(`metadata_api_status_${apiStatus}`, 'Submit metadata api error', {
      api_status: apiStatus,
      message: redactText(filledText(envelope.message) ?? '-'),
      body,
    })
  // An empty id becomes undefined. The registration still counts as done, because the status alone
  // decides that.
  const feedbackId = idText(recordOf(envelope.data).feedback_id) || undefined
  logLine('info', 'Submit metadata success', { request_id: client.requestId, feedback_id: feedbackId ?? '-' })
  return { ok: true, feedbackId }
}
