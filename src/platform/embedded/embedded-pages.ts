import type { Protocol } from 'devtools-protocol'
import type { ProtocolSession } from '../browser/protocol.ts'
import { PLATFORM_WORLD } from '../windows/frame-guard.ts'
import { attachBridge } from './attach-bridge.ts'
import { isEmbeddedPage, stayOnOrigins } from './bridge-page-side.ts'
import type { EmbeddedPage, EmbeddedPageOptions } from './embedded-page.ts'
import { loadDocument, withOwnHeaders } from './load-document.ts'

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

  const isOfOrigins = (address: string): boolean => origins.includes(URL.parse(address)?.origin ?? '')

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
      const { requestId, frameId, request } = paused
      const isDocument = paused.resourceType === 'Document'
      if (isDocument) await enter(frameId, request.url)
      const page = pages.get(frameId)
      const owner = page ?? innerFrames.get(frameId)
      if (!owner) return false
      if (page && isDocument) await loadDocument(browser, paused, page)
      else if (isOwnAddress(request.url) || !owner.allowsRequest(request.url)) {
        await browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      } else {
        const headers = page && isOfOrigins(request.url) && withOwnHeaders(request, page)
        await browser.send('Fetch.continueRequest', { requestId, ...(headers && { headers }) })
      }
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
      frame.on('Page.frameDetached', inner => {
        // A frame that gets a process of its own lives on.
        if (inner.reason === 'remove') innerFrames.delete(inner.frameId)
      })
      frame.on('Page.windowOpen', ({ url }) => owner.windowRequested(url))
      if (!page) return
      frame.on('Page.frameNavigated', ({ frame: { id, url, unreachableUrl } }) => {
        // A server that does not answer is no reason to leave.
        if (id !== frameId || (unreachableUrl && isOfOrigins(unreachableUrl))) return
        const wanted = page.navigated(unreachableUrl ?? url)
        // The frame may be gone.
        if (wanted) frame.send('Page.navigate', { url: wanted }).catch(() => undefined)
      })
      frame.on('Runtime.bindingCalled', ({ name, payload }) => {
        if (name === 'reportDeparture') page.allowsNavigation(payload)
      })
      await Promise.all([
        attachBridge(frame, page, bridge),
        frame.send('Runtime.addBinding', { name: 'reportDeparture', executionContextName: PLATFORM_WORLD }),
        frame.send('Page.addScriptToEvaluateOnNewDocument', {
          source: `(${stayOnOrigins})(${isEmbeddedPage}, ${JSON.stringify(origins)})`,
          worldName: PLATFORM_WORLD,
        }),
      ])
    },
  }
}

const listFrames = ({ frame, childFrames = [] }: Protocol.Page.FrameTree): readonly string[] => [
  frame.id,
  ...childFrames.flatMap(listFrames),
]
