// Node counts one write through TLS as silence until all of it has been sent. The IMAP client writes a
// message at once, so on a slow line its timeout would end every upload of a large message.

import type { Writable } from 'node:stream'

type Done = (error?: Error | null) => void

const PIECE_BYTES = 64 * 1024

/** From now on each piece that is sent counts as activity. */
export const writeInPieces = (socket: Writable): void => {
  const writeAtOnce = socket._write.bind(socket)
  const _write = (data: Buffer, encoding: BufferEncoding, done: Done): void => {
    const rest = data.subarray(PIECE_BYTES)
    const goOn: Done = error => (error ? done(error) : _write(rest, encoding, done))
    writeAtOnce(data.subarray(0, PIECE_BYTES), encoding, rest.length > 0 ? goOn : done)
  }
  // Otherwise data that was written meanwhile would also be sent at once.
  Object.assign(socket, { _write, _writev: undefined })
}
