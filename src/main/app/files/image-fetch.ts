// Loads pictures from the web that the user adds to a signature.

import type { Response } from 'undici'
import { sendRequest } from '#main/foundation/http/transport.ts'

export type CappedBody =
  | Readonly<{ ok: true; bytes: Uint8Array }>
  | Readonly<{ ok: false; reason: 'no-body' | 'too-large' | 'empty' }>

const TIMEOUT_MS = 15_000
/** The size limit for pictures in a signature. */
const LARGEST_PICTURE_BYTES = 8 * 2 ** 20
const PICTURE_TYPES: ReadonlySet<string> = new Set(['image/png', 'image/jpeg', 'image/gif', 'image/webp'])

const FAILURES = {
  'no-body': 'empty response body',
  empty: 'empty response body',
  'too-large': 'image is too large',
}

/** Null unless the value is a web address without a login. */
export const parseFetchableImageUrl = (value: unknown): URL | null => {
  const url = typeof value === 'string' ? URL.parse(value.trim()) : null
  if (!url || !['http:', 'https:'].includes(url.protocol)) return null
  return url.username || url.password ? null : url
}

export const fetchImage = async (
  address: unknown,
  timeoutMs = TIMEOUT_MS,
): Promise<Readonly<{ bytes: Uint8Array; mimeType: string }>> => {
  const url = parseFetchableImageUrl(address)
  if (!url) throw failure('invalid or non-http(s) URL')
  const headers = { accept: [...PICTURE_TYPES].join(', '), 'cache-control': 'no-cache' }
  const response = await sendRequest(url.href, { headers, signal: AbortSignal.timeout(timeoutMs) })
  const mimeType = readMimeType(response.headers.get('content-type'))
  if (!response.ok || !PICTURE_TYPES.has(mimeType)) {
    void response.body?.cancel().catch(() => undefined)
    throw failure(response.ok ? 'response is not an image' : `HTTP ${response.status}`)
  }
  const body = await readBodyWithCap(response, LARGEST_PICTURE_BYTES)
  if (!body.ok) throw failure(FAILURES[body.reason])
  return { bytes: body.bytes, mimeType }
}

/** Stops reading after more than `limitBytes`. */
export const readBodyWithCap = async (
  response: Pick<Response, 'body'>,
  limitBytes: number,
): Promise<CappedBody> => {
  if (!response.body) return { ok: false, reason: 'no-body' }
  const reader = response.body.getReader()
  const chunks: Uint8Array[] = []
  let size = 0
  try {
    for (let part = await reader.read(); !part.done; part = await reader.read()) {
      size += part.value.byteLength
      if (size > limitBytes) return { ok: false, reason: 'too-large' }
      chunks.push(part.value)
    }
  } finally {
    void reader.cancel().catch(() => undefined)
  }
  return size === 0 ? { ok: false, reason: 'empty' } : { ok: true, bytes: joinBytes(chunks, size) }
}

const joinBytes = (chunks: readonly Uint8Array[], size: number): Uint8Array => {
  const bytes = new Uint8Array(size)
  let offset = 0
  for (const chunk of chunks) {
    bytes.set(chunk, offset)
    offset += chunk.byteLength
  }
  return bytes
}

/** Reads the type from a `Content-Type` header, without its parameters. */
export const readMimeType = (header: string | null): string => {
  const type = (header ?? '').split(';', 1).join('').trim().toLowerCase()
  return type === 'image/jpg' ? 'image/jpeg' : type
}

const failure = (reason: string): Error => new Error(`fetchSignatureImage: ${reason}`)
