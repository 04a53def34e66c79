// Uploads of files: signed addresses, the blob store behind them, and uploads through the backend for clients
// that cannot reach the blob store.

import { randomBytes, randomUUID } from 'node:crypto'
import { z } from 'zod'
import { FALLBACK_UPLOAD_MAX_BYTES } from '#shared/mail/limits.ts'
import { ok, refusal } from '../answers.ts'
import {
  answerStoredFile,
  FILE_WRAPPER_PATH,
  findStoredFile,
  PRIVATE_URL_PREFIX,
  storedFiles,
} from '../mail/files.ts'
import { type RouteRequest, route, userRoute } from '../router.ts'
import type { UserStore } from '../store/user-store.ts'

/**
 * What the client says about the file when it asks for the address; the later upload need not
 * repeat it.
 */
const Hints = z.object({ content_type: z.string().optional(), name: z.string().optional() })
type Hints = z.infer<typeof Hints>

/**
 * Ties a signature to one file id, with the hints to apply once the bytes arrive.
 */
type Grant = Readonly<{ fileId: string; hints: Hints; expiresAt: number }>

const SIGNATURE_LIFETIME_MS = 120_000
const LARGEST_BLOB_BYTES = 100 * 2 ** 20

/** Permissions to upload, by the signature in their address. */
const uploadGrants = (): Map<string, Grant> => new Map()

/**
 * Addresses are built on the host that the client itself used, so that it can reach them again.
 */
const originOf = ({ headers }: RouteRequest): string => `http://${headers.host}`

/**
 * Creates a grant in the user's store and returns the address that carries its signature. No file
 * exists under the id until the body has been put there.
 */
const signUpload = (request: RouteRequest, store: UserStore) => {
  const grants = store.of(uploadGrants)
  // Expired grants are cleared whenever a new one is made, so the map does not grow without end. A
  // `Map` allows deleting the current entry during iteration.
  for (const [signature, { expiresAt }] of grants) if (expiresAt <= Date.now()) grants.delete(signature)
  const fileId = randomUUID()
  const signature = randomBytes(32).toString('base64url')
  grants.set(signature, {
    fileId,
    hints: request.readQuery(Hints),
    expiresAt: Date.now() + SIGNATURE_LIFETIME_MS,
  })
  return { fileId, putUrl: `${originOf(request)}/blob/${fileId}?sig=${signature}` }
}

/**
 * Stores the bytes first and the record that names them second, so the record never points to an
 * upload that is still being written. The type from the hints wins over the request's header.
 */
const storeBody = async ({ body, headers }: RouteRequest, store: UserStore, id: string, hints: Hints) => {
  const uploadId = await store.uploads.add(body)
  const replaced = store.of(storedFiles).get(id)
  store.of(storedFiles).set(id, {
    id,
    uploadId,
    filename: hints.name ?? 'file',
    mimeType: hints.content_type ?? headers['content-type'] ?? 'application/octet-stream',
    size: body.length,
  })
  // The same address can be used again until it expires, which replaces the file. The old bytes go
  // last, when the record no longer refers to them.
  if (replaced?.uploadId) await store.uploads.delete(replaced.uploadId)
}

export default [
  userRoute('GET /api/get_upload_url', (request, store) => {
    const { fileId, putUrl } = signUpload(request, store)
    return ok({ data: { upload_image_url: putUrl, private_storage_url: PRIVATE_URL_PREFIX + fileId } })
  }),

  userRoute('GET /api/files/get_upload_url', (request, store) => {
    const { fileId, putUrl } = signUpload(request, store)
    return ok({
      data: { upload_url: putUrl, file_wrapper_url: originOf(request) + FILE_WRAPPER_PATH + fileId },
    })
  }),

  userRoute('GET /api/voice-realtime/feedback/get-upload-url', (request, store) => {
    const { fileId, putUrl } = signUpload(request, store)
    return ok({ data: { upload_url: putUrl, private_storage_url: PRIVATE_URL_PREFIX + fileId } })
  }),

  route(
    'PUT /blob/{id}',
    async (request, { reachableUsers }) => {
      const { headers, query, parameters } = request
      // Node gives header names in lower case, so a lower-case prefix is enough.
      if (Object.keys(headers).some(name => name === 'cookie' || name.startsWith('vx-')))
        return refusal(400, 'unsupported_header', 'A signed request carries no headers of the application')
      if (headers['x-ms-blob-type'] !== 'BlockBlob') return refusal(400, 'missing_blob_type')
      // The request has no session, so the signature must show whose upload it is: each reachable
      // user's grants are searched.
      for (const store of reachableUsers()) {
        const grant = store.of(uploadGrants).get(query.get('sig') ?? '')
        // A missing grant also ends up here, since `undefined` differs from the id. The signature
        // must belong to exactly this file and still be valid.
        if (grant?.fileId !== parameters.id || grant.expiresAt <= Date.now()) continue
        await storeBody(request, store, grant.fileId, grant.hints)
        return { status: 201 }
      }
      return refusal(403, 'authentication_failed', 'The signature is wrong or has expired')
    },
    { maxBodyBytes: LARGEST_BLOB_BYTES },
  ),

  userRoute(
    'POST /api/files/upload_fallback',
    async (request, store) => {
      if (request.body.length === 0) return refusal(400, 'empty_file', 'The file is empty')
      const fileId = randomUUID()
      // Goes straight to the store without a grant, because the session already tells whose file
      // it is.
      await storeBody(request, store, fileId, request.readQuery(Hints))
      return ok({ data: { file_wrapper_url: originOf(request) + FILE_WRAPPER_PATH + fileId } })
    },
    { maxBodyBytes: FALLBACK_UPLOAD_MAX_BYTES },
  ),

  userRoute(`GET ${FILE_WRAPPER_PATH}{id}`, ({ parameters }, store) =>
    answerStoredFile(store, store.of(storedFiles).get(parameters.id)),
  ),

  userRoute('GET /api/vu-zodar/attachment/preview-from-storage', (request, store) => {
    const asked = request.readQuery(z.object({ storage_url: z.string() }))
    return answerStoredFile(store, findStoredFile(store, asked.storage_url))
  }),
]
