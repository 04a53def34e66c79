import type { Response } from 'undici'

/** The response to the last attempt of a request. */
export type Answer = Readonly<{
  status: number
  statusText: string
  url: string
  /** Undefined when a successful response was not read. */
  headers?: Headers
  data?: unknown
  /** The number of characters of a text, or of bytes of a binary body. */
  size: number
}>

export type ReadingOptions = Readonly<{ withBody: boolean; asBytes: boolean; onActivity: () => void }>

export const readAnswer = async (response: Response, options: ReadingOptions): Promise<Answer> => {
  const { status, statusText, url, ok } = response
  const outline = { status, statusText, url, size: 0 }
  if (ok && !options.withBody) {
    await response.body?.cancel()
    return outline
  }
  const headers = new Headers([...response.headers])
  const bytes = await readBytes(response, options.onActivity)
  if (ok && options.asBytes) return { ...outline, headers, data: bytes, size: bytes.length }
  const text = new TextDecoder().decode(bytes)
  return { ...outline, headers, data: parseBody(text, headers), size: text.length }
}

export const readBytes = async ({ body }: Response, onActivity: () => void): Promise<Uint8Array> => {
  const pieces: Uint8Array[] = []
  for await (const piece of body ?? []) {
    if (piece.length > 0) onActivity()
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}

const parseBody = (text: string, headers: Headers): unknown => {
  if (text === '' || !headers.get('content-type')?.includes('application/json')) return text
  try {
    return JSON.parse(text)
  } catch {
    // Some gateways declare an error page as JSON. The caller gets its text.
    return text
  }
}
