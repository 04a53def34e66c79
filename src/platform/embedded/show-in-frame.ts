import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from '../browser/protocol.ts'

/** Whatever the frame itself allows: no window of its own, no way to the window around it, no other program. */
const SANDBOX = 'sandbox allow-forms allow-same-origin allow-scripts'

/** Of the answer as it came, these no longer fit. */
const DROPPED_HEADERS = ['x-frame-options', 'content-encoding', 'content-length', 'transfer-encoding']

/** Gives the page its document, also when its server wants it in no frame. Redirects and failures go on as they are. */
export const showInFrame = async (
  browser: ProtocolSession,
  { requestId, responseStatusCode, responseHeaders = [] }: Protocol.Fetch.RequestPausedEvent,
): Promise<void> => {
  const isRedirect = responseHeaders.some(({ name }) => name.toLowerCase() === 'location')
  if (!responseStatusCode || isRedirect) return browser.send('Fetch.continueRequest', { requestId })
  const { body, base64Encoded } = await browser.send('Fetch.getResponseBody', { requestId })
  await browser.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: responseStatusCode,
    responseHeaders: [
      ...responseHeaders.flatMap(allowFrame),
      { name: 'Content-Security-Policy', value: SANDBOX },
    ],
    body: base64Encoded ? body : Buffer.from(body).toString('base64'),
  })
}

const allowFrame = (header: Protocol.Fetch.HeaderEntry): readonly Protocol.Fetch.HeaderEntry[] => {
  const name = header.name.toLowerCase()
  if (DROPPED_HEADERS.includes(name)) return []
  if (name !== 'content-security-policy') return [header]
  return [{ ...header, value: header.value.replace(/\bframe-ancestors\b[^;,]*/gi, '') }]
}
