import { sendRequest } from '#main/foundation/http/transport.ts'
import { getLogger } from '#main/foundation/logger.ts'
import { safeMessageOf } from '#main/session/sign-in/log-outlines.ts'
import type { Picture } from '#platform/browser/web-session.ts'
import { readBodyWithCap, readMimeType } from '../files/image-fetch.ts'

const TIMEOUT_MS = 30_000
const MAXIMUM_BYTES = 32 * 1024 * 1024

/**
 * Loads a picture in a mail whose server allows only its own pages to show it. The request contains nothing about the
 * user.
 */
export const fetchRemotePicture = async (address: string): Promise<Picture | undefined> => {
  try {
    const answer = await sendRequest(address, {
      headers: { accept: 'image/*' },
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    const type = readMimeType(answer.headers.get('content-type'))
    if (!answer.ok || !type.startsWith('image/')) {
      await answer.body?.cancel()
      return undefined
    }
    const body = await readBodyWithCap(answer, MAXIMUM_BYTES)
    return body.ok ? { type, bytes: body.bytes } : undefined
  } catch (error) {
    getLogger('main').debug('[RemotePictures] Picture not loaded', { reason: safeMessageOf(error) })
    return undefined
  }
}
