import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from '../browser/protocol.ts'
import { attachBridge } from './attach-bridge.ts'
import type { EmbeddedPage, EmbeddedPageOptions } from './embedded-page.ts'
import { showInFrame } from './show-in-frame.ts'

export type EmbeddedPages = Readonly<{
  /** Requests to these come by here, whoever makes them. */
  origins: readonly string[]
  /** Whether the frame is such a page, or lies inside one. */
  includes(frameId: string): boolean
  /** Settles with false when the request belongs to nobody here and still waits. */
  takeRequest(browser: ProtocolSession, request: Protocol.Fetch.RequestPausedEvent): Promise<boolean>
  /** Once for each frame that has a process of its own, before its first script. */
  attach(frame: ProtocolSession, frameId: string): Promise<void>
}>

const NO_PAGES: EmbeddedPageOptions = {
  origins: [],
  open: () => undefined,
  bridge: { readScript: async () => '', isOfferedTo: () => false, call: async () => undefined },
}

/** `isOwnAddress` tells the addresses of the UI and of our own schemes: no page of the web gets anything from there. */
export const createEmbeddedPages = (
  { open, origins, bridge }: EmbeddedPageOptions = NO_PAGES,
  isOwnAddress: (address: string) => boolean,
): EmbeddedPages => {
  /** By their frames. */
  const pages = new Map<string, EmbeddedPage>()
  /** The frames inside them. */
  const innerFrames = new Map<string, EmbeddedPage>()
  const sessions = new Map<ProtocolSession, EmbeddedPage>()

  /** The first request of a frame can arrive before the news that there is one. */
  const findPageAround = async (frameId: string): Promise<EmbeddedPage | undefined> => {
    for (const [session, page] of sessions) {
      const found = await session.send('Page.getFrameTree').catch(() => undefined)
      if (found && listFrames(found.frameTree).includes(frameId)) return page
    }
    return undefined
  }

  const enter = async (frameId: string, address: string): Promise<void> => {
    if (pages.has(frameId) || innerFrames.has(frameId)) return
    const around = await findPageAround(frameId)
    const page = around ?? open(address)
    if (page) (around ? innerFrames : pages).set(frameId, page)
  }

  return {
    origins,
    includes: frameId => pages.has(frameId) || innerFrames.has(frameId),

    async takeRequest(browser, paused) {
      const { requestId, frameId, resourceType, request } = paused
      const isDocument = resourceType === 'Document'
      if (isDocument) await enter(frameId, request.url)
      const page = pages.get(frameId)
      const owner = page ?? innerFrames.get(frameId)
      if (!owner) return false

      const hasAnswer = paused.responseStatusCode !== undefined || paused.responseErrorReason !== undefined
      const isAllowed =
        page && isDocument
          ? page.allowsNavigation(request.url)
          : !isOwnAddress(request.url) && owner.allowsRequest(request.url)
      if (hasAnswer) await showInFrame(browser, paused)
      else if (!isAllowed) await browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      else if (page && origins.includes(new URL(request.url).origin)) {
        const headers = Object.entries({ ...request.headers, ...page.requestHeaders() })
        await browser.send('Fetch.continueRequest', {
          requestId,
          headers: headers.map(([name, value]) => ({ name, value })),
          interceptResponse: isDocument,
        })
      } else await browser.send('Fetch.continueRequest', { requestId })
      return true
    },

    async attach(frame, frameId) {
      const page = pages.get(frameId)
      const owner = page ?? innerFrames.get(frameId)
      if (!owner) return
      sessions.set(frame, owner)
      void frame.ended.then(() => {
        sessions.delete(frame)
        pages.delete(frameId)
        innerFrames.delete(frameId)
      })
      frame.on('Page.frameAttached', inner => innerFrames.set(inner.frameId, owner))
      frame.on('Page.frameDetached', inner => innerFrames.delete(inner.frameId))
      frame.on('Page.windowOpen', ({ url }) => owner.windowRequested(url))
      if (!page) return
      frame.on('Page.frameNavigated', ({ frame: { id, url, unreachableUrl } }) => {
        if (id !== frameId || unreachableUrl) return
        const wanted = page.navigated(url)
        // The frame may be gone.
        if (wanted) frame.send('Page.navigate', { url: wanted }).catch(() => undefined)
      })
      await attachBridge(frame, page, bridge)
    },
  }
}

const listFrames = ({ frame, childFrames = [] }: Protocol.Page.FrameTree): readonly string[] => [
  frame.id,
  ...childFrames.flatMap(listFrames),
]
