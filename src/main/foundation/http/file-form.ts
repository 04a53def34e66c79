import { randomUUID } from 'node:crypto'

type SentFile = Readonly<{ filename: string; mimeType: string; fileBytes: Uint8Array }>

/**
 * A form with one large file, as browsers send it. A `FormData` copies the file several times and sends it in one go,
 * while everything else waits.
 */
export class FileForm {
  readonly contentType: string
  readonly parts: readonly Uint8Array[]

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
    this.parts = [Buffer.from(head.join('\r\n')), fileBytes, Buffer.from(`\r\n--${boundary}--\r\n`)]
  }
}
