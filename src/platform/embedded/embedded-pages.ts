import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from '../browser/protocol.ts'
import { PLATFORM_WORLD } from '../windows/frame-guard.ts'
import { attachBridge } from './attach-bridge.ts'
import { isEmbeddedPage, stayOnOrigins } from './bridge-page-side.ts'
import type { EmbeddedPage, EmbeddedPageOptions } from './embedded-page.ts'
import { addPageHeaders, loadDocument } from './load-document.ts'

export type EmbeddedPages = Readonly<{
  /** All requests to these origins have to pass `takeRequest`, whichever page makes them. */
  origins: readonly string[]
  /** Whether the frame is an embedded page, or lies inside one. */
  includes(frameId: string): boolean
  /** Called once for each window: only frames of these can become embedded pages. */
  addWindow(page: ProtocolSession): void
  /** Handles a paused request. Resolves to false if it concerns no embedded page and is still paused. */
  takeRequest(browser: ProtocolSession, request: Protocol.Fetch.RequestPausedEvent): Promise<boolean>
  /** Called once for each frame that has a process of its own, before its first script. */
  attach(frame: ProtocolSession, frameId: string): Promise<void>
}>

const NO_PAGES: EmbeddedPageOptions = {
  origins: [],
  open: () => undefined,
  bridge: { readScript: async () => '', isOfferedTo: () => false, call: async () => undefined },
}

/**
 * Creates the embedded pages. `isOwnAddress` recognises the addresses of the UI and of our own schemes, from which no
 * page of the web gets anything.
 */
export const createEmbeddedPages = (
  { open, origins, bridge }: EmbeddedPageOptions = NO_PAGES,
  isOwnAddress: (address: string) => boolean,
): EmbeddedPages => {
  /** The embedded pages by their frames. */
  const pages = new Map<string, EmbeddedPage>()
  /** The frames inside embedded pages, with the page. */
  const innerFrames = new Map<string, EmbeddedPage>()
  /**
   * The sessions of each window, and of each frame that has a process of its own, with the embedded page to which it
   * belongs.
   */
  const sessions = new Map<ProtocolSession, EmbeddedPage | undefined>()

  const isOfOrigins = (address: string): boolean => origins.includes(URL.parse(address)?.origin ?? '')

  const addSession = (session: ProtocolSession, page?: EmbeddedPage): void => {
    sessions.set(session, page)
    void session.ended.then(() => sessions.delete(session))
  }

  /**
   * Finds the window or embedded page around a frame. The first request of a frame can arrive before the event about
   * the frame. All sessions are asked at once, because a page that hangs does not answer. Undefined for a frame of no
   * window: the browser opens one for a link that is clicked with Ctrl.
   */
  const findSurroundings = (frameId: string): Promise<Readonly<{ page?: EmbeddedPage }> | undefined> =>
    Promise.any(
      [...sessions].map(async ([session, page]) => {
        const { frameTree } = await session.send('Page.getFrameTree')
        if (!listFrames(frameTree).includes(frameId)) throw new Error('The frame is elsewhere')
        return page ? { page } : {}
      }),
    ).catch(() => undefined)

  const enter = async (frameId: string, address: string): Promise<void> => {
    if (pages.has(frameId) || innerFrames.has(frameId)) return
    const opened = open(address)
    if (!opened && pages.size === 0) return
    const surroundings = await findSurroundings(frameId)
    if (surroundings?.page) innerFrames.set(frameId, surroundings.page)
    else if (surroundings && opened) pages.set(frameId, opened)
  }

  return {
    origins,
    includes: frameId => pages.has(frameId) || innerFrames.has(frameId),
    addWindow: addSession,

    async takeRequest(browser, paused) {
      const { requestId, frameId, request } = paused
      const refuse = () => browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      const isDocument = paused.resourceType === 'Document'
      if (isDocument) await enter(frameId, request.url)
      const page = pages.get(frameId)
      const owner = page ?? innerFrames.get(frameId)
      if (!owner) {
        // A service worker could answer the page's requests instead of us, and give documents without their limits.
        const isRefused =
          'Service-Worker' in request.headers ||
          (isOwnAddress(request.url) && (await isSharedWorker(browser, frameId)))
        if (isRefused) await refuse()
        return isRefused
      }
      if (page && isDocument) await loadDocument(browser, paused, page)
      else if (isOwnAddress(request.url) || !owner.allowsRequest(request.url)) await refuse()
      else {
        const headers = page && isOfOrigins(request.url) && addPageHeaders(request, page)
        await browser.send('Fetch.continueRequest', { requestId, ...(headers && { headers }) })
      }
      return true
    },

    async attach(frame, frameId) {
      const page = pages.get(frameId)
      const owner = page ?? innerFrames.get(frameId)
      addSession(frame, owner)
      if (!owner) return
      void frame.ended.then(() => {
        pages.delete(frameId)
        innerFrames.delete(frameId)
      })
      frame.on('Page.frameAttached', inner => innerFrames.set(inner.frameId, owner))
      frame.on('Page.frameDetached', inner => {
        // A frame that moves to a process of its own lives on.
        if (inner.reason === 'remove') innerFrames.delete(inner.frameId)
      })
      frame.on('Page.windowOpen', ({ url }) => owner.windowRequested(url))
      if (!page) return
      frame.on('Page.frameNavigated', ({ frame: { id, url, unreachableUrl } }) => {
        // The page stays when a server does not answer.
        if (id !== frameId || (unreachableUrl && isOfOrigins(unreachableUrl))) return
        const wanted = page.navigated(unreachableUrl ?? url)
        // The frame may be gone.
        if (wanted) frame.send('Page.navigate', { url: wanted }).catch(() => undefined)
      })
      frame.on('Runtime.bindingCalled', ({ name, payload }) => {
        if (name === 'reportDeparture') page.allowsNavigation(payload)
        if (name === 'reportNewWindow') page.windowRequested(payload)
      })
      await Promise.all([
        attachBridge(frame, page, bridge),
        ...['reportDeparture', 'reportNewWindow'].map(name =>
          frame.send('Runtime.addBinding', { name, executionContextName: PLATFORM_WORLD }),
        ),
        frame.send('Page.addScriptToEvaluateOnNewDocument', {
          source: `(${stayOnOrigins})(${isEmbeddedPage}, ${JSON.stringify(origins)})`,
          worldName: PLATFORM_WORLD,
        }),
      ])
    },
  }
}

/**
 * Whether a request comes from a worker that belongs to no frame and may outlive the page that has started it. The UI
 * has none.
 */
const isSharedWorker = (browser: ProtocolSession, targetId: string): Promise<boolean> =>
  browser.send('Target.getTargetInfo', { targetId }).then(
    ({ targetInfo }) => ['shared_worker', 'service_worker'].includes(targetInfo.type),
    // A frame that shares the process of the page around it.
    () => false,
  )

const listFrames = ({ frame, childFrames = [] }: Protocol.Page.FrameTree): readonly string[] => [
  frame.id,
  ...childFrames.flatMap(listFrames),
]
