// What pages are served. The interface's origin and the hosts of our own schemes exist nowhere but here: the browser
// pauses each request for them, and it goes on to the loopback server, whose address the page never sees.

import { hash } from 'node:crypto'
import type { Protocol } from 'devtools-protocol'
import { fromWebAddress, toWebAddress } from '#shared/bridge/own-schemes.ts'
import type { Log } from '#shared/types/log.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import {
  ADDRESS_HEADER,
  answerPageRequest,
  INTERFACE_ORIGIN,
  type PageRequestOptions,
} from './answer-page-request.ts'
import { refuseDroppedFiles } from './dropped-files.ts'
import { readInterfaceFile } from './interface-files.ts'
import { type LoopbackServer, startLoopbackServer } from './loopback-server.ts'
import { completePolicy } from './page-policy.ts'

type Headers = Readonly<Record<string, string>>
type PausedRequest = Protocol.Fetch.RequestPausedEvent

export type ContentOptions = PageRequestOptions & Readonly<{ contentSecurityPolicy: string; log: Log }>

export type WindowContent = Readonly<{
  /**
   * The address of a page of the interface. The window may load it once, and nothing else: links, forms and scripts
   * do not navigate it.
   */
  admit(page: string, headers: Headers): string
}>

export type Content = Readonly<{
  interfaceOrigin: string
  loopback: LoopbackServer
  /** Once, with the browser's own session: it sees the requests of all windows, frames and workers. */
  start(browser: ProtocolSession): Promise<void>
  /** For each window, before its first page. The id of its target is also the id of its main frame. */
  attach(page: ProtocolSession, targetId: string): Promise<WindowContent>
  close(): Promise<void>
}>

/** The document that a window may load next. */
type WindowDocuments = { admitted?: Readonly<{ request: string; headers: Headers }> }

export const createContent = async (options: ContentOptions): Promise<Content> => {
  const { interfaceFolder, log } = options
  const loopback = await startLoopbackServer(log)
  const files = loopback.serve(answerPageRequest(options))
  const policy = completePolicy(options.contentSecurityPolicy, {
    schemes: Object.keys(options.schemes),
    loopbackOrigin: loopback.origin,
  })
  const windows = new Map<string, WindowDocuments>()

  const forward = (browser: ProtocolSession, { requestId, request }: PausedRequest) =>
    browser.send('Fetch.continueRequest', {
      requestId,
      // The browser's cache knows the answer by this address, so it differs for each one that a page asks for.
      url: `${files.address}/${hash('sha256', request.url, 'base64url')}`,
      headers: headerEntries({ ...request.headers, [ADDRESS_HEADER]: request.url }),
    })

  /** Players ask for the later parts of a file only under an address of the web. */
  const redirect = (browser: ProtocolSession, { requestId }: PausedRequest, address: string) =>
    browser.send('Fetch.fulfillRequest', {
      requestId,
      responseCode: 307,
      responseHeaders: headerEntries({ Location: address }),
    })

  const serveDocument = async (browser: ProtocolSession, paused: PausedRequest) => {
    const { frameId, request, requestId } = paused
    const window = windows.get(frameId)
    const admitted = window?.admitted
    if (window && admitted?.request === request.url) {
      window.admitted = undefined
      const { status, headers, body } = await readInterfaceFile(interfaceFolder, request.url)
      return browser.send('Fetch.fulfillRequest', {
        requestId,
        responseCode: status,
        responseHeaders: headerEntries({
          ...headers,
          'Content-Security-Policy': policy,
          ...admitted.headers,
        }),
        body: body?.toString('base64'),
      })
    }
    if (!window && fromWebAddress(request.url) !== request.url) return forward(browser, paused)
    const { protocol, host } = new URL(request.url)
    log.warn(`[Content] document refused address:${protocol}//${host}`)
    // This error alone leaves the present page in place.
    return browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
  }

  const serve = async (browser: ProtocolSession, paused: PausedRequest): Promise<void> => {
    const { resourceType, request } = paused
    const webAddress = toWebAddress(request.url)
    if (resourceType === 'Document') await serveDocument(browser, paused)
    else if (resourceType === 'Media' && webAddress !== request.url)
      await redirect(browser, paused, webAddress)
    else await forward(browser, paused)
  }

  return {
    interfaceOrigin: INTERFACE_ORIGIN,
    loopback,
    async start(browser) {
      browser.on('Fetch.requestPaused', paused => {
        serve(browser, paused).catch(error => {
          log.debug('[Content] request failed', error)
          const failure = { requestId: paused.requestId, errorReason: 'Failed' } as const
          // Refused when the page has given the request up itself.
          browser.send('Fetch.failRequest', failure).catch(() => undefined)
        })
      })
      await browser.send('Fetch.enable', {
        patterns: [
          { urlPattern: `${INTERFACE_ORIGIN}/*` },
          ...Object.keys(options.schemes).flatMap(scheme => [
            { urlPattern: `${scheme}:*` },
            { urlPattern: `https://*.${scheme}.localhost/*` },
          ]),
          // The browser's own pages (print preview, PDF viewer) are none of our business.
          ...['http', 'https', 'file'].map(scheme => ({
            urlPattern: `${scheme}://*`,
            resourceType: 'Document' as const,
          })),
        ],
      })
    },
    async attach(page, targetId) {
      const window: WindowDocuments = {}
      windows.set(targetId, window)
      void page.ended.then(() => windows.delete(targetId))
      await refuseDroppedFiles(page)
      // Else "back" leads to the blank page with which the window began.
      page.on('Page.domContentEventFired', () => {
        page.send('Page.resetNavigationHistory').catch(error => log.debug('[Content] history kept', error))
      })
      return {
        admit(path, headers) {
          const address = `${INTERFACE_ORIGIN}${path}`
          window.admitted = { request: withoutFragment(address), headers }
          return address
        },
      }
    },
    close: loopback.close,
  }
}

const withoutFragment = (address: string): string => address.replace(/#.*/s, '')

const headerEntries = (headers: Headers): Protocol.Fetch.HeaderEntry[] =>
  Object.entries(headers).map(([name, value]) => ({ name, value }))
