import { setTimeout as delay } from 'node:timers/promises'
import type { ProtocolSession } from '../browser/protocol.ts'

const LIMIT_MS = 3000

/** A PNG picture. Rejects when the page draws nothing, because it hangs or nobody can see its window. */
export const capturePage = async (page: ProtocolSession): Promise<Uint8Array> => {
  const tooLate = new AbortController()
  const picture = page.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true })
  const limit = delay(LIMIT_MS, undefined, { ref: false, signal: tooLate.signal })
  try {
    const captured = await Promise.race([picture, limit])
    if (!captured) throw new Error('The page has drawn nothing')
    return Buffer.from(captured.data, 'base64')
  } finally {
    tooLate.abort()
  }
}
