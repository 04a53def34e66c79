// What pages are served. The UI's origin and the hosts of our own schemes exist nowhere but here: the browser
// pauses each request for them, and it goes on to the loopback server, whose address the page never sees.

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
    /** Of the browser's cache, which outlasts the application. */
    userDataFolder?: string
    log: Log
  }>

export type WindowContent = Readonly<{
  /**
   * The address of a page of the UI. The window may load it once, and nothing else: links, forms and scripts
   * do not navigate it.
   */
  admit(page: string, headers: Headers): string
}>

/** A new window asks for this address. It gets no answer until the window is ready, and is then led to the UI. */
export type Beginning = Readonly<{ address: string; leadTo(address: string): void }>

export type Content = Readonly<{
  uiOrigin: string
  loopback: LoopbackServer
  /** Of the web, in frames of our windows. */
  embeddedPages: EmbeddedPages
  /** Once for each browser, with its own session: that sees the requests of all windows, frames and workers. */
  start(browser: ProtocolSession): Promise<void>
  /** For each window. Its process is one for the UI's site, and gets ready meanwhile. */
  expectWindow(): Beginning
  /** For each window, before it loads the UI. The id of its target is also the id of its main frame. */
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
    // Players ask for the later parts of a file only under an address of the web.
    if (type === 'Media' && webAddress !== address) return request.answer(307, { Location: webAddress })
    // The browser's cache knows the answer by this address, so it differs for each one that a page asks for.
    const name = hash('sha256', address, 'base64url')
    const headers = { [ADDRESS_HEADER]: address }
    if (!address.startsWith(`${UI_ORIGIN}/`)) return request.sendOn(`${files.address}/${name}`, headers)
    // The same at the next start: then the browser has the UI's scripts already, and what it has compiled of them.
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
          // Fails too when the page has given the request up itself.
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
          // The browser's own pages (print preview, PDF viewer) are none of our business.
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
      // To ask a server the browser opens its cache. Otherwise the UI's scripts would wait for that.
      beginnings.set(address, request => request.sendOn(answer.address, {}))
      return { address, leadTo }
    },
    async attach(page, targetId) {
      const window: WindowDocuments = {}
      windows.set(targetId, window)
      embeddedPages.addWindow(page)
      void page.ended.then(() => windows.delete(targetId))
      await refuseDroppedFiles(page)
      // Else "back" leads to the blank page with which the window began.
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
