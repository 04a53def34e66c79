import { fromWebAddress } from '#shared/bridge/own-schemes.ts'
import type { ContentAnswer, ContentHandler, ContentRequest } from '../window-types.ts'
import type { LoopbackHandler } from './loopback-server.ts'
import { readHeaders, sendAnswer } from './send-answer.ts'
import { readUiFile } from './ui-files.ts'

/**
 * The origin of the UI. It is constant, so that pages keep what they have stored, and secure, so that they may use
 * clipboard and microphone.
 */
export const UI_ORIGIN = 'https://interface.vedovud.localhost'

/** The header with the address that the page has requested, which may be too long for a path. */
export const ADDRESS_HEADER = 'x-page-address'

export type PageRequestOptions = Readonly<{
  uiFolder: string
  schemes: Readonly<Record<string, ContentHandler>>
}>

/** Answers the requests that the browser forwards: for files of the UI, and for addresses of our own schemes. */
export const answerPageRequest =
  ({ uiFolder, schemes }: PageRequestOptions): LoopbackHandler =>
  async (request, response) => {
    const { [ADDRESS_HEADER]: address, host: _, ...headers } = request.headers as Record<string, string>
    if (!address) return void response.writeHead(400).end()
    const gone = new AbortController()
    response.once('close', () => response.writableFinished || gone.abort())

    const answer = address.startsWith(`${UI_ORIGIN}/`)
      ? await readUiFile(uiFolder, address)
      : await answerOwnAddress(schemes, {
          url: fromWebAddress(address),
          method: request.method ?? 'GET',
          headers,
          signal: gone.signal,
        })
    await sendAnswer({ ...answer, headers: completePageHeaders(answer.headers, address) }, request, response)
  }

const answerOwnAddress = async (
  schemes: PageRequestOptions['schemes'],
  request: ContentRequest,
): Promise<ContentAnswer> => {
  const handler = schemes[request.url.slice(0, request.url.indexOf(':'))]
  return handler ? handler(request) : { status: 404, headers: {}, body: null }
}

const completePageHeaders = (given: ContentAnswer['headers'], address: string): Record<string, string> => {
  const headers = readHeaders(given)
  // The browser may store what is the same for all users, but no user data.
  if (!headers.get('cache-control')?.startsWith('public')) headers.delete('cache-control')
  headers.set('access-control-allow-origin', UI_ORIGIN)
  headers.set('access-control-expose-headers', '*')
  // To the browser, 'self' would mean the loopback server.
  const policy = headers.get('content-security-policy')
  if (policy) headers.set('content-security-policy', policy.replaceAll("'self'", new URL(address).origin))
  return Object.fromEntries(headers)
}
