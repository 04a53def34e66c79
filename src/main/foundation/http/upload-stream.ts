import { setImmediate as nextTurn } from 'node:timers/promises'
import type { RequestInit } from 'undici'

const PIECE_BYTES = 256 * 1024

export const isLongUpload = (body: unknown): body is Uint8Array =>
  body instanceof Uint8Array && body.length > PIECE_BYTES

/** Sends a body in pieces, so that nothing else has to wait for all of it. `onPiece` is called before each piece. */
export const streamUpload = (
  parts: readonly Uint8Array[],
  headers: Readonly<Record<string, string>>,
  onPiece?: () => void,
): RequestInit => {
  const size = parts.reduce((sum, { length }) => sum + length, 0)
  return {
    headers: { ...headers, 'Content-Length': String(size) },
    body: readPieces(parts, onPiece),
    duplex: 'half',
  }
}

async function* readPieces(parts: readonly Uint8Array[], onPiece?: () => void): AsyncGenerator<Uint8Array> {
  for (const part of parts) {
    for (let start = 0; start < part.length; start += PIECE_BYTES) {
      onPiece?.()
      yield part.subarray(start, start + PIECE_BYTES)
      await nextTurn()
    }
  }
}
