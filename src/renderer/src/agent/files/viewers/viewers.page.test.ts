/*
 * Mounts the viewers for PDF, Word, CSV and code in a browser page and checks what they draw, load
 * and report. `openStorage` stands in for the file server and the bridge: it serves files by the
 * last part of their address and turns usage events into short lines, which the tests compare in
 * order. `show` puts a viewer into a box of fixed size, because the number of pages, rows and
 * columns drawn depends on the visible area.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { h, shallowReactive } from 'vue'
import { fromAgentFileProxyUrl } from '#shared/agent/file-url.ts'
import { fromWebAddress } from '#shared/bridge/own-schemes.ts'
import { pdfOfPages, scannedPdf } from '#tests/support/example-pdfs.ts'
import { openPageBridge } from '#tests/support/page/page-bridge.ts'
import { restartStores } from '#tests/support/page/restart-stores.ts'
import { showComponent } from '#tests/support/page/show-component.ts'
import CodeBlock from './code-block.vue'
import CsvTable from './csv-table.vue'
import DocxViewer from './docx-viewer.vue'
import PdfViewer from './pdf-viewer.vue'

/** The files that are stored at addresses with these endings. Other addresses have expired. */
const openStorage = (stored: Record<string, string | Promise<string>>) => {
  // A test can replace `stored` later, since it is looked up at each request. That is how a file
  // appears between two attempts.
  const storage = { stored, rosterReads: 0, saved: 0, givenUp: [] as string[] }
  const events: string[] = []
  // Kept before the stub takes its place, so that requests for anything but agent files still
  // reach the network.
  const fetchOther = fetch
  vi.stubGlobal('fetch', async (address: string, options?: RequestInit) => {
    const target = fromAgentFileProxyUrl(fromWebAddress(address))
    if (!target) return fetchOther(address)
    const name = target.split('/').at(-1) ?? ''
    // The stub only notes that a request was given up and still answers it later. A viewer
    // therefore has to ignore late content by itself.
    options?.signal?.addEventListener('abort', () => storage.givenUp.push(name))
    const content = await storage.stored[name]
    // Only a missing entry counts as expired. An empty file would still be delivered.
    return content === undefined ? new Response(null, { status: 403 }) : new Response(content)
  })
  const { push } = openPageBridge({
    log: { forward: () => ({ success: true, data: true }) },
    nativeAgent: {
      // The new address ends in `fresh`, so it works only in a test that stores a file under that
      // name.
      homeProjectFiles: () => {
        storage.rosterReads++
        const file = { name: 'Plan.pdf', path: 'Plan.pdf', kind: 'pdf' }
        return { success: true, data: [{ ...file, downloadUrl: 'https://storage.example/fresh' }] }
      },
      saveFile: () => ({
        success: true,
        data: { path: `/home/mara/Downloads/${++storage.saved}`, renamed: false },
      }),
    },
    tracking: {
      // Joins the parts that are set: a failure with reason `http` and status 403 becomes `failed
      // http 403`. Status 0 is dropped, so a failed drawing on a second attempt reads `failed
      // retry render`. Events with other names have no second part after the split and are
      // skipped.
      event: (name, { retry, reason, status, url_refreshed: refreshed } = {}) => {
        const [, step] = name.split('agent_file_preview_')
        if (step)
          events.push(
            [step, retry && 'retry', reason, status, refreshed && 'fresh'].filter(Boolean).join(' '),
          )
        return { success: true, data: true }
      },
    },
  })
  return { storage, events, push }
}

const at = (name: string) => `https://storage.example/${name}`
/**
 * The `tabindex` lets the box take the focus when a focused button inside it disappears.
 */
const show = (component: object, props: object): void =>
  showComponent(() => h('div', { style: 'width: 432px; height: 600px', tabindex: -1 }, h(component, props)))
const canvases = () => [...document.querySelectorAll('canvas')]
/**
 * A canvas whose width was never set is 300 pixels wide, so its mere presence does not show that
 * its page was drawn.
 */
const isDrawn = ({ width }: HTMLCanvasElement) => width >= 400
const drawnPages = () => canvases().flatMap((canvas, index) => (isDrawn(canvas) ? [index + 1] : []))

// The server of the page tests prepares this large file only once, and that can take long.
beforeAll(() => import('pdfjs-dist/legacy/build/pdf.mjs'))
beforeEach(restartStores)
// Otherwise the next `openStorage` would take this stub for the real `fetch`.
afterEach(() => vi.unstubAllGlobals())

test('a long PDF draws only the pages near the visible area, each with its own proportions, even after its address has expired', async () => {
  const { storage, events } = openStorage({ fresh: pdfOfPages(300) })
  show(PdfViewer, { downloadUrl: at('old'), name: 'Plan.pdf', path: 'Plan.pdf', projectId: 'p1' })
  await expect.poll(drawnPages).toEqual([1, 2])
  // Nothing is stored under `old`, so the first address fails. One look at the project's files
  // supplies the new one, and the event says so.
  expect([canvases().length, storage.rosterReads, events]).toEqual([300, 1, ['started', 'succeeded fresh']])
  const heights = () =>
    canvases()
      .slice(0, 3)
      .map(({ clientHeight }) => clientHeight)
  // The third page is not drawn yet but already has its height, so the scroll position stays
  // right.
  expect(heights()).toEqual([800, 400, 800])

  canvases().at(-1)?.scrollIntoView({ block: 'end' })
  await expect.poll(drawnPages).toEqual([1, 2, 299, 300])
})

test('shows a scanned page', async () => {
  openStorage({ scan: scannedPdf() })
  show(PdfViewer, { downloadUrl: at('scan'), name: 'Scan.pdf' })
  await expect.poll(drawnPages).toEqual([1])
  // The canvas can have its size before the picture is on it, so the pixel is polled until it is
  // opaque black.
  await expect
    .poll(() => [...(canvases()[0]?.getContext('2d')?.getImageData(200, 200, 1, 1).data ?? [])])
    .toEqual([0, 0, 0, 255])
})

test('if the address changes meanwhile, only the new one counts', async () => {
  const old = Promise.withResolvers<string>()
  const { storage, events } = openStorage({ old: old.promise, new: pdfOfPages(2) })
  // Reactive, so that the assignment below renders the viewer again with the new address.
  const file = shallowReactive({ downloadUrl: at('old'), name: 'Plan.pdf' })
  showComponent(() => h('div', { style: 'width: 432px; height: 600px' }, h(PdfViewer, file)))
  file.downloadUrl = at('new')
  await expect.poll(() => canvases().length).toBe(2)
  expect(storage.givenUp).toEqual(['old'])
  // The old file has five pages. If it still counted, the number of canvases would no longer be
  // two. The abandoned attempt reports neither success nor failure.
  old.resolve(pdfOfPages(5))
  await old.promise
  await expect.poll(drawnPages).toEqual([1, 2])
  expect([canvases().length, events]).toEqual([2, ['started', 'started', 'succeeded']])
})

test.each([
  [PdfViewer, 'Plan.pdf', 'This PDF could not be shown.'],
  [DocxViewer, 'Plan.docx', 'This document could not be shown.'],
])('a file that cannot be shown can be loaded again and downloaded: %#', async (viewer, name, message) => {
  const { storage, events } = openStorage({})
  show(viewer, { name, downloadUrl: at('new') })
  await expect.element(page.getByText(message)).toBeVisible()
  // The address now works, but its content is no document, so the second attempt fails at drawing
  // instead of loading.
  storage.stored = { new: 'No such document' }
  // The spy can outlive the first of the two runs, so its earlier calls are cleared.
  const endThread = vi.spyOn(Worker.prototype, 'terminate').mockClear()
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => events.at(-1)).toBe('failed retry render')
  expect(events).toEqual(['started', 'failed http 403', 'started retry', 'failed retry render'])
  // The clicked button is replaced during the attempt, and keyboard users must not lose their
  // place.
  expect(document.activeElement).not.toBe(document.body)
  await page.getByRole('button', { name: 'Download' }).click()
  await expect.element(page.getByRole('button', { name: 'Downloaded' })).toBeVisible()
  expect(storage.saved).toBe(1)
  if (viewer === PdfViewer) await expect.poll(() => endThread.mock.calls.length).toBeGreaterThan(0)
})

test('a long table draws only rows near the visible area, and its cells contain plain text', async () => {
  const rows = Array.from({ length: 20_000 }, (_, index) => `${index},<b>row ${index}</b>`)
  // The second line has a line break inside a cell and one cell more than the header. So the first
  // row has three cells and is higher than the next.
  show(CsvTable, { content: ['id,text', '"two\nlines",x,more', ...rows].join('\n'), filename: 'a.csv' })
  const cell = (name: string) => page.getByRole('cell', { name, exact: true })
  await expect.element(cell('<b>row 0</b>')).toBeVisible()
  const [first, second] = [...document.querySelectorAll('tr:has(td)')]
  expect([first?.children.length, second?.children.length]).toEqual([3, 2])
  expect(first?.clientHeight).toBeGreaterThan(second?.clientHeight ?? 0)
  const scroller = document.querySelector('table')?.parentElement
  await expect
    .poll(() => {
      // Rows that turn out to be higher move the last one down.
      scroller?.scrollTo({ top: scroller.scrollHeight })
      // A row that is not drawn is not in the page, so `query` gives null until scrolling has
      // reached it.
      const last = cell('<b>row 19999</b>').query()
      return last && last.getBoundingClientRect().bottom <= (scroller?.getBoundingClientRect().bottom ?? 0)
    })
    .toBe(true)
  await expect.element(page.getByRole('columnheader', { name: 'text' })).toBeInViewport()
  // The table has 20,002 rows with its header.
  expect(document.querySelectorAll('tr').length).toBeLessThan(100)
})

test('a wide table draws only columns near the visible area, each below its title', async () => {
  // `join` without an argument puts commas between the cells.
  const line = (name: string) => Array.from({ length: 2000 }, (_, column) => `${name} ${column}`).join()
  const rows = Array.from({ length: 500 }, (_, row) => line(`${row} in`))
  show(CsvTable, { content: [line('title'), ...rows].join('\n'), filename: 'a.csv' })
  await expect.element(page.getByRole('cell', { name: '0 in 0', exact: true })).toBeInViewport()
  const scroller = document.querySelector('table')?.parentElement
  scroller?.scrollTo({ left: scroller.scrollWidth })
  const cell = page.getByRole('cell', { name: '0 in 1999', exact: true })
  await expect.element(cell).toBeInViewport()
  const title = page.getByRole('columnheader', { name: 'title 1999', exact: true })
  expect(title.element().getBoundingClientRect().x).toBe(cell.element().getBoundingClientRect().x)
  // Drawn completely, the table would have a million cells, 500 rows of 2000.
  expect(document.querySelectorAll('td').length).toBeLessThan(5000)
})

test('after an unclosed quotation mark, the rest of a table is one cell, which is drawn in parts', async () => {
  const rest = 'Larch,12 samples\n'.repeat(5000)
  // The mark after the 5 opens a quoted part that never ends, so the commas and line breaks after
  // it belong to the cell. The mark itself is not part of the text.
  show(CsvTable, { content: `name,size\nOak,5" board\n${rest}`, filename: 'a.csv' })
  const cell = page.getByRole('cell').nth(1)
  await expect.element(cell).toBeVisible()
  expect(cell.element().textContent).toBe(`5 board\n${rest}`)
  expect(cell.element().querySelectorAll('.text-block').length).toBeGreaterThan(2)
})

test('code is coloured, and markup in it stays text', async () => {
  const content = `const page = '<img src="x" onerror="parent.hasRun = true">'\n`.repeat(500)
  show(CodeBlock, { content, filename: 'page.ts' })
  // The code can be spread over several blocks, which together must give the whole text.
  const text = () => [...document.querySelectorAll('pre')].map(block => block.textContent).join('')
  expect(text()).toBe(content)
  // Each of the 500 lines has one keyword, `const`. The text is compared again afterwards, because
  // colouring replaces the content of the blocks.
  await expect.poll(() => document.querySelectorAll('.hljs-keyword').length).toBe(500)
  expect([text(), document.querySelector('pre img')]).toEqual([content, null])
})

test('a document that was opened offline shows once the servers answer', async () => {
  const { storage, push } = openStorage({})
  show(PdfViewer, { name: 'Plan.pdf', downloadUrl: at('new') })
  const failure = page.getByText('This PDF could not be shown.')
  await expect.element(failure).toBeVisible()
  storage.stored = { new: pdfOfPages(1) }
  // Only this event follows the failure. The viewer has to load again without a click on "Try
  // again".
  push('mail', 'onOpsNetworkStateChanged', { state: 'online' })
  await expect.poll(drawnPages).toEqual([1])
  await expect.element(failure).not.toBeInTheDocument()
})
