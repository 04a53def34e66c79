// Three ways to upload a file to the blob store: directly, directly again with a new signature, and through
// the backend for networks that block the store. A signed address is a secret, so no error that contains one
// leaves this file.

import { VURaziClient } from '#main/foundation/http/client.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { FALLBACK_UPLOAD_MAX_BYTES } from '#shared/mail/limits.ts'
import { messageOf } from '#shared/outside-values.ts'
import { filledText, recordOf } from '#shared/read-fields.ts'
import { cutText } from '#shared/text/cut.ts'
import { MailApiError } from '../mail-api-error.ts'
import { MailTelemetry } from '../mail-telemetry.ts'
import { unwrapAnswer } from '../transport/envelope.ts'
import { _send, type Transport } from '../transport/transport.ts'

export type UploadParams = Readonly<{
  filename: string
  /** May be empty. */
  mimeType: string
  fileBytes: Uint8Array
  /**
   * Ends the whole upload when aborted, not just the current way of sending.
   */
  signal?: AbortSignal | undefined
}>

/** `putUrl` is valid for about two minutes. `value` is how callers refer to the uploaded file. */
export type UploadTarget<Value> = Readonly<{ putUrl: string; value: Value }>

/**
 * getTarget is called again for the second try and must then fetch a new address, since repeating
 * the old one would repeat an expired signature. The path merely labels the telemetry events.
 */
type Upload<Value> = Readonly<{
  action: string
  path: 'mail' | 'inline' | 'agent'
  file: UploadParams
  getTarget(): Promise<UploadTarget<Value>>
}>

/**
 * The fallback has no value from a target, because the backend stores the file itself and answers
 * with its own reference. Callers must tell the two shapes apart by method.
 */
type UploadOutcome<Value> =
  | Readonly<{ method: 'direct' | 'direct_retry'; value: Value }>
  | Readonly<{ method: 'fallback'; fileWrapperUrl: string }>

const UPLOAD_TIMEOUT_MS = 120_000
const LOGGED_MESSAGE_LENGTH = 120

const log = getLogger('main')

/**
 * Throws the error of the first direct upload, which says most about the user's network. Later errors are
 * only logged.
 */
export const _uploadWithRescue = async <Value>(
  transport: Transport,
  { action, path, file, getTarget }: Upload<Value>,
): Promise<UploadOutcome<Value>> => {
  const size = file.fileBytes.byteLength
  const upload = { path, sizeBytes: size }
  // The reported duration starts before the first address is requested, so it includes the failed
  // tries that came before the successful one.
  const start = performance.now()
  const succeed = (outcome: UploadOutcome<Value>): UploadOutcome<Value> => {
    MailTelemetry.uploadSucceeded({
      ...upload,
      method: outcome.method,
      durationMs: performance.now() - start,
    })
    return outcome
  }
  const reportFailure = (method: UploadOutcome<Value>['method'], error: unknown): void =>
    MailTelemetry.uploadFailed({ ...upload, method, status: statusOf(error) })
  // Must come first in a catch block. It throws an abort again, which skips the remaining ways and
  // the failure event; for other errors it logs and returns, so the upload goes on.
  const logUnlessAborted = (event: string, error: unknown): void => {
    if (error instanceof Error && error.name === 'AbortError') throw error
    const message = cutText(messageOf(error), LOGGED_MESSAGE_LENGTH)
    log.warn(`[MailApi] ${action} ${event}`, { status: statusOf(error), message })
  }

  MailTelemetry.uploadStarted(upload)
  // Without a first address neither the retry nor the fallback is tried, and the error reaches the
  // caller as it is.
  const target = await getTarget().catch((error: unknown) => {
    reportFailure('direct', error)
    throw error
  })

  let firstError: unknown
  try {
    await _sasPut(target.putUrl, file)
    return succeed({ method: 'direct', value: target.value })
  } catch (error) {
    logUnlessAborted('direct_put_failed', error)
    firstError = error
  }

  log.info(`[MailApi] ${action} resign_retry`, { filenameLen: file.filename.length })
  try {
    // The value has to come from this second target, as it belongs to the address that is used
    // now. If the request for the address fails, that also leads on to the fallback.
    const { putUrl, value } = await getTarget()
    await _sasPut(putUrl, file)
    return succeed({ method: 'direct_retry', value })
  } catch (error) {
    logUnlessAborted('resign_retry_failed', error)
  }

  // The fallback takes from 1 byte up to and including the limit. For other sizes the retry was
  // the last way, so the event names direct_retry but carries the status of the first error: a 403
  // followed by a 500 is reported as 403.
  if (size === 0 || size > FALLBACK_UPLOAD_MAX_BYTES) {
    reportFailure('direct_retry', firstError)
    throw _wrapUploadError(action, firstError)
  }

  log.info(`[MailApi] ${action} fallback_upload_started`, { size })
  try {
    const fileWrapperUrl = await _uploadViaFallback(transport, action, file)
    log.info(`[MailApi] ${action} fallback_upload_ok`, { size })
    return succeed({ method: 'fallback', fileWrapperUrl })
  } catch (error) {
    logUnlessAborted('fallback_upload_failed', error)
    // The method is the last way tried, while the status is still that of the first direct upload.
    reportFailure('fallback', firstError)
    throw _wrapUploadError(action, firstError)
  }
}

/** Lets the backend serve the file with the right type and name later. */
export const fileHints = ({ mimeType, filename }: UploadParams) => ({
  content_type: mimeType || undefined,
  name: filename || undefined,
})

/**
 * The upload itself needs some type, so an empty one becomes the general binary type here, whereas
 * fileHints leaves it out.
 */
const contentTypeOf = ({ mimeType }: UploadParams): string => mimeType || 'application/octet-stream'

/**
 * Sends neither the session nor our standard headers, since the blob store refuses a signed request with
 * extra headers.
 */
const _sasPut = async (putUrl: string, file: UploadParams): Promise<void> => {
  // Azure requires the blob type header when a whole blob is created with one PUT.
  const client = new VURaziClient({
    withStandardHeaders: false,
    headers: { 'x-ms-blob-type': 'BlockBlob' },
    timeout: UPLOAD_TIMEOUT_MS,
  })
  await client.put(putUrl, file.fileBytes, contentTypeOf(file), { signal: file.signal })
  if (client.ok) return
  const { status } = client
  // The message contains the status and not putUrl, because the signature is part of that address.
  throw new VURaziError('HttpStatusError', `Azure PUT failed status:${status}`, {
    code: 'EHTTPSTATUS',
    method: 'PUT',
    status,
  })
}

const _uploadViaFallback = async (
  transport: Transport,
  action: string,
  file: UploadParams,
): Promise<string> => {
  const tag = `${action}#fallback`
  const url = new URL(transport.urlOf('/api/files/upload_fallback'))
  // Hints without a value are skipped, since searchParams would store undefined as the word
  // "undefined".
  for (const [name, value] of Object.entries(fileHints(file))) if (value) url.searchParams.set(name, value)
  const client = transport._newClient({ timeout: UPLOAD_TIMEOUT_MS })
  // Unlike the direct PUT, this goes to our own backend, so the client comes from the transport.
  await _send(() => client.post(url.href, file.fileBytes, contentTypeOf(file), { signal: file.signal }), tag)
  const fileWrapperUrl = filledText(recordOf(unwrapAnswer(client, tag).data).file_wrapper_url)
  // An answer that succeeds but has no URL counts as a failure, because the caller could not refer
  // to the file.
  if (fileWrapperUrl) return fileWrapperUrl
  throw new MailApiError({ message: `${action}: fallback returned no file_wrapper_url` })
}

/**
 * Gives the status for telemetry and logs as text: 403 for a refused PUT, the error code if no
 * HTTP status was received, and -1 for an error of any other kind.
 */
const statusOf = (error: unknown): string => {
  if (error instanceof VURaziError) return String(error.status ?? error.errorCode)
  return String(error instanceof MailApiError ? error.status : -1)
}

/**
 * An HTTP client error is rebuilt from its status alone, so its own message does not reach the
 * caller. If it has no status, -1 takes its place.
 */
const _wrapUploadError = (action: string, error: unknown): MailApiError => {
  if (error instanceof MailApiError) return error
  if (!(error instanceof VURaziError)) return new MailApiError({ message: messageOf(error) })
  const status = error.status ?? -1
  return new MailApiError({ message: `${action}: Azure PUT failed status:${status}`, status })
}
