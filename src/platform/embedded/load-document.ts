import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { EmbeddedPage } from './embedded-page.ts'

type PausedRequest = Protocol.Fetch.RequestPausedEvent
type Header = Protocol.Fetch.HeaderEntry

/**
 * Limits that apply whatever the frame itself allows: no new windows, no access to the window around it, no other
 * program, and no location.
 */
const LIMITS: readonly Header[] = [
  { name: 'Content-Security-Policy', value: 'sandbox allow-forms allow-same-origin allow-scripts' },
  { name: 'Permissions-Policy', value: 'geolocation=()' },
]

/** Headers that describe how the answer was sent, or forbid a frame around the page. */
const DROPPED_HEADERS = ['x-frame-options', 'content-encoding', 'content-length', 'transfer-encoding']

export const addPageHeaders = ({ headers }: Protocol.Network.Request, page: EmbeddedPage): Header[] =>
  Object.entries({ ...headers, ...page.requestHeaders() }).map(([name, value]) => ({ name, value }))

/** Loads a document of the page. Called for its request, and again for the answer. */
export const loadDocument = async (
  browser: ProtocolSession,
  paused: PausedRequest,
  page: EmbeddedPage,
): Promise<void> => {
  const { requestId, request, responseStatusCode, responseErrorReason, responseHeaders = [] } = paused
  const isAnswered = responseStatusCode !== undefined || responseErrorReason !== undefined
  const isRedirect = responseStatusCode !== undefined && responseStatusCode >= 300 && responseStatusCode < 400
  const redirect = isRedirect && responseHeaders.find(({ name }) => name.toLowerCase() === 'location')
  const target = redirect ? URL.parse(redirect.value, request.url)?.href : request.url
  // The browser would refuse some redirects itself, and leave its error page in the frame.
  const isAllowed = (isAnswered && !redirect) || (target !== undefined && page.allowsNavigation(target))

  if (!isAllowed) await browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  else if (!isAnswered) {
    const headers = addPageHeaders(request, page)
    await browser.send('Fetch.continueRequest', { requestId, headers, interceptResponse: true })
  } else if (redirect || responseStatusCode === undefined) {
    await browser.send('Fetch.continueRequest', { requestId })
  } else {
    const { body, base64Encoded } = await browser.send('Fetch.getResponseBody', { requestId })
    await browser.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: responseStatusCode,
      responseHeaders: [...responseHeaders.flatMap(allowFrame), ...LIMITS],
      body: base64Encoded ? body : Buffer.from(body).toString('base64'),
    })
  }
}

const allowFrame = (header: Header): readonly Header[] => {
  const name = header.name.toLowerCase()
  if (DROPPED_HEADERS.includes(name)) return []
  if (name !== 'content-security-policy') return [header]
  return [{ ...header, value: header.value.replace(/\bframe-ancestors\b[^;,]*/gi, '') }]
}
