// Renders PDFs. The browser makes a PDF only of a page with a window, unless it runs without windows. So a second
// browser starts for each PDF, with a profile that is deleted afterwards.

import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { ProtocolSession } from '../browser/protocol.ts'
import { startBrowser } from '../browser/start-browser.ts'
import { type LoadPicture, openWebSession } from '../browser/web-session.ts'
import type { LoadPrintable, PrintableDocument } from './printable-document.ts'

export type PdfRenderer = Readonly<{
  /** Renders a document. `loadForbidden` is the same as for the web session, since the new browser has its own. */
  render(document: PrintableDocument, loadForbidden: LoadPicture): Promise<Uint8Array>
  /** Cancels what is still running, and resolves when nothing of it is left. */
  close(): Promise<void>
}>

type PdfNeeds = Readonly<{
  load: LoadPrintable
  /** Connects a browser to the content of our own addresses. */
  serve: (browser: ProtocolSession) => Promise<void>
  /** A folder for the profiles alone. They contain what is printed. */
  folder: string
}>

type Order = Readonly<{ document: PrintableDocument; loadForbidden: LoadPicture; ending: AbortSignal }>

export const createPdfRenderer = ({ load, serve, folder }: PdfNeeds): PdfRenderer => {
  const running = new Map<Promise<unknown>, AbortController>()
  // An application that was killed may have left profiles there.
  const emptied = removeFolder(folder).catch(() => undefined)

  const renderIn = async (profile: string, { document, loadForbidden, ending }: Order) => {
    const browser = await startBrowser(profile, { isForPaper: true })
    const end = () => void browser.close()
    try {
      ending.throwIfAborted()
      ending.addEventListener('abort', end)
      await Promise.all([
        serve(browser.session),
        openWebSession(browser.session).replaceForbiddenPictures(loadForbidden),
      ])
      const { targetId } = await browser.session.send('Target.createTarget', { url: 'about:blank' })
      const { sessionId } = await browser.session.send('Target.attachToTarget', { targetId, flatten: true })
      const page = browser.session.attached(sessionId)
      await load(page, document)
      const { data } = await page.send('Page.printToPDF', { printBackground: true, preferCSSPageSize: true })
      return Buffer.from(data, 'base64')
    } finally {
      await browser.close()
    }
  }

  const render = async (order: Order) => {
    await emptied
    await mkdir(folder, { recursive: true, mode: 0o700 })
    const profile = await mkdtemp(join(folder, 'pdf-'))
    try {
      return await renderIn(profile, order)
    } finally {
      await removeFolder(profile)
    }
  }

  return {
    async render(document, loadForbidden) {
      const ending = new AbortController()
      const rendering = render({ document, loadForbidden, ending: ending.signal })
      running.set(rendering, ending)
      try {
        return await rendering
      } finally {
        running.delete(rendering)
      }
    },
    async close() {
      for (const ending of running.values()) ending.abort()
      await Promise.allSettled(running.keys())
    },
  }
}

const removeFolder = (folder: string): Promise<void> =>
  rm(folder, { recursive: true, force: true, maxRetries: 5 })
