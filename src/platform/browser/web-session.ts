// What the browser keeps for the pages that it shows, and what it lets them do: cookies, storage and permissions.
// It offers no way to write a cookie: anybody can read them on the disk.

import type { Protocol } from 'devtools-protocol'
import { isPlainDrawing } from '#shared/plain-drawing.ts'
import { UI_ORIGIN } from '../content/answer-page-request.ts'
import type { ProtocolSession } from './protocol.ts'

export type WebPermission = 'microphone' | 'clipboardWrite' | 'geolocation'

export type Picture = Readonly<{ type: string; bytes: Uint8Array }>

/** Loads a picture. Undefined when that fails. */
export type LoadPicture = (address: string) => Promise<Picture | undefined>

export type WebSession = Readonly<{
  /**
   * Grants permissions, to pages of every origin or to the UI alone. Whatever is not named is refused; the user is
   * never asked.
   */
  setPermissions(
    granted: Readonly<{ everyPage: readonly WebPermission[]; uiOnly: readonly WebPermission[] }>,
  ): Promise<void>
  /**
   * Removes all cookies, everything that the browser keeps to load faster, such as the pictures of mail, and what pages
   * of these origins have stored: their local storage, databases, caches and service workers. What the UI has stored
   * stays. Fails while no window is open.
   */
  clearData(origins: readonly string[]): Promise<void>
  /**
   * Loads pictures that the browser refuses to show because their servers forbid that to other sites. `load` gets such
   * a picture, or nothing. A drawing that could freeze the window does not show in its frames. This affects pages that
   * load from now on, but no page of the web that a window embeds.
   */
  replaceForbiddenPictures(load: LoadPicture): Promise<void>
}>

const GRANTS: Readonly<Record<WebPermission, Protocol.Browser.PermissionType>> = {
  microphone: 'audioCapture',
  clipboardWrite: 'clipboardSanitizedWrite',
  geolocation: 'geolocation',
}

const DRAWING_TYPE = /image\/svg/i

const STORAGE = 'local_storage,indexeddb,cache_storage,service_workers'

export const openWebSession = (
  browser: ProtocolSession,
  embeddedPages: Readonly<{ includes: (frameId: string) => boolean }> = { includes: () => false },
): WebSession => ({
  async setPermissions({ everyPage, uiOnly }) {
    const permissions = everyPage.map(name => GRANTS[name])
    await browser.send('Browser.grantPermissions', { permissions })
    await browser.send('Browser.grantPermissions', {
      origin: UI_ORIGIN,
      permissions: [...permissions, ...uiOnly.map(name => GRANTS[name])],
    })
  },
  async clearData(origins) {
    // The browser clears the storage of an origin only on behalf of a page.
    const hidden = { url: 'about:blank', hidden: true }
    const { targetId } = await browser.send('Target.createTarget', hidden)
    try {
      const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
      const page = browser.attached(sessionId)
      await Promise.all([
        browser.send('Storage.clearCookies', {}),
        page.send('Network.clearBrowserCache'),
        ...origins
          .filter(origin => new URL(origin).origin !== UI_ORIGIN)
          .map(origin => page.send('Storage.clearDataForOrigin', { origin, storageTypes: STORAGE })),
      ])
    } finally {
      await browser.send('Target.closeTarget', { targetId })
    }
  },
  async replaceForbiddenPictures(load) {
    const requests = await openOwnConversation(browser)
    /** Reads the text of a drawing. Empty for every other kind of picture. */
    const readDrawing = async (response: Protocol.Fetch.RequestPausedEvent): Promise<string> => {
      const { requestId, responseHeaders = [], responseStatusCode } = response
      const isDrawing = responseHeaders.some(
        ({ name, value }) => name.toLowerCase() === 'content-type' && DRAWING_TYPE.test(value),
      )
      // Only the address behind a redirection has the picture.
      if (!isDrawing || /^3/.test(String(responseStatusCode))) return ''
      const { body, base64Encoded } = await requests.send('Fetch.getResponseBody', { requestId })
      return base64Encoded ? Buffer.from(body, 'base64').toString('latin1') : body
    }
    /** The refused addresses. A reply to the mail would show them in the window itself. */
    const refused = new Set<string>()
    /** Whether the request comes from the window itself, where the UI shows its own drawings. */
    const isWindow = async (frameId: string): Promise<boolean> => {
      const { targetInfos } = await requests.send('Target.getTargets')
      return targetInfos.some(({ targetId }) => targetId === frameId)
    }
    requests.on('Fetch.requestPaused', paused => {
      const { requestId, frameId, request, responseErrorReason } = paused
      const answer = async () => {
        if (embeddedPages.includes(frameId)) return requests.send('Fetch.continueRequest', { requestId })
        const isForbidden = responseErrorReason === 'BlockedByResponse' && request.method === 'GET'
        const picture = isForbidden ? await load(request.url) : undefined
        const drawing =
          picture && DRAWING_TYPE.test(picture.type)
            ? Buffer.from(picture.bytes).toString('latin1')
            : await readDrawing(paused)
        if (!isPlainDrawing(drawing) && (refused.has(request.url) || !(await isWindow(frameId)))) {
          refused.add(request.url)
          return requests.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
        }
        if (!picture) return requests.send('Fetch.continueRequest', { requestId })
        const responseHeaders = [
          { name: 'Content-Type', value: picture.type },
          { name: 'Cross-Origin-Resource-Policy', value: 'cross-origin' },
        ]
        const body = Buffer.from(picture.bytes).toString('base64')
        return requests.send('Fetch.fulfillRequest', {
          requestId,
          responseCode: 200,
          responseHeaders,
          body,
        })
      }
      // The page may be gone by now.
      answer().catch(() => undefined)
    })
    const patterns = ['http', 'https'].map(scheme => ({
      urlPattern: `${scheme}://*`,
      resourceType: 'Image' as const,
      requestStage: 'Response' as const,
    }))
    await requests.send('Fetch.enable', { patterns })
  },
})

/** Opens a separate conversation with the browser: requests that are paused in one do not appear in another. */
const openOwnConversation = async (browser: ProtocolSession): Promise<ProtocolSession> =>
  browser.attached((await browser.send('Target.attachToBrowserTarget')).sessionId)
