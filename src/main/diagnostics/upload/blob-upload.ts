// Uploads an archive straight into the blob store, to an address that the backend has signed for it. That address is a
// secret, and the next bundle contains the log: neither the address nor an answer that may quote it is logged
// unchanged.

import { readFile } from 'node:fs/promises'
import { type EnvProvider, envProvider } from '#main/foundation/env-provider.ts'
import { VURaziClient } from '#main/foundation/http/client.ts'
import type { TokenProvider } from '#main/foundation/http/client-options.ts'
import { VURaziError } from '#main/foundation/http/errors.ts'
import { redactText, redactUrlForLog } from '#main/foundation/http/redact-url.ts'
import { extractJsonBody } from '#main/session/json-answer.ts'
import { errorNameOf, isRecord, messageOf } from '#shared/outside-values.ts'
import { filledText, finiteNumber } from '#shared/read-fields.ts'
import { createBundleLog, elapsedSince } from './bundle-log.ts'

type Refusal = Readonly<{ ok: false; reason: string }>

export type BlobUploadResult =
  Readonly<{ ok: true; blobPath: string }> | (Refusal & Readonly<{ stage: 'presign' | 'put' }>)

type BlobUploadOptions = Readonly<{
  uploadId?: string
  signal?: AbortSignal
  environment?: Pick<EnvProvider, 'getFeedbackUploadURL'>
}>

type Upload = Required<Pick<BlobUploadOptions, 'uploadId' | 'environment'>> &
  Readonly<{ signal: AbortSignal | undefined }>

/** Never throws: a refusal is a result. */
export const uploadToBlob = async (
  zipPath: string,
  tokenProvider: TokenProvider,
  { uploadId = '-', signal, environment = envProvider }: BlobUploadOptions = {},
): Promise<BlobUploadResult> => {
  const upload = { uploadId, signal, environment }
  const logLine = createBundleLog(uploadId)
  logLine('info', 'uploadToBlob entry', { zip_path: zipPath })
  const signed = await _getPresignedUrl(tokenProvider, upload)
  if (!signed.ok) return { ...signed, stage: 'presign' }
  const { uploadUrl, blobPath } = signed
  const written = await _putToAzureBlob(zipPath, uploadUrl, upload)
  if (!written.ok) return { ...written, stage: 'put' }
  logLine('info', 'Upload complete', { blob_path: outlineBlobPath(blobPath) })
  return { ok: true, blobPath }
}

/** Leaves out the query, which could contain a signature. */
export const outlineBlobPath = (blobPath: string): string => blobPath.replace(/[?#].*/s, '').slice(0, 60)

/** The reason of a failure as one word, for usage events. */
const reasonOf = (error: unknown): string => (error instanceof VURaziError ? error.code : errorNameOf(error))

const _getPresignedUrl = async (
  tokenProvider: TokenProvider,
  { uploadId, signal, environment }: Upload,
): Promise<Refusal | Readonly<{ ok: true; uploadUrl: string; blobPath: string }>> => {
  const client = new VURaziClient(
    { withAuth: true, timeout: 30_000, maxRetries: 2, retryDelay: 1_000 },
    tokenProvider,
  )
  const logLine = createBundleLog(uploadId)
  const startedMs = performance.now()
  const outline = () => ({ request_id: client.requestId, elapsed_ms: elapsedSince(startedMs) })
  const refuse = (reason: string, event: string, words: Parameters<typeof logLine>[2] = {}): Refusal => {
    logLine('error', event, { ...outline(), ...words })
    return { ok: false, reason }
  }

  try {
    await client.get(environment.getFeedbackUploadURL(), { file_type: 'log' }, { signal })
  } catch (error) {
    return refuse(reasonOf(error), 'Get presigned URL error', { error: messageOf(error) })
  }
  const { status } = client
  if (!client.ok)
    return refuse(`http_${status}`, 'Get presigned URL failed', {
      status,
      body: redactText(client.dataAsText, 300),
    })

  const envelope = extractJsonBody(client) ?? {}
  const apiStatus = finiteNumber(envelope.status) ?? 0
  if (apiStatus !== 0)
    return refuse(`api_${apiStatus}`, 'Presigned URL API error', {
      api_status: apiStatus,
      message: redactText(filledText(envelope.message) ?? '-'),
    })
  const { data } = envelope
  if (!isRecord(data)) return refuse('bad_response', 'Presigned URL response missing data')
  const uploadUrl = filledText(data.upload_url)
  if (!uploadUrl) return refuse('bad_response', 'Presigned URL response missing upload_url')
  const blobPath =
    filledText(data.private_storage_url) ?? filledText(data.blob_path) ?? filledText(data.private_url)
  if (!blobPath)
    return refuse('bad_response', 'Presigned response missing blob_path', { keys: Object.keys(data) })
  logLine('info', 'Presigned URL ok', {
    ...outline(),
    url_prefix: redactUrlForLog(uploadUrl),
    blob_path: outlineBlobPath(blobPath),
  })
  return { ok: true, uploadUrl, blobPath }
}

const _putToAzureBlob = async (
  zipPath: string,
  uploadUrl: string,
  { uploadId, signal }: Upload,
): Promise<Refusal | Readonly<{ ok: true }>> => {
  const logLine = createBundleLog(uploadId)
  logLine('info', 'Azure PUT entry', { zip_path: zipPath })
  let archive: Uint8Array
  try {
    archive = await readFile(zipPath)
  } catch (error) {
    logLine('error', 'Azure PUT read failed', { error: messageOf(error) })
    return { ok: false, reason: 'read_failed' }
  }
  const bytes = archive.length
  logLine('info', 'Azure PUT file read', { bytes })

  // The blob store gets neither the session nor our headers: it would refuse a signed request that has them.
  const client = new VURaziClient({
    withStandardHeaders: false,
    headers: { 'x-ms-blob-type': 'BlockBlob' },
    timeout: 600_000,
    maxRetries: 2,
    retryDelay: 2_000,
    withBody: false,
  })
  const startedMs = performance.now()
  const outline = () => ({ request_id: client.requestId, elapsed_ms: elapsedSince(startedMs) })
  try {
    await client.put(uploadUrl, archive, 'application/zip', { signal })
  } catch (error) {
    logLine('error', 'Azure PUT error', { ...outline(), error: messageOf(error) })
    return { ok: false, reason: reasonOf(error) }
  }
  const { status } = client
  if (client.ok) {
    logLine('info', 'Azure PUT ok', { ...outline(), bytes })
    return { ok: true }
  }
  logLine('error', 'Azure PUT failed', { ...outline(), status, bytes, body: redactText(client.dataAsText) })
  return { ok: false, reason: `http_${status}` }
}
