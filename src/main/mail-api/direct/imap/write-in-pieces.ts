// Node takes one write through TLS for silence until all of it has left. The IMAP client writes a message at once, so on
// a slow line its time-out would end every upload of a large one.

import type { Writable } from 'node:stream'

type Done = (error?: Error | null) => void

const PIECE_BYTES = 64 * 1024

/** From now on each piece that leaves is a sign of life. */
export const writeInPieces = (socket: Writable): void => {
  const writeAtOnce = socket._write.bind(socket)
  const _write = (data: Buffer, encoding: BufferEncoding, done: Done): void => {
    const rest = data.subarray(PIECE_BYTES)
    const goOn: Done = error => (error ? done(error) : _write(rest, encoding, done))
    writeAtOnce(data.subarray(0, PIECE_BYTES), encoding, rest.length > 0 ? goOn : done)
  }
  // What has been written meanwhile would otherwise leave at once as well.
  Object.assign(socket, { _write, _writev: undefined })
}
