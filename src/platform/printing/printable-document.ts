// Loads a document that is printed or saved as PDF. It may come from a stranger's mail: it runs no script, loads only
// pictures and fonts, and leads nowhere.

import { setTimeout as delay } from 'node:timers/promises'
import type { ProtocolSession } from '../browser/protocol.ts'

export type PaperSize = 'A4' | 'Letter'

export type PrintableDocument = Readonly<{
  html: string
  title: string
  /** Used unless the document's own styles name a size. */
  paper: PaperSize
}>

export type LoadPrintable = (page: ProtocolSession, document: PrintableDocument) => Promise<void>

const LOAD_LIMIT_MS = 20_000
/** How long to wait after everything has arrived. Pictures are decoded and fonts applied a moment later. */
const SETTLE_MS = 500

/**
 * Fits the document onto its sheets. On paper nobody can scroll, so a box that would scroll grows to its whole content.
 * The browser shrinks a document that is too wide, but only to two thirds, and cuts off the rest. So this makes it as
 * wide as a sheet without margins. What lies much farther outside was not meant to be seen, and is not worth letters
 * that nobody can read.
 */
const FIT_ONTO_SHEET = `{
  const root = document.documentElement
  root.style.width = '680px'
  // A cell is as wide as its longest word, and so is all text in it.
  for (const link of document.links) {
    if (!/\\S{80}/.test(link.textContent)) continue
    const { overflowWrap } = link.style
    link.style.overflowWrap = 'anywhere'
    // Beside a cell that takes all room, each letter would have a line of its own.
    if (link.offsetWidth < 100) link.style.overflowWrap = overflowWrap
  }
  const scrolls = box =>
    (box.scrollWidth > box.clientWidth + 1 || box.scrollHeight > box.clientHeight + 1) &&
    /auto|scroll/.test(getComputedStyle(box).overflow)
  const grown = {
    overflow: 'visible', height: 'auto', 'max-height': 'none', 'min-width': 'min-content', 'max-width': 'none',
  }
  // When an inner box has grown, the outer one may scroll now.
  for (let depth = 0; depth < 3; depth++)
    for (const box of [...document.querySelectorAll('body *')].filter(scrolls))
      for (const [name, value] of Object.entries(grown)) box.style.setProperty(name, value, 'important')
  // The browser never shrinks what extends to the left.
  const body = root.querySelector('body')
  const isReadFromRight = getComputedStyle(body).direction === 'rtl'
  const widthFromRight = body.scrollWidth
  root.style.width = ''
  const zoom = isReadFromRight ? 680 / widthFromRight : 794 / root.scrollWidth
  const isTooWide = isReadFromRight ? zoom < 1 : root.scrollWidth > root.clientWidth
  if (isTooWide && zoom > 0.3) root.style.setProperty('zoom', zoom)
}`

/** Creates the loader. The document may contain pictures of these own schemes. */
export const createPrintableLoader =
  (schemes: readonly string[]): LoadPrintable =>
  async (page, document) => {
    await leaveFirstPage(page)
    await Promise.all([
      page.send('Page.enable'),
      page.send('Emulation.setScriptExecutionDisabled', { value: true }),
    ])
    const ready = waitForContentReady(page)
    const { frameTree } = await page.send('Page.getFrameTree')
    const html = openingOf(document, schemes) + document.html
    await page.send('Page.setDocumentContent', { frameId: frameTree.frame.id, html })
    await ready
    await page.send('Runtime.evaluate', { expression: FIT_ONTO_SHEET })
  }

/** Waits for the first page of a new window, which could otherwise replace the document. */
const leaveFirstPage = async (page: ProtocolSession): Promise<void> => {
  await page.send('Page.navigate', { url: 'about:blank' })
  const expression =
    "document.readyState === 'complete' || new Promise(loaded => addEventListener('load', loaded))"
  await page.send('Runtime.evaluate', { expression, awaitPromise: true })
}

/** Waits until the content has arrived; call it before the load. Never rejects: what has arrived in time is printed. */
const waitForContentReady = async (page: ProtocolSession): Promise<void> => {
  const { promise: loaded, resolve } = Promise.withResolvers<void>()
  const stop = page.on('Page.loadEventFired', () => resolve())
  const settled = loaded.then(() => delay(SETTLE_MS))
  await Promise.race([settled, page.ended, delay(LOAD_LIMIT_MS, undefined, { ref: false })])
  stop()
}

/**
 * Returns the beginning of the document. The document's own opening tags only add to it: its first `html`, `head` and
 * `body` are still read.
 */
const openingOf = ({ title, paper }: PrintableDocument, schemes: readonly string[]): string => {
  const pictures = schemes.map(scheme => `${scheme}:`).join(' ')
  const policy = `default-src 'none'; img-src data: http: https: ${pictures}; style-src 'unsafe-inline'; font-src data: http: https:`
  return [
    '<!doctype html><meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="${policy}">`,
    `<title>${title.replaceAll('&', '&amp;').replaceAll('<', '&lt;')}</title>`,
    `<style>@page { size: ${paper} }</style>`,
  ].join('')
}
