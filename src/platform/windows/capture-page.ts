import { setTimeout as delay } from 'node:timers/promises'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { PictureOptions } from '../window-types.ts'

const LIMIT_MS = 3000

/**
 * Takes a picture of the page: the first frame of a screencast. For a single picture the browser would scale the page
 * itself, before the user's eyes.
 */
export const capturePage = async (
  page: ProtocolSession,
  { largestWidth, quality }: PictureOptions,
): Promise<Uint8Array> => {
  const firstFrame = Promise.withResolvers<string>()
  const stopListening = page.on('Page.screencastFrame', ({ data }) => firstFrame.resolve(data))
  const tooLate = new AbortController()
  try {
    await page.send('Page.startScreencast', { format: 'jpeg', quality, maxWidth: largestWidth })
    const limit = delay(LIMIT_MS, undefined, { ref: false, signal: tooLate.signal })
    const picture = await Promise.race([firstFrame.promise, limit, page.ended])
    if (!picture) throw new Error('The page has drawn nothing')
    return Buffer.from(picture, 'base64')
  } finally {
    tooLate.abort()
    stopListening()
    page.send('Page.stopScreencast').catch(() => undefined)
  }
}
