// Prints with the browser's own preview. That blocks the page that is printed, so the document gets a window of its
// own, without hang watch and calls.

import { setTimeout as delay } from 'node:timers/promises'
import type { ProtocolSession } from '../browser/protocol.ts'
import type { NativeWindows } from '../windows/native-window.ts'
import { type Page, type Pages, PRINT_PREVIEW_ADDRESS } from '../windows/pages.ts'
import type { LoadPrintable, PrintableDocument } from './printable-document.ts'

/** "printed" means that the user has confirmed. Only the printer knows how the job ends. */
export type PrintOutcome = 'printed' | 'canceled'

export type PrintDocument = (
  document: PrintableDocument,
  previewShown: () => void,
  /** Aborting it closes the window, also under its open preview. */
  unwanted: AbortSignal,
) => Promise<PrintOutcome>

type PrintNeeds = Readonly<{
  browser: ProtocolSession
  pages: Pages
  nativeWindows: NativeWindows
  load: LoadPrintable
}>

type Preview = Readonly<{ isConfirmed: Promise<boolean>; ended: Promise<void> }>

const SIZE = { width: 900, height: 1200 }
const PREVIEW_LIMIT_MS = 30_000

export const createPrintDocument = ({ browser, pages, nativeWindows, load }: PrintNeeds): PrintDocument => {
  // One at a time, because two new previews could not be distinguished.
  let earlier: Promise<unknown> = Promise.resolve()

  const startPrinting = async (page: ProtocolSession) => {
    const preview = catchPreview(browser)
    // Resolves when the preview closes, for whatever reason.
    const closed = page.send('Runtime.evaluate', { expression: 'print()' }).then(() => undefined, ignore)
    return { closed, preview: await Promise.race([preview, closed]) }
  }

  return async (document, previewShown, unwanted) => {
    const { opened, native } = await nativeWindows.catchWindow(() => pages.open())
    native?.setBackgroundColor('#ffffff')
    const { session: page, targetId } = opened
    let isClosed = false
    void page.ended.then(() => {
      isClosed = true
    })
    const close = () => browser.send('Target.closeTarget', { targetId }).catch(ignore)
    const closeUnwanted = () => void close()
    unwanted.addEventListener('abort', closeUnwanted)
    try {
      // This may have happened before the window was there.
      if (unwanted.aborted) return 'canceled'
      await page.send('Runtime.runIfWaitingForDebugger')
      await Promise.all([fitIntoScreen(browser, opened), load(page, document)])
      await native?.show()
      await browser.send('Target.activateTarget', { targetId })
      const starting = earlier.then(() => startPrinting(page))
      earlier = Promise.allSettled([starting])
      const { closed, preview } = await starting
      if (!preview) return 'canceled'
      previewShown()
      const isConfirmed = await preview.isConfirmed
      // A confirmed job still reads its pages from here.
      await Promise.all([closed, preview.ended])
      return isConfirmed ? 'printed' : 'canceled'
    } catch (error) {
      // The user has closed the window before the preview was there.
      if (isClosed) return 'canceled'
      throw error
    } finally {
      unwanted.removeEventListener('abort', closeUnwanted)
      await close()
    }
  }
}

const fitIntoScreen = async (browser: ProtocolSession, { targetId }: Page): Promise<void> => {
  const { screenInfos } = await browser.send('Emulation.getScreenInfos')
  const { availWidth = SIZE.width, availHeight = SIZE.height } = screenInfos[0] ?? {}
  const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId })
  const bounds = { width: Math.min(SIZE.width, availWidth), height: Math.min(SIZE.height, availHeight) }
  await browser.send('Browser.setWindowBounds', { windowId, bounds })
}

/**
 * Waits for the next preview that opens. It is a page of the browser, in which an event tells that its button was
 * pressed.
 */
const catchPreview = async (browser: ProtocolSession): Promise<Preview> => {
  const { promise: appeared, resolve } = Promise.withResolvers<string>()
  const stop = browser.on('Target.targetInfoChanged', ({ targetInfo: { targetId, url } }) => {
    if (url === PRINT_PREVIEW_ADDRESS) resolve(targetId)
  })
  const targetId = await Promise.race([appeared, delay(PREVIEW_LIMIT_MS, undefined, { ref: false })])
  stop()
  if (!targetId) throw new Error('The browser has opened no print preview')
  const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
  const preview = browser.attached(sessionId)
  const isConfirmed = preview
    .send('Runtime.evaluate', {
      expression: `(${waitForConfirmation})()`,
      awaitPromise: true,
      returnByValue: true,
    })
    .then(
      ({ result }) => result.value === true,
      () => false,
    )
  return { isConfirmed, ended: preview.ended }
}

type PreviewPage = Readonly<{
  document: Readonly<{ querySelector(selector: string): EventTarget | null }>
}>

// Runs in the preview. It is sent there as source text, so it uses nothing from outside.
const waitForConfirmation = async () => {
  const { document } = globalThis as unknown as PreviewPage
  for (;;) {
    const preview = document.querySelector('print-preview-app')
    if (preview)
      return new Promise(confirmed => preview.addEventListener('print-requested', () => confirmed(true)))
    await new Promise(resolve => setTimeout(resolve, 20))
  }
}

const ignore = (): undefined => undefined
