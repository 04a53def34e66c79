import { sendRequest } from '#main/foundation/http/transport.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import type { Picture } from '#platform/browser/web-session.ts'

const TIMEOUT_MS = 30_000
const MAXIMUM_BYTES = 32 * 1024 * 1024

/** A picture of a mail whose server would show it on its own pages only. The request tells nothing of the user. */
export const fetchRemotePicture = async (address: string): Promise<Picture | undefined> => {
  try {
    const answer = await sendRequest(address, {
      headers: { accept: 'image/*' },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    const type = answer.headers.get('content-type') ?? ''
    const bytes = answer.ok && type.startsWith('image/') ? await readLimited(answer.body) : undefined
    if (!answer.bodyUsed) await answer.body?.cancel()
    return bytes && { type, bytes }
  } catch (error) {
    getLogger('main').debug(`[RemotePictures] Picture not loaded reason:${safeMessageOf(error)}`)
    return undefined
  }
}

const readLimited = async (body: AsyncIterable<Uint8Array> | null): Promise<Uint8Array | undefined> => {
  const chunks: Uint8Array[] = []
  let length = 0
  for await (const chunk of body ?? []) {
    length += chunk.length
    if (length > MAXIMUM_BYTES) return undefined
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
