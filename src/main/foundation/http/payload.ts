import { Blob } from 'node:buffer'
import { FileForm } from './file-form.ts'
import type { RequestSettings } from './transport.ts'

/** The body of a request. Bytes, strings, blobs and forms are sent unchanged; any other object is sent as JSON. */
export type Payload = object | string | null | undefined

export type EncodedPayload = Readonly<{ body: RequestSettings['body']; contentType?: string | undefined }>

export const encodePayload = (payload: Payload, contentType?: string): EncodedPayload => {
  if (payload === null || payload === undefined) return { body: null }
  // The content type of a form contains the boundary between its fields, which only the sender knows.
  if (payload instanceof FormData) return { body: payload }
  if (payload instanceof FileForm) return { body: payload, contentType: payload.contentType }
  // The library adds a content type to a text, and a signed address may allow none.
  if (typeof payload === 'string') return { body: new TextEncoder().encode(payload), contentType }
  if (isSentUnchanged(payload)) return { body: payload, contentType }
  // Sent as bytes, because only these are sent piece by piece. A report with pictures can take minutes on a slow line.
  return {
    body: new TextEncoder().encode(JSON.stringify(payload)),
    contentType: contentType ?? 'application/json',
  }
}

const isSentUnchanged = (payload: object): payload is Blob | ArrayBuffer | Uint8Array =>
  payload instanceof Blob || payload instanceof ArrayBuffer || ArrayBuffer.isView(payload)
