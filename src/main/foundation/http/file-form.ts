import { randomUUID } from 'node:crypto'
import { setImmediate as nextTurn } from 'node:timers/promises'

type SentFile = Readonly<{ filename: string; mimeType: string; fileBytes: Uint8Array }>

const PIECE_BYTES = 256 * 1024

/**
 * A form with one large file, as browsers send it. A `FormData` copies the file several times and sends it in one go,
 * while everything else waits.
 */
export class FileForm {
  readonly contentType: string
  readonly size: number
  readonly #parts: readonly Uint8Array[]

  constructor(field: string, { filename, mimeType, fileBytes }: SentFile) {
    const boundary = `file-${randomUUID()}`
    const name = filename.replace(/["\r\n]/g, encodeURIComponent)
    const head = [
      `--${boundary}`,
      `Content-Disposition: form-data; name="${field}"; filename="${name}"`,
      // It comes from outside, and a line break would begin another header.
      `Content-Type: ${/^[\w.+-]+\/[\w.+-]+$/.test(mimeType) ? mimeType : 'application/octet-stream'}`,
      '\r\n',
    ]
    this.contentType = `multipart/form-data; boundary=${boundary}`
    this.#parts = [Buffer.from(head.join('\r\n')), fileBytes, Buffer.from(`\r\n--${boundary}--\r\n`)]
    this.size = this.#parts.reduce((sum, { length }) => sum + length, 0)
  }

  /** Can be read again for another attempt. */
  async *read(): AsyncGenerator<Uint8Array> {
    for (const part of this.#parts) {
      for (let start = 0; start < part.length; start += PIECE_BYTES) {
        yield part.subarray(start, start + PIECE_BYTES)
        await nextTurn()
      }
    }
  }
}
