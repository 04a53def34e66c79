// Serves everything that pages load. The UI's origin and the hosts of our own schemes exist only here: the browser
// pauses each request for them, which is then forwarded to the loopback server, whose address the page never sees.

import { hash, randomUUID } from 'node:crypto'
import { fromWebAddress, toWebAddress, webOriginsOf } from '#shared/bridge/own-schemes.ts'
import type { Log } from '#shared/types/log.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { EmbeddedPageOptions } from '../embedded/embedded-page.ts'
import { createEmbeddedPages, type EmbeddedPages } from '../embedded/embedded-pages.ts'
import {
  ADDRESS_HEADER,
  answerPageRequest,
  type PageRequestOptions,
  UI_ORIGIN,
} from './answer-page-request.ts'
import { refuseDroppedFiles } from './dropped-files.ts'
import { type LoopbackServer, SECRET_HEADER, startLoopbackServer } from './loopback-server.ts'
import { completePolicy } from './page-policy.ts'
import { type Headers, type PausedRequest, pausedRequest } from './paused-request.ts'
import { readUiFile } from './ui-files.ts'

export type ContentOptions = PageRequestOptions &
  Readonly<{
    contentSecurityPolicy: string
    embeddedPages?: EmbeddedPageOptions
    /** The folder with the browser's cache, which outlasts the application. */
    userDataFolder?: string
    log: Log
  }>

export type WindowContent = Readonly<{
  /**
   * Returns the address of a page of the UI. The window may load it once, and nothing else: links, forms and scripts do
   * not navigate it.
   */
  admit(page: string, headers: Headers): string
}>

/** The first address of a new window. It gets no answer until the window is ready, and then leads to the UI. */
export type Beginning = Readonly<{ address: string; leadTo(address: string): void }>

export type Content = Readonly<{
  uiOrigin: string
  loopback: LoopbackServer
  /** Pages of the web in frames of our windows. */
  embeddedPages: EmbeddedPages
  /**
   * Starts to serve a browser. Called once for each, with the browser's own session, which sees the requests of all
   * windows, frames and workers.
   */
  start(browser: ProtocolSession): Promise<void>
  /** Prepares the first address of a window. While it waits, the browser starts the process for the UI's site. */
  expectWindow(): Beginning
  /** Starts to serve a window, before it loads the UI. The id of its target is also the id of its main frame. */
  attach(page: ProtocolSession, targetId: string): Promise<WindowContent>
  close(): Promise<void>
}>

/** The document that a window may load next. */
type WindowDocuments = { admitted?: Readonly<{ address: string; headers: Headers }> | undefined }

export const createContent = async (options: ContentOptions): Promise<Content> => {
  const { uiFolder, log } = options
  const loopback = await startLoopbackServer(log, options.userDataFolder)
  const files = loopback.serve(answerPageRequest(options))
  const policy = completePolicy(options.contentSecurityPolicy, {
    schemes: Object.keys(options.schemes),
    loopbackOrigin: loopback.origin,
  })
  const windows = new Map<string, WindowDocuments>()
  const beginnings = new Map<string, (request: PausedRequest) => Promise<void>>()
  const ownSchemes = Object.keys(options.schemes)
  const isOwnAddress = (address: string): boolean =>
    address.startsWith(`${UI_ORIGIN}/`) ||
    ownSchemes.includes(new URL(fromWebAddress(address)).protocol.slice(0, -1))
  const embeddedPages = createEmbeddedPages(options.embeddedPages, isOwnAddress)

  const serveDocument = async (request: PausedRequest): Promise<void> => {
    const { address } = request
    const window = windows.get(request.frameId)
    const admitted = window?.admitted
    if (window && admitted?.address === address) {
      window.admitted = undefined
      const { status, headers, body } = await readUiFile(uiFolder, address)
      const policyHeader = { 'Content-Security-Policy': policy }
      return request.answer(status, { ...headers, ...policyHeader, ...admitted.headers }, body)
    }
    if (!window && fromWebAddress(address) !== address) return serveFile(request)
    const { protocol, host } = new URL(address)
    log.warn('[Content] document refused', { address: `${protocol}//${host}` })
    return request.refuse()
  }

  const serveFile = async (request: PausedRequest): Promise<void> => {
    const { address, type } = request
    const webAddress = toWebAddress(address)
    // Players request the later parts of a file only from an address of the web.
    if (type === 'Media' && webAddress !== address) return request.answer(307, { Location: webAddress })
    // The browser's cache stores the answer under this address, so each requested address needs its own.
    const name = hash('sha256', address, 'base64url')
    const headers = { [ADDRESS_HEADER]: address }
    if (!address.startsWith(`${UI_ORIGIN}/`)) return request.sendOn(`${files.address}/${name}`, headers)
    // This address is the same at the next start, so the browser still has the UI's scripts and the compiled code.
    return request.sendOn(`${loopback.origin}/ui/${name}`, { ...headers, [SECRET_HEADER]: files.secret })
  }

  return {
    uiOrigin: UI_ORIGIN,
    loopback,
    embeddedPages,
    async start(browser) {
      browser.on('Fetch.requestPaused', paused => {
        const request = pausedRequest(browser, paused)
        const serve = async () => {
          const begin = beginnings.get(request.address)
          if (begin) {
            beginnings.delete(request.address)
            return begin(request)
          }
          const isOfWindow = windows.has(request.frameId)
          if (!isOfWindow && (await embeddedPages.takeRequest(browser, paused))) return
          if (request.type === 'Document') await serveDocument(request)
          else if (isOwnAddress(request.address)) await serveFile(request)
          else await request.pass()
        }
        serve().catch(error => {
          log.debug('[Content] request failed', error)
          // This fails too if the page has cancelled the request itself.
          request.refuse().catch(() => undefined)
        })
      })
      await browser.send('Fetch.enable', {
        patterns: [
          { urlPattern: `${UI_ORIGIN}/*` },
          ...ownSchemes.flatMap(scheme => [
            { urlPattern: `${scheme}:*` },
            ...webOriginsOf(scheme).map(origin => ({ urlPattern: `${origin}/*` })),
          ]),
          ...embeddedPages.origins.map(origin => ({ urlPattern: `${origin}/*` })),
          // The browser's own pages (print preview, PDF viewer) are left alone.
          ...['http', 'https', 'file'].map(scheme => ({
            urlPattern: `${scheme}://*`,
            resourceType: 'Document' as const,
          })),
        ],
      })
    },
    expectWindow() {
      const address = `${UI_ORIGIN}/begin?${randomUUID()}`
      const { promise: destination, resolve: leadTo } = Promise.withResolvers<string>()
      const answer = loopback.serve(async (_request, response) => {
        response.writeHead(307, { Location: await destination }).end()
        answer.stop()
      })
      // Asking a server makes the browser open its cache now. Otherwise the UI's scripts would have to wait for that.
      beginnings.set(address, request => request.sendOn(answer.address, {}))
      return { address, leadTo }
    },
    async attach(page, targetId) {
      const window: WindowDocuments = {}
      windows.set(targetId, window)
      embeddedPages.addWindow(page)
      void page.ended.then(() => windows.delete(targetId))
      await refuseDroppedFiles(page)
      // Otherwise "back" leads to the blank page with which the window began.
      page.on('Page.domContentEventFired', () => {
        page.send('Page.resetNavigationHistory').catch(error => log.debug('[Content] history kept', error))
      })
      return {
        admit(path, headers) {
          const address = `${UI_ORIGIN}${path}`
          window.admitted = { address: withoutFragment(address), headers }
          return address
        },
      }
    },
    close: loopback.close,
  }
}

const withoutFragment = (address: string): string => address.replace(/#.*/s, '')
