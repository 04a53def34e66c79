import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from '../browser/protocol.ts'

export type Headers = Readonly<Record<string, string>>

/** A request that the browser holds until one of these functions is called. */
export type PausedRequest = Readonly<{
  frameId: string
  type: Protocol.Network.ResourceType
  address: string
  answer(status: number, headers: Headers, body?: Buffer | null): Promise<void>
  /** Forwards the request to another address. The page does not notice. */
  sendOn(address: string, headers: Headers): Promise<void>
  /** Lets the request continue unchanged. */
  pass(): Promise<void>
  /** Refuses the request. A refused document leaves the current page in place. */
  refuse(): Promise<void>
}>

export const pausedRequest = (
  browser: ProtocolSession,
  { requestId, frameId, resourceType, request }: Protocol.Fetch.RequestPausedEvent,
): PausedRequest => ({
  frameId,
  type: resourceType,
  address: request.url,
  answer: (status, headers, body) =>
    browser.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: status,
      responseHeaders: entriesOf(headers),
      body: body?.toString('base64'),
    }),
  sendOn: (address, headers) =>
    browser.send('Fetch.continueRequest', {
      requestId,
      url: address,
      headers: entriesOf({ ...request.headers, ...headers }),
    }),
  pass: () => browser.send('Fetch.continueRequest', { requestId }),
  refuse: () => browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }),
})

const entriesOf = (headers: Headers): Protocol.Fetch.HeaderEntry[] =>
  Object.entries(headers).map(([name, value]) => ({ name, value }))
