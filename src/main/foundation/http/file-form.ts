import { randomUUID } from 'node:crypto'

type SentFile = Readonly<{ filename: string; mimeType: string; fileBytes: Uint8Array }>

/**
 * A form with one large file, in the form that browsers send. A `FormData` would copy the file several times and send
 * it at once, which blocks everything else.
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
      // The type comes from outside, and a line break in it would begin another header.
      `Content-Type: ${/^[\w.+-]+\/[\w.+-]+$/.test(mimeType) ? mimeType : 'application/octet-stream'}`,
      '\r\n',
    ]
    this.contentType = `multipart/form-data; boundary=${boundary}`
    this.parts = [Buffer.from(head.join('\r\n')), fileBytes, Buffer.from(`\r\n--${boundary}--\r\n`)]
  }
}
